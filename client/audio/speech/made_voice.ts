import { readEventStream } from "#client/storage/backend/event_stream.ts";

/** A text as a voice of the server says it. */
export interface MadeVoice {
  wav: Blob;
  /** When each character is spoken. One outside the basic plane, such as an emoji, counts once. */
  characterTimesMs: readonly number[];
  durationSeconds: number;
}

interface Entry {
  making: Promise<MadeVoice>;
  /** How many wait for it. */
  waiting: number;
  /** Somebody will want it soon. */
  isAhead: boolean;
  isDone: boolean;
  request: AbortController;
}

/** A minute of speech takes 3 MB. */
const MOST_KEPT = 12;

/** Each text is made once, however many ask for it. What nobody waits for any more is given up, unless it was asked for ahead. */
export class MadeVoices {
  private readonly entries = new Map<string, Entry>();

  constructor(private readonly make: typeof makeVoice = makeVoice) {}

  async load(text: string, languageIso: string, signal: AbortSignal): Promise<MadeVoice> {
    signal.throwIfAborted();
    const key = keyOf(text, languageIso);
    const entry = this.entryFor(text, languageIso);
    entry.waiting++;
    let giveUp = () => {};
    try {
      return await new Promise<MadeVoice>((resolve, reject) => {
        giveUp = () => reject(signal.reason);
        signal.addEventListener("abort", giveUp);
        entry.making.then(resolve, reject);
      });
    } finally {
      signal.removeEventListener("abort", giveUp);
      entry.waiting--;
      const isWanted = entry.waiting > 0 || entry.isAhead || entry.isDone;
      if (!isWanted && this.entries.get(key) === entry) {
        this.entries.delete(key);
        entry.request.abort();
      }
    }
  }

  /** So that it is there when its turn comes. */
  prefetch(text: string, languageIso: string): void {
    const entry = this.entryFor(text, languageIso);
    entry.isAhead = true;
  }

  private entryFor(text: string, languageIso: string): Entry {
    const key = keyOf(text, languageIso);
    const known = this.entries.get(key);
    if (known) return known;
    const request = new AbortController();
    const making = this.make(text, languageIso, request.signal);
    const entry: Entry = { making, waiting: 0, isAhead: false, isDone: false, request };
    making.then(
      () => {
        entry.isDone = true;
      },
      // Whoever waits hears of it. The next one tries again.
      () => this.entries.get(key) === entry && this.entries.delete(key),
    );
    this.entries.set(key, entry);
    const oldest = [...this.entries].find(([, { waiting, isDone }]) => isDone && waiting === 0);
    if (this.entries.size > MOST_KEPT && oldest) this.entries.delete(oldest[0]);
    return entry;
  }
}

const keyOf = (text: string, languageIso: string) => `${languageIso}\n${text}`;

async function makeVoice(text: string, languageIso: string, signal: AbortSignal): Promise<MadeVoice> {
  const samples: Uint8Array<ArrayBuffer>[] = [];
  let sampleRate = 24_000;
  const { characterTimesMs = [], durationSeconds = 0 } = await readEventStream("/ai/text_to_speech_stream", {
    data: { text, model: "gemini-3.8-flash-lite-tts", languageIso, timed: true },
    signal,
    onEvent(event) {
      if (event.t !== "audio") return;
      sampleRate = event.sampleRate;
      samples.push(Uint8Array.from(atob(event.data), (letter) => letter.charCodeAt(0)));
    },
  });
  return { wav: new Blob([headOfWav(samples, sampleRate), ...samples]), characterTimesMs, durationSeconds };
}

/** Of one channel with 16 bits. */
function headOfWav(samples: readonly Uint8Array[], sampleRate: number): ArrayBuffer {
  const length = samples.reduce((sum, { byteLength }) => sum + byteLength, 0);
  const head = new DataView(new ArrayBuffer(44));
  const write = (offset: number, text: string) =>
    [...text].forEach((letter, index) => void head.setUint8(offset + index, letter.charCodeAt(0)));
  write(0, "RIFF");
  head.setUint32(4, 36 + length, true);
  write(8, "WAVEfmt ");
  head.setUint32(16, 16, true);
  head.setUint16(20, 1, true);
  head.setUint16(22, 1, true);
  head.setUint32(24, sampleRate, true);
  head.setUint32(28, 2 * sampleRate, true);
  head.setUint16(32, 2, true);
  head.setUint16(34, 16, true);
  write(36, "data");
  head.setUint32(40, length, true);
  return head.buffer as ArrayBuffer;
}

/** Answers which word of the text is spoken at a time. */
export function wordFinder(text: string, characterTimesMs: readonly number[]) {
  let offset = 0;
  const offsets = [...text].map((character) => {
    offset += character.length;
    return offset - character.length;
  });
  return (nowMs: number): { start: number; end: number } | undefined => {
    const spoken = characterTimesMs.findLastIndex((time) => time <= nowMs);
    const place = offsets[Math.max(0, spoken)];
    if (characterTimesMs.length === 0 || place === undefined) return undefined;
    const start = text.slice(0, place + 1).search(/\S*\s?$/);
    const gap = text.slice(place).search(/\s/);
    const end = gap < 0 ? text.length : place + gap;
    return end > start ? { start, end } : undefined;
  };
}
