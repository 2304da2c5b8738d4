/** The binary form of values on the desktop's message bus. A signature such as "a{sv}" says how a value is laid out. */

/** A value that carries its own signature. */
export class Variant {
  readonly signature: string;
  readonly value: unknown;
  constructor(signature: string, value: unknown) {
    this.signature = signature;
    this.value = value;
  }
}

const ALIGN: Record<string, number> = {
  y: 1,
  g: 1,
  v: 1,
  n: 2,
  q: 2,
  b: 4,
  i: 4,
  u: 4,
  h: 4,
  s: 4,
  o: 4,
  a: 4,
  x: 8,
  t: 8,
  d: 8,
  '(': 8,
  '{': 8,
};
const MAX_ARRAY = 1 << 26;

/** Splits a signature into its complete types: "sa{sv}i" is "s", "a{sv}", "i". */
export function splitSignature(signature: string): string[] {
  const types: string[] = [];
  for (let at = 0; at < signature.length; ) {
    const end = endOfType(signature, at);
    types.push(signature.slice(at, end));
    at = end;
  }
  return types;
}

function endOfType(signature: string, start: number): number {
  let at = start;
  while (signature[at] === 'a') at++;
  if (signature[at] !== '(' && signature[at] !== '{') {
    if (!(signature[at]! in ALIGN)) throw new Error(`"${signature}" is not a signature`);
    return at + 1;
  }
  for (let depth = 0; at < signature.length; at++) {
    if ('({'.includes(signature[at]!)) depth++;
    if (')}'.includes(signature[at]!) && --depth === 0) return at + 1;
  }
  throw new Error(`"${signature}" is not a signature`);
}

/** Structs are arrays and dictionaries are objects; a dictionary whose keys are not strings is written from pairs. */
export class Writer {
  #bytes = Buffer.alloc(256);
  #size = 0;

  finish(): Buffer {
    return this.#bytes.subarray(0, this.#size);
  }

  align(to: number): void {
    this.#take((to - (this.#size % to)) % to);
  }

  #room(count: number): void {
    const needed = this.#size + count;
    if (needed > this.#bytes.length)
      this.#bytes = Buffer.concat([this.#bytes], Math.max(this.#bytes.length * 2, needed));
  }

  #take(count: number): number {
    this.#room(count);
    this.#size += count;
    return this.#size - count;
  }

  write(type: string, value: unknown): void {
    const code = type[0]!;
    this.align(ALIGN[code]!);
    this.#room(8); // growing later would leave the number in the old buffer
    switch (code) {
      case 'y':
        return void this.#bytes.writeUInt8(value as number, this.#take(1));
      case 'n':
        return void this.#bytes.writeInt16LE(value as number, this.#take(2));
      case 'q':
        return void this.#bytes.writeUInt16LE(value as number, this.#take(2));
      case 'b':
        return void this.#bytes.writeUInt32LE(value ? 1 : 0, this.#take(4));
      case 'i':
        return void this.#bytes.writeInt32LE(value as number, this.#take(4));
      case 'u':
      case 'h':
        return void this.#bytes.writeUInt32LE(value as number, this.#take(4));
      case 'x':
        return void this.#bytes.writeBigInt64LE(BigInt(value as number), this.#take(8));
      case 't':
        return void this.#bytes.writeBigUInt64LE(BigInt(value as number), this.#take(8));
      case 'd':
        return void this.#bytes.writeDoubleLE(value as number, this.#take(8));
      case 's':
      case 'o':
        return this.#text(value as string, 4);
      case 'g':
        return this.#text(value as string, 1);
      case 'v': {
        const variant = value as Variant;
        this.#text(variant.signature, 1);
        return this.write(variant.signature, variant.value);
      }
      case 'a':
        return this.#array(type.slice(1), value);
      default: {
        const fields = splitSignature(type.slice(1, -1));
        for (const [index, field] of fields.entries()) this.write(field, (value as unknown[])[index]);
      }
    }
  }

  #text(text: string, lengthBytes: 1 | 4): void {
    const bytes = Buffer.from(text);
    const at = this.#take(lengthBytes + bytes.length + 1);
    this.#bytes.writeUIntLE(bytes.length, at, lengthBytes);
    bytes.copy(this.#bytes, at + lengthBytes);
    this.#bytes[at + lengthBytes + bytes.length] = 0;
  }

  #array(type: string, value: unknown): void {
    const lengthAt = this.#take(4);
    this.align(ALIGN[type[0]!]!);
    const start = this.#size;
    if (type === 'y') {
      const bytes = value as Uint8Array;
      const at = this.#take(bytes.length);
      this.#bytes.set(bytes, at);
    } else {
      const items =
        type[0] === '{' && !(Symbol.iterator in (value as object))
          ? Object.entries(value as object)
          : (value as Iterable<unknown>);
      for (const item of items) this.write(type, item);
    }
    this.#bytes.writeUInt32LE(this.#size - start, lengthAt);
  }
}

