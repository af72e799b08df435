import { tutorVoice } from "#client/ai_agent/needs.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { lessonVoice } from "../../needs.ts";

/** "silent": there is no voice, or it is muted. */
export type LineEnd = "heard" | "stopped" | "silent";

/** What the tutor says by itself, one line at a time. The model has no part in it. */
export class TutorLines {
  readonly isSpeaking = new ReactiveVar<boolean>(false, Object.is, "tutorSpeaksLine");
  private current?: { text: string; stop(): void };

  /** `about`: whose words they are now. */
  constructor(private readonly about: () => AboutNotes) {}

  /** For whoever listens meanwhile: the microphone hears it too. */
  get spokenText(): string {
    return this.current?.text ?? "";
  }

  say(text: string, form: "plain" | "markdown" = "plain"): Promise<LineEnd> {
    this.stop();
    readingAloud().stop();
    const { speak } = lessonVoice();
    const volume = tutorVoice().volume();
    if (!speak || volume === 0) return Promise.resolve("silent");
    return new Promise((resolve) => {
      const finish = (how: LineEnd) => {
        if (this.current === line) {
          this.current = undefined;
          this.isSpeaking.set(false);
        }
        resolve(how);
      };
      const line = { text, stop: () => {} };
      this.current = line;
      this.isSpeaking.set(true);
      const speech = speak(text, {
        about: this.about(),
        rate: tutorVoice().rate(),
        isMarkdown: form === "markdown",
        volume,
        onStart() {},
        onWord() {},
        onEnd: (how) => finish(how === "ended" ? "heard" : how === "interrupted" ? "stopped" : "silent"),
      });
      line.stop = () => {
        speech.stop();
        finish("stopped");
      };
    });
  }

  stop(): void {
    this.current?.stop();
  }
}
