/** The float32 samples in received bytes, which may begin anywhere in a larger block of memory. */
export function readSamples(bytes: Uint8Array): Float32Array {
  if (bytes.byteLength % 4 !== 0) throw new Error('samples must be whole 32-bit floats');
  if (bytes.byteOffset % 4 !== 0) return readSamples(new Uint8Array(bytes));
  return new Float32Array(bytes.buffer, bytes.byteOffset, bytes.byteLength / 4);
}
