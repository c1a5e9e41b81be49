import { closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs';
import { crc32, deflateSync } from 'node:zlib';

/**
 * What a virtual screen shows. It keeps its picture in a file, which ends with the pixels: four bytes each,
 * blue first.
 */
export class Screen {
  readonly #file: string;
  readonly #width: number;
  readonly #height: number;

  constructor(file: string, width: number, height: number) {
    this.#file = file;
    this.#width = width;
    this.#height = height;
  }

  /** A colour as `#rrggbb`. */
  pixel(x: number, y: number): string {
    const inside = x >= 0 && y >= 0 && x < this.#width && y < this.#height;
    if (!inside) throw new RangeError(`(${x}, ${y}) is outside the screen`);
    const color = this.#read((y * this.#width + x) * 4) & 0xffffff;
    return `#${color.toString(16).padStart(6, '0')}`;
  }

  /** Four bytes of the pixels: tests look at hundreds of places at once, and the whole file has megabytes. */
  #read(offset: number): number {
    const file = openSync(this.#file, 'r');
    try {
      const pixel = Buffer.alloc(4);
      readSync(file, pixel, 0, 4, fstatSync(file).size - this.#width * this.#height * 4 + offset);
      return pixel.readUInt32LE();
    } finally {
      closeSync(file);
    }
  }

  png(): Buffer {
    const pixels = this.#pixels();
    const row = 1 + this.#width * 3;
    const rows = Buffer.alloc(row * this.#height);
    for (let y = 0, from = 0; y < this.#height; y++) {
      for (let x = 0, to = y * row + 1; x < this.#width; x++, from += 4, to += 3) {
        rows.writeUIntBE(pixels.readUIntLE(from, 3), to, 3);
      }
    }
    const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 2, 0, 0, 0]);
    header.writeUInt32BE(this.#width, 0);
    header.writeUInt32BE(this.#height, 4);
    return Buffer.concat([
      Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
      chunk('IHDR', header),
      chunk('IDAT', deflateSync(rows, { level: 3 })),
      chunk('IEND', Buffer.alloc(0)),
    ]);
  }

  #pixels(): Buffer {
    return readFileSync(this.#file).subarray(-this.#width * this.#height * 4);
  }
}

function chunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type), data]);
  const framed = Buffer.alloc(named.length + 8);
  framed.writeUInt32BE(data.length, 0);
  named.copy(framed, 4);
  framed.writeUInt32BE(crc32(named), named.length + 4);
  return framed;
}
