import { getStandardAiErrorMessage, isAiCallErrorType, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { stripCodeFences } from "#client/ai_calls/grading/check_cards.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import type { CardOptions } from "./card_options.ts";
import { type ConceptGroup, conceptGroupsOf } from "./generated_cards.ts";
import { quizGroupsOf } from "./quiz_questions.ts";
import { sendImages } from "./section_images.ts";
import { writeCards } from "./write_cards.ts";

/** A part of the source that gets cards of its own. */
export interface CardSection {
  title: string;
  text: string;
  /** The text has `<img1>` where the first one stands. */
  images?: readonly ImageElement[];
}

export interface SectionResult {
  section: CardSection;
  status: "waiting" | "writing" | "done" | "stopped" | "failed";
  /** Only whole cards. More come at the end. */
  groups: readonly ConceptGroup[];
  /** For people. */
  problem?: string;
}

/** What was stopped keeps the cards that it has. */
export const canBeTriedAgain = ({ status, groups }: SectionResult): boolean =>
  status === "failed" || (status === "stopped" && groups.length === 0);

const SECTIONS_AT_ONCE = 4;
/** How a model says that a text has nothing worth a card. Anything else without cards is no answer. */
const NOTHING_TO_ASK = /^(\[\s*\]|(<quiz>\s*)?NONE(\s*<\/quiz>)?)$/i;
const SHOWN_EVERY_MS = 100;

/** Writes cards for some sections, several at a time. What has arrived stays, however it ends. */
export class CardRun {
  readonly results: ReactiveVar<readonly SectionResult[]>;
  private stopping = new AbortController();

  constructor(
    private readonly sections: readonly CardSection[],
    private readonly options: CardOptions,
    /** The notes from which the texts come. */
    private readonly about: readonly ZibObject[],
  ) {
    const results = sections.map((section): SectionResult => ({ section, status: "waiting", groups: [] }));
    this.results = new ReactiveVar<readonly SectionResult[]>(results, Object.is, "generatedCards");
    this.writeWaiting();
  }

  stop(): void {
    this.stopping.abort();
    for (const [i, { status }] of this.results.getNonReactive().entries()) {
      if (status === "waiting" || status === "writing") this.change(i, { status: "stopped" });
    }
  }

  /** From the beginning of each section. */
  tryAgain(): void {
    this.stopping = new AbortController();
    for (const [i, result] of this.results.getNonReactive().entries()) {
      if (canBeTriedAgain(result)) this.change(i, { status: "waiting", groups: [], problem: undefined });
    }
    this.writeWaiting();
  }

  private writeWaiting(): void {
    const { signal } = this.stopping;
    const next = async () => {
      for (;;) {
        const index = this.results.getNonReactive().findIndex(({ status }) => status === "waiting");
        if (index === -1 || signal.aborted) return;
        await this.write(index, signal);
      }
    };
    for (let i = 0; i < SECTIONS_AT_ONCE; i++) void next();
  }

  private async write(index: number, signal: AbortSignal): Promise<void> {
    this.change(index, { status: "writing" });
    let output = "";
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = (status: SectionResult["status"], isWhole = false) => {
      clearTimeout(timer);
      timer = undefined;
      const isQuiz = this.options.genMode === "quiz";
      this.change(index, { status, groups: isQuiz ? quizGroupsOf(output) : conceptGroupsOf(output, { isWhole }) });
    };
    try {
      // Anew each time: an image that could not be sent may go now.
      const { imageUrls, ...sent } = await sendImages(this.sections[index]!, this.about[0]?.owner, signal);
      this.change(index, sent);
      if (sent.section.text.trim() === "") {
        const problem = translate("There is no text here that flashcards could be made of.");
        return this.change(index, { status: "failed", problem });
      }
      const reply = await writeCards({
        ...sent.section,
        imageUrls,
        options: this.options,
        about: this.about,
        signal,
        onOutput(written) {
          output = written;
          timer ??= setTimeout(() => show("writing"), SHOWN_EVERY_MS);
        },
      });
      output = reply.output;
      // Of a reply that was cut, the last card may be half.
      show("done", !reply.wasCut);
      const hasCards = this.results.getNonReactive()[index]!.groups.length > 0;
      if (!hasCards && !NOTHING_TO_ASK.test(stripCodeFences(output))) {
        this.change(index, { status: "failed", problem: translate("The AI gave no answer that could be read.") });
      }
    } catch (error) {
      clearTimeout(timer);
      if (signal.aborted) return;
      show("failed");
      this.change(index, { problem: problemOf(error) });
    }
  }

  private change(index: number, changes: Partial<SectionResult>): void {
    this.results.set(this.results.getNonReactive().map((each, i) => (i === index ? { ...each, ...changes } : each)));
  }
}

function problemOf(error: unknown): string {
  const failure = toAiCallError(error);
  // What a run is refused for has no other name.
  const { code } = error as { code?: unknown };
  const type = failure.type === "unknown" && isAiCallErrorType(code) ? code : failure.type;
  return getStandardAiErrorMessage({ ...failure, type, error: failure.error });
}
