import type { LineEnd } from "./tutor_lines.ts";

/** Says a text while it is being written, one sentence after the other. */
export class GrowingSpeech {
  private text = "";
  private saidLength = 0;
  private isWhole = false;
  private isSaying = false;
  /** The rest is not to be said, not even what is still being written. */
  isOver = false;

  constructor(private readonly say: (sentence: string) => Promise<LineEnd>) {}

  /** All of the text so far. */
  write(text: string): void {
    this.text = text;
    void this.sayNext();
  }

  /** Nothing more comes. */
  end(): void {
    this.isWhole = true;
    void this.sayNext();
  }

  private async sayNext(): Promise<void> {
    if (this.isSaying || this.isOver) return;
    this.isSaying = true;
    for (let sentence = this.takeSentence(); sentence !== undefined; sentence = this.takeSentence()) {
      // Whoever silences the tutor doesn't want to hear the rest either.
      if (sentence.trim() !== "" && (await this.say(sentence)) !== "heard") return;
    }
    this.isSaying = false;
  }

  /** The last one may still grow. */
  private takeSentence(): string | undefined {
    const rest = this.text.slice(this.saidLength);
    const [first, second] = new Intl.Segmenter(undefined, { granularity: "sentence" }).segment(rest);
    if (!first || (!second && !this.isWhole)) return undefined;
    this.saidLength += first.segment.length;
    return first.segment;
  }
}
