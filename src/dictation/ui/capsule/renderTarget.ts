/**
 * Provides offscreen textures to draw into, and keeps them at the size that is asked for. A caller
 * that holds a target from frame to frame goes through fitRenderTarget and has to keep what it
 * returns, because a change of size deletes the old target and builds another. Building one leaves
 * its texture bound to TEXTURE_2D and no framebuffer bound.
 */
export interface RenderTarget {
  framebuffer: WebGLFramebuffer;
  texture: WebGLTexture;
  width: number;
  height: number;
}

export function createLinearClampTexture(gl: WebGL2RenderingContext): WebGLTexture {
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
  // No mipmaps are made, and the default minifying filter needs them: without this line the
  // texture would be incomplete and read as black.
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
  return texture;
}

export function createRenderTarget(gl: WebGL2RenderingContext, width: number, height: number): RenderTarget {
  const texture = createLinearClampTexture(gl);
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
  const framebuffer = gl.createFramebuffer();
  gl.bindFramebuffer(gl.FRAMEBUFFER, framebuffer);
  gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
  const status = gl.checkFramebufferStatus(gl.FRAMEBUFFER);
  gl.bindFramebuffer(gl.FRAMEBUFFER, null);
  const target = { framebuffer, texture, width, height };
  if (status === gl.FRAMEBUFFER_COMPLETE) return target;
  // The caller never gets to see this target, so its texture and framebuffer have to go before the
  // error leaves.
  deleteRenderTarget(gl, target);
  throw new Error(`The capsule framebuffer is incomplete (${status}).`);
}

/** The target that is there, or a new one when it has another size. */
export function fitRenderTarget(
  gl: WebGL2RenderingContext,
  target: RenderTarget | undefined,
  width: number,
  height: number,
): RenderTarget {
  if (target?.width === width && target.height === height) return target;
  deleteRenderTarget(gl, target);
  return createRenderTarget(gl, width, height);
}

export function deleteRenderTarget(gl: WebGL2RenderingContext, target: RenderTarget | undefined): void {
  if (!target) return;
  gl.deleteFramebuffer(target.framebuffer);
  gl.deleteTexture(target.texture);
}
