/**
 * How values cross a pipe: two 32-bit lengths, a JSON text, and the bytes that the text names by their place.
 * JSON alone turns undefined into null or nothing, NaN into null, and bytes into lists of numbers.
 *
 * The function holds everything it needs, because its source also runs in pages.
 */
export function makeFrames() {
  const encoder = new TextEncoder();
  const decoder = new TextDecoder();

  /** What is nested deeper than this, no side could put together again. */
  const DEPTH = 500;

  /** The parts of one frame, in order; bytes aren't copied. */
  function encode(value: unknown): Uint8Array[] {
    const attached: Uint8Array[] = [];
    let length = 0;

    const attach = (bytes: Uint8Array) => {
      attached.push(bytes);
      length += bytes.length;
      return { $bytes: [length - bytes.length, bytes.length] };
    };
    const mark = (entry: unknown, depth: number): unknown => {
      if (entry === undefined) return { $undefined: true };
      if (entry === null || typeof entry === 'string' || typeof entry === 'boolean') return entry;
      if (typeof entry === 'number') return Number.isFinite(entry) ? entry : { $number: String(entry) };
      if (typeof entry !== 'object') throw new TypeError(`A ${typeof entry} can't be sent`);
      if (depth > DEPTH) throw new TypeError('What is nested this deeply can not be sent');
      if (entry instanceof Uint8Array) return attach(entry);
      if (entry instanceof ArrayBuffer) return attach(new Uint8Array(entry));
      if (ArrayBuffer.isView(entry)) throw new TypeError('Of all typed arrays only a Uint8Array can be sent');
      if (Array.isArray(entry)) return Array.from(entry, (member) => mark(member, depth + 1));
      if (entry instanceof Date) return entry.toISOString();
      const members = Object.entries(entry).filter(([, member]) => member !== undefined);
      const record = Object.fromEntries(members.map(([key, member]) => [key, mark(member, depth + 1)]));
      return members.some(([key]) => key.startsWith('$')) ? { $record: record } : record;
    };

    const text = encoder.encode(JSON.stringify(mark(value, 0)));
    const head = new Uint8Array(8 + text.length);
    const lengths = new DataView(head.buffer);
    lengths.setUint32(0, text.length, true);
    lengths.setUint32(4, length, true);
    head.set(text, 8);
    return [head, ...attached];
  }

  /** The whole length of the frame that begins with these eight bytes. */
  function frameLength(data: Uint8Array): number {
    const lengths = new DataView(data.buffer, data.byteOffset);
    return 8 + lengths.getUint32(0, true) + lengths.getUint32(4, true);
  }

  function decode(frame: Uint8Array): unknown {
    const textEnd = 8 + new DataView(frame.buffer, frame.byteOffset).getUint32(0, true);
    const unmark = (entry: unknown): unknown => {
      if (entry === null || typeof entry !== 'object') return entry;
      if (Array.isArray(entry)) return entry.map(unmark);
      const { $undefined, $number, $bytes, $record } = entry as Record<string, unknown>;
      if ($undefined) return undefined;
      if ($number) return Number($number);
      if ($bytes) {
        const [start, length] = $bytes as [number, number];
        return new Uint8Array(frame.subarray(textEnd + start, textEnd + start + length));
      }
      return Object.fromEntries(
        Object.entries($record ?? entry).map(([key, member]) => [key, unmark(member)]),
      );
    };
    return unmark(JSON.parse(decoder.decode(frame.subarray(8, textEnd))));
  }

  return { encode, decode, frameLength };
}

export type Frames = ReturnType<typeof makeFrames>;
export const frames = makeFrames();
