import type { WhiteboardBeat } from "#client/records/lessons/whiteboard_script.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type NarrationPhrase, SPOKEN_MS_PER_CHARACTER, splitNarrationPhrases } from "./narration.ts";

/** A voice that says one text. Places are those of `String`. */
export interface SpokenText {
  /** While it speaks. Answers whether it can. */
  change?(sound: { rate: number; volume: number }): boolean;
  pause(): void;
  resume(): void;
  stop(): void;
}

export interface SpeakOptions {
  rate: number;
  volume?: number;
  /** Signs of formatting are left out. The places of `onWord` mean nothing then. */
  isMarkdown?: boolean;
  /** A server makes the sound. That takes longer than a voice that is here, and is worth waiting for. */
  onRequest?(): void;
  onStart(): void;
  onWord(start: number): void;
  /** "interrupted": something else speaks now. */
  onEnd(how: string): void;
}

export type Speak = (text: string, options: SpeakOptions) => SpokenText;

const SENTENCE_PAUSE_MS = 300;
const LONGEST_WAIT_FOR_VOICE_MS = 10_000;
/** Not by frames: a hidden window has none. */
const TICK_MS = 50;

export interface NarrationState {
  status: "playing" | "paused" | "done";
  /** How many characters were said. */
  spoken: number;
  /** Somebody holds that place. */
  isHeld?: boolean;
}

/**
 * What the tutor says on one slide, as a clock: the board draws by it, and the words below follow it. It runs without sound too, and a
 * voice that speaks corrects it with each word.
 */
export class NarrationClock {
  readonly state: ReactiveVar<NarrationState>;
  readonly phrases: readonly NarrationPhrase[];
  private readonly texts: readonly { text: string; start: number; end: number }[];
  /** When each character is said at speed 1, without a voice. */
  private readonly timesMs: readonly number[];
  private elapsedMs = 0;
  private lastTickAt = 0;
  private timer?: ReturnType<typeof setInterval>;
  private voice?: { speech: SpokenText; beat: number; hasStarted: boolean; patienceMs: number };
  private hasNoVoice = false;
  private volume = 1;
  /** Asked before all is said again. Answers whether something else begins instead. */
  onReplay?: () => boolean;
  /** While somebody holds the place: whether it then speaks on. */
  private goesOn?: boolean;

  constructor(
    readonly beats: readonly WhiteboardBeat[],
    private speed: number,
    private speak: Speak | undefined,
    private readonly now: () => number = () => performance.now(),
  ) {
    let end = 0;
    this.texts = beats.map(({ say }) => {
      const start = end;
      end += [...say].length;
      return { text: say, start, end };
    });
    this.phrases = this.texts.flatMap(({ text, start }) => splitNarrationPhrases(text, start));
    let time = 0;
    this.timesMs = [...beats.map(({ say }) => say).join("")].map((character) => {
      const at = time;
      time += SPOKEN_MS_PER_CHARACTER + (/[.!?]/.test(character) ? SENTENCE_PAUSE_MS : 0);
      return at;
    });
    this.state = new ReactiveVar<NarrationState>(
      { status: end === 0 ? "done" : "paused", spoken: 0 },
      isSame,
      "narration",
    );
  }

  get length(): number {
    return this.timesMs.length;
  }

  play(): void {
    const { status, spoken } = this.state.getNonReactive();
    if (status === "playing" || this.length === 0) return;
    if (status === "done" && this.onReplay?.()) return;
    if (status === "done") this.moveTo(0);
    this.state.set({ status: "playing", spoken: status === "done" ? 0 : spoken });
    this.lastTickAt = this.now();
    this.timer = setInterval(() => this.tick(), TICK_MS);
    if (this.voice) this.voice.speech.resume();
    else this.sayOn();
  }

  /** All is said. */
  finish(): void {
    clearInterval(this.timer);
    this.silence();
    this.state.set({ status: "done", spoken: this.length });
  }

  pause(): void {
    if (this.state.getNonReactive().status !== "playing") return;
    this.tick();
    clearInterval(this.timer);
    this.voice?.speech.pause();
    const { status, spoken } = this.state.getNonReactive();
    if (status === "playing") this.state.set({ status: "paused", spoken });
  }

  /** Goes on from there, in the state in which it is. Answers the place that it has reached: the beginning of a word. */
  seek(offset: number): number {
    const characters = this.texts.flatMap(({ text }) => [...text]);
    let place = Math.min(Math.max(0, Math.round(offset)), this.length);
    while (place > 0 && place < this.length && !/\s/.test(characters[place - 1])) place--;
    this.silence();
    this.moveTo(place);
    const { status } = this.state.getNonReactive();
    this.state.set({ status: status === "done" ? "paused" : status, spoken: place });
    if (status === "playing") this.sayOn();
    return place;
  }

