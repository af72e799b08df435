import type { ByteReader } from "../core/snapshot.ts";

/** The browser throws a blob's stream away when only its own unfinished read refers to it: that read would never end. */
const beingRead = new Set<BlobStreamReader>();

/** Reads a blob as a stream, straight into buffers of the sizes asked for, so that no byte is copied twice. */
export class BlobStreamReader implements ByteReader {
  private readonly reader: ReadableStreamBYOBReader;
  private unread: number;

  constructor(blob: Blob) {
    this.reader = blob.stream().getReader({ mode: "byob" });
    this.unread = blob.size;
  }

  async readExact(length: number): Promise<Uint8Array<ArrayBuffer> | undefined> {
    // A damaged length must not ask for gigabytes.
    if (length > this.unread) return undefined;
    this.unread -= length;
    let buffer = new ArrayBuffer(length);
    beingRead.add(this);
    try {
      for (let filled = 0; filled < length; ) {
        const { done, value } = await this.reader.read(new Uint8Array(buffer, filled));
        if (done) return undefined;
        // The same memory, which each read takes away and gives back.
        buffer = value.buffer;
        filled += value.length;
      }
    } finally {
      beingRead.delete(this);
    }
    return new Uint8Array(buffer);
  }
}
