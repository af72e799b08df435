import { getStandardAiErrorMessage, isAiCallErrorType, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { stripCodeFences } from "#client/ai_calls/replies/partial_json.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  getIndexedDBKeyValue,
  removeIndexedDBKeyValue,
  setIndexedDBKeyValue,
} from "#client/storage/local_store/device_key_value_store.ts";
import type { CardOptions } from "./card_options.ts";
import { type ConceptGroup, conceptGroupsOf } from "./generated_cards.ts";
import { quizGroupsOf } from "./quiz_questions.ts";
import { sendImages } from "./section_images.ts";
import { writeCards } from "./write_cards.ts";

/** A part of the source. One without further parts gets cards of its own. */
export interface CardSection {
  title: string;
  text: string;
  children?: readonly CardSection[];
  /** The text has `<img1>` where the first one stands. */
  images?: readonly ImageElement[];
}

/** What gets cards in one go. */
export const smallestParts = (sections: readonly CardSection[]): CardSection[] =>
  sections.flatMap((section) => (section.children ? smallestParts(section.children) : [section]));

export interface SectionResult {
  id: string;
  /** As it was chosen. */
  part: CardSection;
  /** Whose earlier cards make way for its first one: its own, and those of chosen parts that get none this time. */
  renewed: readonly CardSection[];
  /** As it was sent: without images that nobody could send. */
  section: CardSection;
  options: CardOptions;
  status: "waiting" | "writing" | "done" | "stopped" | "failed";
  /** Only whole cards. More come at the end. */
  groups: readonly ConceptGroup[];
  /** For people. */
  problem?: string;
  /** A whole reply in which nothing could be found. */
  unread?: string;
}

/** What was stopped keeps the cards that it has. */
export const canBeTriedAgain = ({ status, groups }: SectionResult): boolean =>
  status === "failed" || (status === "stopped" && groups.length === 0);

const SECTIONS_AT_ONCE = 4;
/** How a model says that a text has nothing worth a card. Anything else without cards is no answer. */
const NOTHING_TO_ASK = /^(\[\s*\]|(<quiz>\s*)?NONE(\s*<\/quiz>)?)$/i;
const SHOWN_EVERY_MS = 100;

/** Writes cards for some sections, several at a time. What has arrived stays, however it ends, until the same section has newer cards. */
export class CardRun {
  readonly results = new ReactiveVar<readonly SectionResult[]>([], Object.is, "generatedCards");
  private stopping = new AbortController();
  /** By result. */
  private readonly calls = new Map<string, AbortController>();

  /** `about`: the notes from which the texts come. */
  constructor(private readonly about: AboutNotes) {}

  /**
   * A page may end by itself, and its cards were paid for: the next one finds them where cards are made of the same texts. Answers what forgets
   * them.
   */
  keepFor(sourceName: string, parts: readonly CardSection[]): () => void {
    const key = `generatedCards:${sourceName}`;
    let following: Computation | undefined;
    let isOver = false;
    const follow = (kept: readonly SectionResult[]) => {
      if (isOver) return;
      let last: readonly SectionResult[] = kept.flatMap((result) => {
        const part = parts.find(({ text, title }) => text === result.part.text && title === result.part.title);
        return part ? { ...result, part, renewed: [part] } : [];
      });
      this.results.set([...last, ...this.results.getNonReactive()]);
      following = Tracker.autorun(() => {
        const written = this.results.get().filter(({ groups, status }) => groups.length > 0 && status !== "writing");
        if (written.length === last.length && written.every((result) => last.includes(result))) return;
        last = written;
        change(() => setIndexedDBKeyValue(key, written));
      }, "keptGeneratedCards");
    };
    let changing = getIndexedDBKeyValue<SectionResult[]>(key).then((kept) => follow(kept ?? []));
    const change = (run: () => Promise<void>) => {
      changing = changing.then(run).catch((error) => console.warn("Generated cards are not kept", error));
    };
    return () => {
      isOver = true;
      following?.stop();
      change(() => removeIndexedDBKeyValue(key));
    };
  }

  /** Ends what is written for the same parts still. */
  write(parts: readonly CardSection[], options: CardOptions): void {
    if (this.stopping.signal.aborted) this.stopping = new AbortController();
    for (const { id, part } of this.results.getNonReactive()) if (parts.includes(part)) this.stopOne(id);
    const earlier = this.results
      .getNonReactive()
      .filter(({ part, groups }) => groups.length > 0 || !parts.includes(part));
    const asked = optionsOfParts(parts, options);
    const withoutNew = parts.filter((part) => !asked.some((each) => each.part === part));
    const added = asked.map(({ part, options }): SectionResult => {
      const renewed = [part, ...withoutNew];
      return { id: crypto.randomUUID(), part, renewed, section: part, options, status: "waiting", groups: [] };
    });
    this.results.set([...earlier, ...added]);
    this.writeWaiting();
  }

