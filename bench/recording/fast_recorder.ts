/**
 * Replaces the page's `MediaRecorder` with one that records for three seconds and then hands out
 * hours of sound made from them. `soundsIn` cuts the recorded bytes into single sounds, and
 * `repeat` writes these into new clusters with rising times, chunk by chunk, until `longRecording`
 * resolves. `play` is wrapped as well, so that `players` collects the elements it is called on.
 * All this has to be in place before the application creates its recorder.
 */
declare global {
  /** Resolves when the application has got everything. */
  var longRecording: Promise<void>;
  /** All that has ever played. */
  var players: Set<HTMLMediaElement>;
}

/**
 * Runs in the page. Takes the place of the browser's recorder: what was heard in the first seconds comes again and again, much
 * faster than in real time, until it fills so many hours.
 */
export function recordFast(hours: number): void {
  const HEARD_MS = 3000;
  /** The browser puts this much sound into a block. */
  const BLOCK_MS = 60;
  const BLOCKS_IN_A_CLUSTER = 16;
  /** Ten seconds of sound. */
  const BLOCKS_IN_A_CHUNK = 160;
  const clusterId = [0x1f, 0x43, 0xb6, 0x75];
  const simpleBlockId = 0xa3;
  /** Its track, two bytes for the time, and flags. */
  const BLOCK_HEAD_BYTES = 4;

  // What lies before the first cluster is the header, which `repeat` copies once to the front of
  // its output.
  const startOfClusters = (bytes: Uint8Array) =>
    bytes.findIndex((_, index) => clusterId.every((byte, offset) => bytes[index + offset] === byte));

  const soundsIn = (bytes: Uint8Array): Uint8Array<ArrayBuffer>[] => {
    const sounds: Uint8Array<ArrayBuffer>[] = [];
    let at = startOfClusters(bytes);
    const readSize = () => {
      // The zero bits at the front of the first byte tell how many bytes the size takes. 0x41 0x2c
      // has one, so it takes two bytes: 1 * 256 + 44 = 300.
      const length = Math.clz32(bytes[at]!) - 23;
      let size = bytes[at]! & (0xff >> length);
      for (let index = 1; index < length; index++) size = size * 256 + bytes[at + index]!;
      at += length;
      return size;
    };
    while (at < bytes.length) {
      if (bytes[at] === clusterId[0]) {
        at += clusterId.length;
        // The size is dropped because the cluster is entered, not skipped: its blocks are what the
        // loop reads next.
        readSize();
        continue;
      }
      const isSound = bytes[at++] === simpleBlockId;
      // `readSize` moves `at` to the start of the content, so it has to be called before `at` is
      // added. A block cut off at the end of the recording is left out.
      const end = readSize() + at;
      if (isSound && end <= bytes.length) sounds.push(new Uint8Array(bytes.slice(at + BLOCK_HEAD_BYTES, end)));
      at = end;
    }
    return sounds;
  };
  // Highest byte first: 300 in two bytes is 1, 44.
  const inBytes = (value: number, count: number) =>
    Array.from({ length: count }, (_, index) => Math.floor(value / 256 ** (count - 1 - index)) % 256);

  const BrowserRecorder = globalThis.MediaRecorder;
  let tellEnd = () => {};
  globalThis.longRecording = new Promise((resolve) => {
    tellEnd = resolve;
  });
  class FastRecorder {
    ondataavailable = (_event: { data: Blob }) => {};
    onstop = () => {};
    private readonly recorder: MediaRecorder;

    constructor(...options: ConstructorParameters<typeof MediaRecorder>) {
      this.recorder = new BrowserRecorder(...options);
    }

    get state(): RecordingState {
      return this.recorder.state;
    }

    start(): void {
      const heard: Blob[] = [];
      this.recorder.ondataavailable = ({ data }) => void heard.push(data);
      this.recorder.start(HEARD_MS / 10);
      // The real recorder runs on after this, so `state` and `stop` can still be left to it.
      setTimeout(() => void this.repeat(heard).then(tellEnd), HEARD_MS);
    }

    stop(): void {
      this.recorder.onstop = () => this.onstop();
      this.recorder.stop();
    }

    private async repeat(heard: Blob[]): Promise<void> {
      const bytes = new Uint8Array(await new Blob(heard).arrayBuffer());
      const sounds = soundsIn(bytes);
      let parts: BlobPart[] = [new Uint8Array(bytes.slice(0, startOfClusters(bytes)))];
      // Two hours make 120,000 blocks, or 750 chunks.
      const blocks = (hours * 3_600_000) / BLOCK_MS;
      for (let block = 0; block < blocks; block++) {
        const place = block % BLOCKS_IN_A_CLUSTER;
        // A cluster of unknown size can be written before its blocks are, and ends where the next
        // one begins.
        const unknownSize = [0x01, ...Array(7).fill(0xff)];
        if (place === 0)
          parts.push(new Uint8Array([...clusterId, ...unknownSize, 0xe7, 0x84, ...inBytes(block * BLOCK_MS, 4)]));
        const sound = sounds[block % sounds.length]!;
        // The 0x4000 added below marks a size of two bytes, the form `readSize` reads: 296 bytes
        // of sound give 300, written as 0x41 0x2c. The block's time counts from its cluster, so
        // place 5 is at 300 ms.
        const size = sound.length + BLOCK_HEAD_BYTES;
        parts.push(
          new Uint8Array([simpleBlockId, ...inBytes(0x4000 + size, 2), 0x81, ...inBytes(place * BLOCK_MS, 2), 0x80]),
        );
        parts.push(sound);
        if ((block + 1) % BLOCKS_IN_A_CHUNK > 0) continue;
        this.ondataavailable({ data: new Blob(parts) });
        parts = [];
        // Gives the page a turn to deal with the chunk before the next one is made.
        await new Promise((resolve) => setTimeout(resolve));
      }
    }
  }
  globalThis.MediaRecorder = FastRecorder as unknown as typeof MediaRecorder;

  globalThis.players = new Set();
  const { play } = HTMLMediaElement.prototype;
  // It has to be a `function`, as `this` is the element that plays.
  HTMLMediaElement.prototype.play = function () {
    globalThis.players.add(this);
    return play.call(this);
  };
}
