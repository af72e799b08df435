import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { FastSession } from "#client/settings/fast_session.ts";

export type SpeechStatus = "loading" | "playing" | "paused";

export interface SpeechPlaybackClaim {
  /** Another one speaks now, or the user wants silence. */
  stop(): void;
  togglePause?(): void;
  status?: SpeechStatus;
  /** What is read, for the control on screen. Without it and a way to pause there is none. */
  label?: string;
}

/** What the control on screen shows. */
export interface SpeechPlaybackView {
  status: SpeechStatus;
  label: string;
  togglePause(): void;
  stop(): void;
}

export interface SpeechPlaybackHandle {
  isCurrent(): boolean;
  setStatus(status: SpeechStatus): void;
  /** It has come to its end by itself. */
  release(): void;
}

/** The page says one thing at a time: whoever speaks claims the voice first, and what spoke before falls silent. */
class CurrentSpeech {
  private readonly view = new ReactiveVar<SpeechPlaybackView | undefined>(undefined, Object.is, "currentSpeech");
  private current?: SpeechPlaybackClaim;

  claim(claim: SpeechPlaybackClaim): SpeechPlaybackHandle {
    const before = this.current;
    const own = { status: "loading" as const, ...claim };
    this.current = own;
    this.publish();
    // Only now: what it releases in its stop is no longer the current one.
    before?.stop();
    return {
      isCurrent: () => this.current === own,
      setStatus: (status) => {
        if (this.current !== own || own.status === status) return;
        own.status = status;
        this.publish();
      },
      release: () => {
        if (this.current === own) this.clear();
      },
    };
  }

  stop(): void {
    const { current } = this;
    if (!current) return;
    this.clear();
    current.stop();
  }

  isSpeaking = (): boolean => this.current !== undefined;

  /** Reactive. */
  read = (): SpeechPlaybackView | undefined => this.view.get();

  private clear(): void {
    this.current = undefined;
    this.publish();
  }

  private publish(): void {
    const { current } = this;
    FastSession.isReadingAloud.set(current !== undefined);
    if (!current?.label || !current.togglePause) {
      this.view.set(undefined);
      return;
    }
    const ifCurrent = (act: () => void) => () => {
      if (this.current === current) act();
    };
    this.view.set({
      status: current.status!,
      label: current.label,
      togglePause: ifCurrent(() => current.togglePause?.()),
      stop: ifCurrent(() => this.stop()),
    });
  }
}

export const currentSpeech = new CurrentSpeech();