  stop(): void {
    this.stopping.abort();
    for (const { id } of this.results.getNonReactive()) this.stopOne(id);
  }

  private stopOne(id: string): void {
    this.calls.get(id)?.abort();
    const { status } = this.results.getNonReactive().find((result) => result.id === id)!;
    if (status === "waiting" || status === "writing") this.change(id, { status: "stopped" });
  }

  /** From the beginning of each section. */
  tryAgain(): void {
    this.stopping = new AbortController();
    for (const result of this.results.getNonReactive()) {
      if (canBeTriedAgain(result)) this.change(result.id, { status: "waiting", problem: undefined, unread: undefined });
    }
    this.writeWaiting();
  }

  private writeWaiting(): void {
    const { signal } = this.stopping;
    const next = async () => {
      for (;;) {
        const next = this.results.getNonReactive().find(({ status }) => status === "waiting");
        if (!next || signal.aborted) return;
        await this.writeOne(next, signal);
      }
    };
    for (let i = 0; i < SECTIONS_AT_ONCE; i++) void next();
  }

  private async writeOne({ id, options, part }: SectionResult, stopped: AbortSignal): Promise<void> {
    const call = new AbortController();
    this.calls.set(id, call);
    const signal = AbortSignal.any([stopped, call.signal]);
    this.change(id, { status: "writing" });
    let output = "";
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = (status: SectionResult["status"], isWhole = false) => {
      clearTimeout(timer);
      timer = undefined;
      const isQuiz = options.genMode === "quiz";
      const groups = isQuiz ? quizGroupsOf(output) : conceptGroupsOf(output, { isWhole });
      // Those of an earlier attempt stay until there are newer ones.
      this.change(id, { status, ...(groups.length > 0 && { groups }) });
      return groups.length > 0;
    };
    try {
      // Anew each time: an image that could not be sent may go now.
      const { imageUrls, ...sent } = await sendImages(part, this.about, signal);
      this.change(id, sent);
      if (sent.section.text.trim() === "") {
        const problem = translate("There is no text here that flashcards could be made of.");
        return this.change(id, { status: "failed", problem });
      }
      const reply = await writeCards({
        ...sent.section,
        imageUrls,
        options,
        about: this.about,
        signal,
        onOutput(written) {
          output = written;
          timer ??= setTimeout(() => show("writing"), SHOWN_EVERY_MS);
        },
      });
      output = reply.output;
      // Of a reply that was cut, the last card may be half.
      const hasCards = show("done", !reply.wasCut);
      if (!hasCards && !NOTHING_TO_ASK.test(stripCodeFences(output))) {
        const problem = translate("The AI gave no answer that could be read.");
        this.change(id, { status: "failed", problem, unread: output });
        reportUnread(output, options);
      }
    } catch (error) {
      clearTimeout(timer);
      if (signal.aborted) return;
      show("failed");
      this.change(id, { problem: problemOf(error) });
    }
  }

  private change(id: string, changes: Partial<SectionResult>): void {
    const results = this.results.getNonReactive().map((each) => (each.id === id ? { ...each, ...changes } : each));
    const place = results.findIndex((each) => each.id === id);
    // The first new card takes the place of all earlier ones.
    const isReplaced = ({ part }: SectionResult, i: number) =>
      i < place && results[place]!.renewed.includes(part) && changes.groups?.length;
    this.results.set(results.filter((each, i) => !isReplaced(each, i)));
  }
}

/** The number of questions counts for all that was chosen. They are spread over the whole text, so a short part may get none. */
function optionsOfParts(parts: readonly CardSection[], options: CardOptions) {
  if (options.genMode !== "quiz") return parts.map((part) => ({ part, options }));
  const lengths = parts.map(({ text }) => Math.max(1, text.length));
  const whole = lengths.reduce((sum, length) => sum + length, 0);
  let read = 0;
  let asked = 0;
  return parts.flatMap((part, i) => {
    read += lengths[i]!;
    const count = Math.round((options.numberOfCardsToGenerateForQuiz * read) / whole) - asked;
    asked += count;
    return count > 0 ? [{ part, options: { ...options, numberOfCardsToGenerateForQuiz: count } }] : [];
  });
}

/** Its form only: the words may be those of somebody's notes. */
function reportUnread(reply: string, { genMode, model }: CardOptions): void {
  const hasFence = reply.trimStart().startsWith("```");
  const itemCount = reply.split("<item>").length - 1;
  const extra = { genMode, model, length: reply.length, hasFence, hasWrapper: reply.includes("<quiz>"), itemCount };
  reportErrorToSentry("AI card generation: final response unparseable", { extra });
}

function problemOf(error: unknown): string {
  const failure = toAiCallError(error);
  // What a run is refused for has no other name.
  const { code } = error as { code?: unknown };
  const type = failure.type === "unknown" && isAiCallErrorType(code) ? code : failure.type;
  return getStandardAiErrorMessage({ ...failure, type, error: failure.error });
}
