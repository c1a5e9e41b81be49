/*
 * Links a fragment shader with the shared vertex shader, and sets the uniforms of the result with
 * as few GL calls as it can. setUniform finds the location, settles the kind, flattens the value
 * to plain numbers and compares them with the last ones sent; only a difference reaches the entry
 * of uploads for that kind. Location, kind and last numbers live in the program's own maps, so a
 * uniform set past setUniform would leave them out of date.
 */
import { vertexShader } from './shaders.ts';

type Upload = (gl: WebGL2RenderingContext, location: WebGLUniformLocation, values: number[]) => void;

/**
 * A sampler takes the number of a texture unit and must be set as an integer; booleans arrive here
 * as 0 or 1. An empty list sends 0.
 */
const uploadWhole: Upload = (gl, location, [value = 0]) => gl.uniform1i(location, value);

const uploads = {
  int: uploadWhole,
  bool: uploadWhole,
  sampler2D: uploadWhole,
  float: (gl, location, [value = 0]) => gl.uniform1f(location, value),
  vec2: (gl, location, values) => gl.uniform2fv(location, values),
  vec3: (gl, location, values) => gl.uniform3fv(location, values),
  vec4: (gl, location, values) => gl.uniform4fv(location, values),
  // The numbers are read column by column, since false means that nothing is transposed.
  mat3: (gl, location, values) => gl.uniformMatrix3fv(location, false, values),
  mat4: (gl, location, values) => gl.uniformMatrix4fv(location, false, values),
} satisfies Record<string, Upload>;

export type UniformKind = keyof typeof uploads;

/** The caches are keyed by the uniforms' names, so that a value that stays costs no upload. */
export interface ShaderProgram {
  label: string;
  program: WebGLProgram;
  /** Null for a uniform that the program lacks. */
  uniforms: Map<string, WebGLUniformLocation | null>;
  types: Map<string, UniformKind>;
  values: Map<string, number[]>;
}

export function createShaderProgram(
  gl: WebGL2RenderingContext,
  fragment: string,
  label: string,
): ShaderProgram {
  const program = gl.createProgram();
  if (!program) throw new Error(`Unable to create ${label} program.`);
  const shaders = [
    compileShader(gl, gl.VERTEX_SHADER, vertexShader, `${label} vertex`),
    compileShader(gl, gl.FRAGMENT_SHADER, fragment, `${label} fragment`),
  ];
  for (const shader of shaders) gl.attachShader(program, shader);
  gl.linkProgram(program);
  // A shader that is attached is only marked here, and goes for good together with its program.
  for (const shader of shaders) gl.deleteShader(shader);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
    // The log belongs to the program, so it is read before the program is deleted.
    const log = gl.getProgramInfoLog(program);
    gl.deleteProgram(program);
    throw new Error(log || `Unknown ${label} link error.`);
  }
  return { label, program, uniforms: new Map(), types: new Map(), values: new Map() };
}

export function compileShader(
  gl: WebGL2RenderingContext,
  stage: number,
  source: string,
  label: string,
): WebGLShader {
  const shader = gl.createShader(stage);
  if (!shader) throw new Error(`Unable to create ${label} shader.`);
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  const log = gl.getShaderInfoLog(shader);
  gl.deleteShader(shader);
  throw new Error(log || `Unknown ${label} shader error.`);
}

/** Sets a uniform of the program in use. */
export function setUniform(
  gl: WebGL2RenderingContext,
  program: ShaderProgram,
  name: string,
  value: unknown,
  kind?: UniformKind,
): void {
  const location = getUniformLocation(gl, program, name);
  if (!location) return;
  // The first kind settles it for the life of the program, and a later one is ignored. A plain
  // number counts as a float, so an int or a sampler has to name its kind on the first call.
  const type = program.types.get(name) ?? inferUniformKind(kind, value);
  program.types.set(name, type);
  const values = flattenUniformValue(value);
  if (uniformValuesEqual(program.values.get(name), values)) return;
  // Flattening makes a new list, so a caller may change its own array afterwards without spoiling
  // the comparison.
  program.values.set(name, values);
  uploads[type](gl, location, values);
}

function getUniformLocation(gl: WebGL2RenderingContext, { program, uniforms }: ShaderProgram, name: string) {
  const known = uniforms.get(name);
  // Undefined means never asked, null means asked and not there; both answers are kept, so GL is
  // asked once for a name.
  if (known !== undefined) return known;
  const location = gl.getUniformLocation(program, name);
  uniforms.set(name, location);
  return location;
}

/** Lists may be nested, and typed. */
export function flattenUniformValue(value: unknown): number[] {
  if (typeof value === 'number' || typeof value === 'boolean') return [Number(value)];
  if (Array.isArray(value)) return value.flatMap(flattenUniformValue);
  return ArrayBuffer.isView(value) ? Array.from(value as Float32Array) : [];
}

export function inferUniformKind(kind: UniformKind | undefined, value: unknown): UniformKind {
  if (kind) return kind;
  if (typeof value === 'boolean') return 'bool';
  const byLength: Partial<Record<number, UniformKind>> = {
    2: 'vec2',
    3: 'vec3',
    4: 'vec4',
    9: 'mat3',
    16: 'mat4',
  };
  // Nine numbers make a mat3, for example. Any other length, such as 1 or 5, falls back to a
  // float, which sends just the first number.
  return byLength[flattenUniformValue(value).length] ?? 'float';
}

export function uniformValuesEqual(one: number[] | undefined, other: number[]): boolean {
  // Before the first upload there is no list, and undefined equals no length. NaN differs from
  // itself, so it is sent again each time.
  return one?.length === other.length && one.every((value, index) => value === other[index]);
}
