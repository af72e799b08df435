import type { ByteReader } from "./core/snapshot.ts";

/** Reads a blob as a stream, in pieces of exactly the size asked for, so that it is never in memory as a whole. */
export class BlobStreamReader implements ByteReader {
  private readonly reader: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>;
  private chunks: Uint8Array<ArrayBuffer>[] = [];
  private buffered = 0;
  /** What was handed out last. Small and used again, it stays in the processor's cache. */
  private bytes = new Uint8Array(0);

  constructor(blob: Blob) {
    this.reader = blob.stream().getReader();
  }

  async readExact(length: number): Promise<Uint8Array<ArrayBuffer> | undefined> {
    while (this.buffered < length) {
      const { done, value } = await this.reader.read();
      if (done) return undefined;
      this.chunks.push(value);
      this.buffered += value.length;
    }
    if (this.bytes.length < length) this.bytes = new Uint8Array(length);
    const bytes = this.bytes.subarray(0, length);
    let filled = 0;
    let used = 0;
    while (filled < length) {
      const chunk = this.chunks[used]!;
      const part = chunk.subarray(0, length - filled);
      bytes.set(part, filled);
      filled += part.length;
      if (part.length < chunk.length) this.chunks[used] = chunk.subarray(part.length);
      else used++;
    }
    this.chunks = this.chunks.slice(used);
    this.buffered -= length;
    return bytes;
  }
}
