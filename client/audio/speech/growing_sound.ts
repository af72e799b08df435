/** Speech that plays while more of it comes. */
export interface PieceOfSound {
  /** A WAV file. */
  file: Blob;
  /** Of the whole sound. */
  startSeconds: number;
}

/** Enough to begin with: what comes meanwhile is the next piece. */
const SHORTEST_PIECE_SECONDS = 0.5;
const PAUSE_SECONDS = 0.02;

/**
 * Samples of 16 bits in one channel, as they come from a server. Players of the browser take whole files only, so what has come is
 * handed out in pieces. A piece ends where it is quiet, so that nobody hears the step to the next.
 */
export class GrowingSound {
  private waiting: Uint8Array[] = [];
  private numWaiting = 0;
  private sampleRate = 24_000;
  private numGiven = 0;
  private isWhole = false;
  private wake = () => {};

  add(bytes: Uint8Array, sampleRate: number): void {
    this.sampleRate = sampleRate;
    this.waiting.push(bytes);
    this.numWaiting += bytes.length;
    this.wake();
  }

  end(): void {
    this.isWhole = true;
    this.wake();
  }

  /** What comes next. Waits for it; nothing when all was given. */
  async next(): Promise<PieceOfSound | undefined> {
    while (!this.isWhole && this.numWaiting < 2 * SHORTEST_PIECE_SECONDS * this.sampleRate) {
      await new Promise<void>((resolve) => (this.wake = resolve));
    }
    const bytes = new Uint8Array(this.numWaiting);
    let place = 0;
    for (const each of this.waiting) {
      bytes.set(each, place);
      place += each.length;
    }
    const samples = new Int16Array(bytes.buffer, 0, bytes.length >> 1);
    if (samples.length === 0) return undefined;
    const end = this.isWhole ? samples.length : this.findQuietEnd(samples);
    const rest = bytes.slice(2 * end);
    [this.waiting, this.numWaiting] = [[rest], rest.length];
    const startSeconds = this.numGiven / this.sampleRate;
    this.numGiven += end;
    return { file: wavOf(samples.slice(0, end), this.sampleRate), startSeconds };
  }

  /** In the second half, the latest of the quietest places. */
  private findQuietEnd(samples: Int16Array): number {
    const width = Math.round(PAUSE_SECONDS * this.sampleRate);
    let [end, least] = [samples.length, Number.POSITIVE_INFINITY];
    for (let start = samples.length >> 1; start + width <= samples.length; start += width) {
      const loudness = samples.subarray(start, start + width).reduce((sum, sample) => sum + Math.abs(sample), 0);
      if (loudness <= least) [end, least] = [start + (width >> 1), loudness];
    }
    return end;
  }
}

function wavOf(samples: Int16Array<ArrayBuffer>, sampleRate: number): Blob {
  const head = new DataView(new ArrayBuffer(44));
  const write = (offset: number, text: string) =>
    [...text].forEach((letter, index) => void head.setUint8(offset + index, letter.charCodeAt(0)));
  write(0, "RIFF");
  head.setUint32(4, 36 + samples.byteLength, true);
  write(8, "WAVEfmt ");
  head.setUint32(16, 16, true);
  head.setUint16(20, 1, true);
  head.setUint16(22, 1, true);
  head.setUint32(24, sampleRate, true);
  head.setUint32(28, 2 * sampleRate, true);
  head.setUint16(32, 2, true);
  head.setUint16(34, 16, true);
  write(36, "data");
  head.setUint32(40, samples.byteLength, true);
  return new Blob([head.buffer as ArrayBuffer, samples], { type: "audio/wav" });
}