  /** While somebody holds its place, from 0 to 1, it is silent there. */
  scrub(fraction: number): void {
    const { status } = this.state.getNonReactive();
    this.goesOn ??= status !== "paused";
    this.pause();
    this.silence();
    const spoken = Math.round(fraction * this.length);
    this.moveTo(spoken);
    this.state.set({ status: "paused", spoken, isHeld: true });
  }

  /** When a place is reached, at speed 1. */
  timeOf(offset: number): number {
    return this.timesMs[Math.min(Math.max(0, offset), this.length - 1)] ?? 0;
  }

  /** Let go there: it does what it did before, and what was over begins again. */
  release(fraction: number): void {
    const goesOn = this.goesOn ?? this.state.getNonReactive().status !== "paused";
    this.goesOn = undefined;
    if (Math.round(fraction * this.length) >= this.length) {
      this.finish();
      return;
    }
    this.pause();
    this.seek(fraction * this.length);
    if (goesOn) this.play();
  }

  setSpeed(speed: number): void {
    this.tick();
    this.speed = speed > 0 ? speed : 1;
    this.changeSound();
  }

  setVolume(volume: number): void {
    if (volume === this.volume) return;
    this.volume = volume;
    this.changeSound();
  }

  private changeSound(): void {
    const { speech } = this.voice ?? {};
    if (speech && !speech.change?.({ rate: this.speed, volume: this.volume })) this.sayAnew();
  }

  /** Nothing for silence. */
  setVoice(speak: Speak | undefined): void {
    if (this.speak === speak) return;
    this.speak = speak;
    this.hasNoVoice = false;
    this.sayAnew();
  }

  dispose(): void {
    clearInterval(this.timer);
    this.silence();
  }

  private moveTo(place: number): void {
    this.elapsedMs = this.timesMs[place] ?? (this.timesMs.at(-1) ?? 0) + SPOKEN_MS_PER_CHARACTER;
  }

  private tick(): void {
    const { status, spoken } = this.state.getNonReactive();
    if (status !== "playing") return;
    const now = this.now();
    const passedMs = now - this.lastTickAt;
    this.elapsedMs += passedMs * this.speed;
    this.lastTickAt = now;
    let next = spoken;
    while (next < this.length && this.timesMs[next] <= this.elapsedMs) next++;
    const end = this.voice && this.texts[this.voice.beat].end;
    if (this.voice) this.voice.patienceMs -= passedMs;
    if (end !== undefined && next >= end && !this.voice!.hasStarted && this.voice!.patienceMs <= 0) {
      // It may take long to find out that it cannot speak.
      this.hasNoVoice = true;
      this.silence();
    }
    // A voice says itself when it has come to the end.
    const limit = this.voice ? end! - 1 : this.length;
    this.reach(Math.min(next, Math.max(spoken, limit)));
  }

  private reach(spoken: number): void {
    const isDone = spoken >= this.length;
    if (isDone) clearInterval(this.timer);
    this.state.set({ status: isDone ? "done" : "playing", spoken });
  }

  /** From the present place to the end of its beat, then the next one. */
  private sayOn(): void {
    const { spoken, status } = this.state.getNonReactive();
    const beat = this.texts.findIndex(({ end }) => spoken < end);
    if (!this.speak || this.hasNoVoice || status !== "playing" || beat < 0) return;
    const { text, start, end } = this.texts[beat];
    const rest = [...text].slice(spoken - start).join("");
    if (!rest.trim()) {
      this.moveTo(end);
      return;
    }
    const voice = {
      beat,
      hasStarted: false,
      patienceMs: 0,
      speech: this.speak(rest, {
        rate: this.speed,
        volume: this.volume,
        onRequest: () => void (voice.patienceMs = LONGEST_WAIT_FOR_VOICE_MS),
        onStart: () => void (voice.hasStarted = true),
        onWord: (at) => {
          if (this.voice !== voice) return;
          voice.hasStarted = true;
          const place = spoken + [...rest.slice(0, at)].length;
          this.moveTo(place);
          if (place > this.state.getNonReactive().spoken) this.reach(place);
        },
        onEnd: (how) => {
          if (this.voice !== voice) return;
          if (how === "interrupted") this.pause();
          this.voice = undefined;
          if (how === "interrupted") return;
          // The rest is read without it.
          if (how !== "ended") this.hasNoVoice = true;
          else {
            this.moveTo(end);
            this.reach(end);
            this.sayOn();
          }
        },
      }),
    };
    this.voice = voice;
  }

  private sayAnew(): void {
    this.silence();
    if (this.state.getNonReactive().status === "playing") this.sayOn();
  }

  private silence(): void {
    const { voice } = this;
    this.voice = undefined;
    voice?.speech.stop();
  }
}

const isSame = (a: NarrationState, b: NarrationState) =>
  a.status === b.status && a.spoken === b.spoken && a.isHeld === b.isHeld;
