import { readEventStream } from "#client/storage/backend/event_stream.ts";

/** What a voice of the server says of a text, apart from its sound. */
export interface MadeVoice {
  /** When each character is spoken. One outside the basic plane, such as an emoji, counts once. */
  characterTimesMs: readonly number[];
  durationSeconds: number;
}

/** Raw, with 16 bits in one channel. */
type OnSamples = (samples: Uint8Array, sampleRate: number) => void;

interface Entry {
  making: Promise<MadeVoice>;
  /** What has come so far. */
  samples: Parameters<OnSamples>[];
  listeners: Set<OnSamples>;
  /** How many wait for it. */
  waiting: number;
  /** Somebody will want it soon. */
  isAhead: boolean;
  isDone: boolean;
  request: AbortController;
}

export const SPEECH_MODEL = "gemini-3.8-flash-lite-tts";

/** A minute of speech takes 3 MB. */
const MOST_KEPT = 24;

/** Each text is made once, however many ask for it. What nobody waits for any more is given up, unless it was asked for ahead. */
export class MadeVoices {
  private readonly entries = new Map<string, Entry>();

  constructor(private readonly make: typeof makeVoice = makeVoice) {}

  /** Its sound goes to `onSamples` as it comes, also what has come before. */
  async load(text: string, languageIso: string, signal: AbortSignal, onSamples: OnSamples): Promise<MadeVoice> {
    signal.throwIfAborted();
    const key = keyOf(text, languageIso);
    const entry = this.entryFor(text, languageIso);
    entry.waiting++;
    for (const each of entry.samples) onSamples(...each);
    entry.listeners.add(onSamples);
    let giveUp = () => {};
    try {
      return await new Promise<MadeVoice>((resolve, reject) => {
        giveUp = () => reject(signal.reason);
        signal.addEventListener("abort", giveUp);
        entry.making.then(resolve, reject);
      });
    } finally {
      signal.removeEventListener("abort", giveUp);
      entry.listeners.delete(onSamples);
      entry.waiting--;
      const isWanted = entry.waiting > 0 || entry.isAhead || entry.isDone;
      if (!isWanted && this.entries.get(key) === entry) {
        this.entries.delete(key);
        entry.request.abort();
      }
    }
  }

  /** So that it is there when its turn comes. Resolves when it is made, or has failed. */
  async prefetch(text: string, languageIso: string): Promise<void> {
    const entry = this.entryFor(text, languageIso);
    entry.isAhead = true;
    // It is made again when its turn comes.
    await entry.making.catch(() => {});
  }

  private entryFor(text: string, languageIso: string): Entry {
    const key = keyOf(text, languageIso);
    const known = this.entries.get(key);
    if (known) return known;
    const request = new AbortController();
    const samples: Entry["samples"] = [];
    const listeners: Entry["listeners"] = new Set();
    const making = this.make(text, languageIso, request.signal, (...piece) => {
      samples.push(piece);
      for (const listener of listeners) listener(...piece);
    });
    const entry: Entry = { making, samples, listeners, waiting: 0, isAhead: false, isDone: false, request };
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

async function makeVoice(
  text: string,
  languageIso: string,
  signal: AbortSignal,
  onSamples: OnSamples,
): Promise<MadeVoice> {
  const { characterTimesMs = [], durationSeconds = 0 } = await readEventStream("/ai/text_to_speech_stream", {
    data: { text, model: SPEECH_MODEL, languageIso, timed: true },
    signal,
    onEvent({ data, sampleRate, t }) {
      if (t === "audio")
        onSamples(
          Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0)),
          sampleRate,
        );
    },
  });
  return { characterTimesMs, durationSeconds };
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
