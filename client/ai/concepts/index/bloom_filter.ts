export interface BloomSpec {
  /** A multiple of 8. */
  bitCount: number;
  /** How many bits stand for one name. */
  hashCount: number;
}

/** A set of names in little room. It knows all that were added, and takes a few others for known too. */
export class BloomFilter {
  private constructor(
    readonly bytes: Uint8Array,
    private readonly spec: BloomSpec,
  ) {}

  static createEmpty(spec: BloomSpec): BloomFilter {
    return new BloomFilter(new Uint8Array(spec.bitCount / 8), spec);
  }

  /** Takes in all names of another filter with the same spec. */
  mergeOr(bytes: Uint8Array): void {
    if (bytes.length !== this.bytes.length) throw new Error("Bloom filter byte lengths must match for OR merge");
    for (const [i, byte] of bytes.entries()) this.bytes[i]! |= byte;
  }

  add(name: string): void {
    for (const bit of this.bitsOf(name)) this.bytes[bit >>> 3]! |= 1 << (bit & 7);
  }

  has(name: string): boolean {
    return this.bitsOf(name).every((bit) => this.bytes[bit >>> 3]! & (1 << (bit & 7)));
  }

  private bitsOf(name: string): number[] {
    const first = hash(name, 0);
    const step = hash(name, 0x9e3779b9) | 1;
    return Array.from(
      { length: this.spec.hashCount },
      (_, i) => ((first + Math.imul(i, step) + i * i) >>> 0) % this.spec.bitCount,
    );
  }
}

/** FNV-1a over the code units of the text. */
export function hash(text: string, seed: number): number {
  let value = 0x811c9dc5 ^ seed;
  for (let i = 0; i < text.length; i++) value = Math.imul(value ^ text.charCodeAt(i), 0x01000193);
  return value >>> 0;
}