export class Reader {
  readonly #bytes: Buffer;
  readonly #little: boolean;
  #at = 0;

  constructor(bytes: Buffer, little: boolean) {
    this.#bytes = bytes;
    this.#little = little;
  }

  align(to: number): void {
    this.#at += (to - (this.#at % to)) % to;
  }

  read(type: string): unknown {
    const code = type[0]!;
    this.align(ALIGN[code]!);
    const little = this.#little;
    const bytes = this.#bytes;
    switch (code) {
      case 'y':
        return bytes.readUInt8(this.#skip(1));
      case 'n':
        return little ? bytes.readInt16LE(this.#skip(2)) : bytes.readInt16BE(this.#skip(2));
      case 'q':
        return little ? bytes.readUInt16LE(this.#skip(2)) : bytes.readUInt16BE(this.#skip(2));
      case 'b':
        return this.#length() !== 0;
      case 'i':
        return little ? bytes.readInt32LE(this.#skip(4)) : bytes.readInt32BE(this.#skip(4));
      case 'u':
      case 'h':
        return this.#length();
      case 'x':
        return little ? bytes.readBigInt64LE(this.#skip(8)) : bytes.readBigInt64BE(this.#skip(8));
      case 't':
        return little ? bytes.readBigUInt64LE(this.#skip(8)) : bytes.readBigUInt64BE(this.#skip(8));
      case 'd':
        return little ? bytes.readDoubleLE(this.#skip(8)) : bytes.readDoubleBE(this.#skip(8));
      case 's':
      case 'o':
        return this.#text(this.#length());
      case 'g':
        return this.#text(bytes.readUInt8(this.#skip(1)));
      case 'v': {
        const signature = this.#text(bytes.readUInt8(this.#skip(1)));
        return new Variant(signature, this.read(signature));
      }
      case 'a':
        return this.#array(type.slice(1));
      default:
        return splitSignature(type.slice(1, -1)).map((field) => this.read(field));
    }
  }

  #skip(count: number): number {
    const at = this.#at;
    this.#at += count;
    return at;
  }

  #length(): number {
    const at = this.#skip(4);
    return this.#little ? this.#bytes.readUInt32LE(at) : this.#bytes.readUInt32BE(at);
  }

  #text(length: number): string {
    const at = this.#skip(length + 1);
    if (at + length >= this.#bytes.length) throw new Error('A string from the bus is longer than its message');
    return this.#bytes.toString('utf8', at, at + length);
  }

  #array(type: string): unknown {
    const length = this.#length();
    this.align(ALIGN[type[0]!]!);
    const end = this.#at + length;
    if (length > MAX_ARRAY || end > this.#bytes.length)
      throw new Error('An array from the bus is longer than its message');
    if (type === 'y') return this.#bytes.subarray(this.#skip(length), end);
    const items: unknown[] = [];
    while (this.#at < end) items.push(this.read(type));
    return type[0] === '{' ? Object.fromEntries(items as [string, unknown][]) : items;
  }
}

/** Removes the signatures: a variant becomes its value, at every depth. */
export function plain(value: unknown): unknown {
  if (value instanceof Variant) return plain(value.value);
  if (Array.isArray(value)) return value.map(plain);
  if (value && typeof value === 'object' && !(value instanceof Uint8Array)) {
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, plain(item)]));
  }
  return value;
}
