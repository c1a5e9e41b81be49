/**
 * Builds the 44-byte header of an uncompressed 16-bit WAV file, with its numbers in little-endian
 * order as RIFF demands.
 */
export const WAV_HEADER_BYTES = 44;

/** What stands before 16-bit samples in a WAV file. */
export function wavHeader(dataBytes: number, sampleRate = 16_000, channels = 1): Uint8Array<ArrayBuffer> {
  const header = new DataView(new ArrayBuffer(WAV_HEADER_BYTES));
  const name = (offset: number, text: string) => {
    for (let i = 0; i < text.length; i++) header.setUint8(offset + i, text.charCodeAt(i));
  };
  name(0, 'RIFF');
  // Leaves out the first 8 bytes of the file: 32,000 bytes of samples give 32,036.
  header.setUint32(4, WAV_HEADER_BYTES - 8 + dataBytes, true);
  name(8, 'WAVE');
  name(12, 'fmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true); // PCM
  header.setUint16(22, channels, true);
  header.setUint32(24, sampleRate, true);
  // Bytes per second, by default 16,000 * 1 * 2 = 32,000.
  header.setUint32(28, sampleRate * channels * 2, true);
  header.setUint16(32, channels * 2, true);
  header.setUint16(34, 16, true); // bits
  name(36, 'data');
  header.setUint32(40, dataBytes, true);
  return new Uint8Array(header.buffer);
}
