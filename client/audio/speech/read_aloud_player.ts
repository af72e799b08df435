import { type AboutNotes, isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { isAnySpeechSourceVisible, watchSpeechSourceVisibility } from "#client/ui/registries/speech_sources.ts";
import { currentSpeech, type SpeechPlaybackHandle } from "./current_speech.ts";
import {
  type DeviceSpeech,
  type DeviceSpeechOptions,
  type SpeechEnd,
  speakOnDevice,
  tellOfMissingVoice,
} from "./device_voice.ts";
import { canUseServerVoice, prepareServerVoice, speakFromServer } from "./server_voice.ts";
import { speechSettings } from "./speech_settings.ts";

const LONGEST_BLOCK = 4000;

export interface SpokenBlock {
  text: string;
  languageIso?: string;
  onStart?(): void;
  /** Places of the word in the text. */
  onWord?(start: number, end: number): void;
}

export interface ReadAloudRequest {
  /** What is read. Asking for the same again while it is read changes nothing. */
  key: string;
  label: string;
  blocks: readonly SpokenBlock[];
  /** Whose words these are. Those of private notes never leave this computer. */
  about: AboutNotes;
  isTutor?: boolean;
  /** It ends when nothing is on screen any more that could silence it (`speech_sources.ts`). */
  needsSpeechSource?: boolean;
  onStart?(): void;
  /** Once, however it ends, unless something else is read in its place. */
  onDone?(): void;
}

export interface ReadAloudStatus {
  status: "idle" | "playing" | "paused" | "error";
  label: string;
  /** From 0 to 1, over all blocks. */
  progress: number;
}

const IDLE: ReadAloudStatus = { status: "idle", label: "", progress: 0 };

interface Reading extends ReadAloudRequest {
  stopWatching?(): void;
  claim: SpeechPlaybackHandle;
  speech?: DeviceSpeech;
  index: number;
  /** Where the last spoken word of the block begins. */
  place: number;
  isPaused: boolean;
}

type Speak = (text: string, options: DeviceSpeechOptions) => DeviceSpeech;

/** Reads texts aloud, one after the other, and tells how far it is. */
export class ReadAloudPlayer {
  private readonly shown = new ReactiveVar(IDLE, undefined, "readAloudStatus");
  private reading?: Reading;

  /** Reactive. */
  readStatus = (): ReadAloudStatus => this.shown.get();
  currentText = (): string | undefined => this.reading?.blocks[this.reading.index]?.text;

  play(request: ReadAloudRequest): void {
    if (this.reading?.key === request.key) return;
    const blocks = request.blocks
      .map((block) => ({ ...block, text: block.text.slice(0, LONGEST_BLOCK) }))
      .filter(({ text }) => text.trim() !== "");
    this.end(undefined);
    if (blocks.length === 0 || (request.needsSpeechSource && !isAnySpeechSourceVisible())) return;
    const claim = currentSpeech.claim({
      label: request.label,
      stop: () => this.reading === reading && this.end("idle"),
      togglePause: () => this.reading === reading && this.togglePause(),
    });
    const reading: Reading = { ...request, blocks, claim, index: 0, place: 0, isPaused: false };
    if (request.needsSpeechSource) {
      reading.stopWatching = watchSpeechSourceVisibility(() => this.reading === reading && this.end("idle"));
    }
    this.reading = reading;
    this.publish("playing");
    this.speak(reading);
  }

  /** With a key only when it is that which is read. */
  stop(key?: string): void {
    if (this.reading && (key === undefined || this.reading.key === key)) this.end("idle");
  }

  togglePause(): void {
    const { reading } = this;
    if (!reading) return;
    reading.isPaused = !reading.isPaused;
    if (reading.isPaused) reading.speech?.pause();
    else reading.speech?.resume();
    reading.claim.setStatus(reading.isPaused ? "paused" : "playing");
    this.publish(reading.isPaused ? "paused" : "playing");
  }

  /** After another speed or volume was chosen. A voice that cannot change begins anew with the present word. */
  applySound(): void {
    const { reading } = this;
    if (!reading) return;
    if (reading.speech?.change) {
      reading.speech.change(chosenSound());
      return;
    }
    reading.speech?.stop();
    reading.isPaused = false;
    this.publish("playing");
    this.speak(reading);
  }

  private speak(reading: Reading, voice: Speak = voiceFor(reading)): void {
    const { about, index, isTutor, place: from } = reading;
    const { text, languageIso, onWord } = reading.blocks[index]!;
    const isCurrent = () => this.reading === reading && reading.index === index;
    reading.speech = voice(text.slice(from), {
      languageIso,
      isPrivate: isAnyPrivate(about),
      isTutor,
      ...chosenSound(),
      onStart: () => {
        if (!isCurrent()) return;
        reading.claim.setStatus("playing");
        if (from > 0) return;
        if (index === 0) reading.onStart?.();
        reading.blocks[index]!.onStart?.();
        const next = reading.blocks[index + 1];
        if (next && voice === speakFromServer) void prepareServerVoice(next.text, next.languageIso);
      },
      onWord: (start, end) => {
        if (!isCurrent()) return;
        reading.place = from + start;
        onWord?.(from + start, from + end);
        this.publish("playing", (index + reading.place / text.length) / reading.blocks.length);
      },
      onEnd: (how) => {
        if (!isCurrent()) return;
        // The device has voices too.
        if (how === "failed" && voice === speakFromServer) this.speak(reading, speakOnDevice);
        else this.goOn(reading, how);
      },
    });
  }

  private goOn(reading: Reading, how: SpeechEnd): void {
    if (how === "no-voice") {
      tellOfMissingVoice();
      this.end("error");
    } else if (reading.index + 1 < reading.blocks.length) {
      reading.index++;
      reading.place = 0;
      this.speak(reading);
    } else {
      this.end("idle");
    }
  }

  /** Without a status something else is read from now on. */
  private end(status: "idle" | "error" | undefined): void {
    const { reading } = this;
    if (!reading) return;
    this.reading = undefined;
    reading.stopWatching?.();
    reading.speech?.stop();
    reading.claim.release();
    this.shown.set({ ...IDLE, status: status ?? "idle" });
    if (status) reading.onDone?.();
  }

  private publish(status: "playing" | "paused", progress = this.shown.getNonReactive().progress): void {
    this.shown.set({ status, progress, label: this.reading?.label ?? "" });
  }
}

const chosenSound = () => {
  const { isOutputMuted, outputVolume, textToSpeechRate } = speechSettings;
  const volume = isOutputMuted.getNonReactive() ? 0 : outputVolume.getNonReactive();
  return { rate: textToSpeechRate.getNonReactive(), volume };
};

const voiceFor = ({ about }: Reading): Speak =>
  !isAnyPrivate(about) && canUseServerVoice() ? speakFromServer : speakOnDevice;

export const readAloudPlayer = new ReadAloudPlayer();
