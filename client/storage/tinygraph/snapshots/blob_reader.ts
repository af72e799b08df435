import type { ByteReader } from "../core/snapshot.ts";

/** Reads a blob as a stream, straight into buffers of the sizes asked for, so that no byte is copied twice. */
export class BlobStreamReader implements ByteReader {
  private readonly reader: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>;
  /** What is left of the last chunk. */
  private chunk = new Uint8Array(0);
  private unread: number;

  constructor(blob: Blob) {
    this.reader = blob.stream().getReader();
    this.unread = blob.size;
  }

  async readExact(length: number): Promise<Uint8Array<ArrayBuffer> | undefined> {
    // A damaged length must not ask for gigabytes.
    if (length > this.unread) return undefined;
    this.unread -= length;
    const bytes = new Uint8Array(length);
    for (let filled = 0; filled < length; ) {
      if (this.chunk.length === 0) {
        const { done, value } = await this.reader.read();
        if (done) return undefined;
        this.chunk = value;
      }
      const part = this.chunk.subarray(0, length - filled);
      bytes.set(part, filled);
      filled += part.length;
      this.chunk = this.chunk.subarray(part.length);
    }
    return bytes;
  }
}
