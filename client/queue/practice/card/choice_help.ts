/*
 * Fetches AI texts about one multiple-choice question and keeps them in a single reactive map: the
 * hint and the key words under fixed keys, the explanation of an option under its id. The public
 * asking methods first collect plain texts with `textsOf`, then pass a prompt to `ask`, which
 * writes the growing, finished or failed state into the map. The getters just read that map, so a
 * view can follow a reply while it comes in, and reading never starts a request.
 */
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { sharedText } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { plainLine } from "./card_text.ts";

export interface HelpText {
  /** All that has come so far. */
  text: string;
  /**
   * True from the moment of asking until the reply is complete. A finished text carries neither
   * this flag nor the next.
   */
  isGrowing?: boolean;
  hasFailed?: boolean;
}

interface ChoiceQuestion {
  /** The note of the card. */
  zib: ZibObject;
  options: readonly ZibObject[];
  /**
   * `textsOf` takes this function off its object and calls it bare, so it must not depend on
   * `this`.
   */
  isCorrect(option: ZibObject): boolean;
}

const HINT = "hint";
const KEY_WORDS = "keyWords";

/** What an AI says to a card with options, when somebody asks for it: a hint before the choice, and then what is wrong. */
export class ChoiceHelp {
  /** By option, and the hint. */
  private readonly texts = new ReactiveVar<ReadonlyMap<string, HelpText>>(new Map(), Object.is, "choiceHelp");

  constructor(private readonly question: ChoiceQuestion) {}

  /** Never for private notes: without one of the options, nobody could say anything of use. Reactive. */
  get isOffered(): boolean {
    const { options, zib } = this.question;
    return mayUseAi([zib, ...options], AiFeature.QuizExplanationsAndHintsInQueue);
  }

  /** Reactive. */
  get hint(): HelpText | undefined {
    return this.texts.get().get(HINT);
  }

  /** What matters in the question, in its own words. Nothing until it was asked for. Reactive. */
  get keyWords(): { quotes: readonly string[]; isLoading: boolean; hasFailed: boolean } | undefined {
    const help = this.texts.get().get(KEY_WORDS);
    if (!help) return undefined;
    // The fallback object covers a parse that yields nothing. A reply without a `quotes` array
    // then gives an empty list, and entries that aren't strings are dropped.
    const { quotes } = (parsePartialJson(help.text) ?? {}) as { quotes?: unknown };
    const words = Array.isArray(quotes) ? quotes.filter((quote) => typeof quote === "string") : [];
    // Quotes are held back until the reply is complete, so that no half-received one is shown.
    return { quotes: help.isGrowing ? [] : words, isLoading: !!help.isGrowing, hasFailed: !!help.hasFailed };
  }

  /** Tells nothing that the question doesn't say. */
  async askForKeyWords(): Promise<void> {
    const { correct, options, text } = await textsOf(this.question);
    const args = { question: text, right_answer: correct, answer_options: options.join("\n"), explanation: "" };
    await this.ask(KEY_WORDS, "multiple_choice_key_information", args);
  }

  /** Why the option is wrong, or right. Reactive. */
  explanationOf({ _id }: ZibObject): HelpText | undefined {
    return this.texts.get().get(_id);
  }

  async askForHint(): Promise<void> {
    const { correct, explanation, options, text } = await textsOf(this.question);
    await this.ask(HINT, "learn_interactive_question_hint", {
      ...{ question: text, options: options.join("\n"), correctAnswer: correct, explanation },
      ...{ studentAttempt: "", sourceText: "", shownHints: "", replyForm: "hint" },
    });
  }

  /** The card may say itself why the right one is right. */
  async explainOptions(): Promise<void> {
    const { correct, explanation, options, text } = await textsOf(this.question);
    // The right option needs a request only if the note has no explanation of its own. With
    // options A, B and C, of which A is right, an existing explanation leaves two requests, for B
    // and C; without one there are three.
    const explain = (option: ZibObject, i: number) => {
      if (this.question.isCorrect(option)) {
        const args = { context: "", question: text, answer: options[i] };
        return explanation ? undefined : this.ask(option._id, "back_of_card_explain_why_true", args);
      }
      return this.ask(option._id, "learn_interactive_mcq_wrong_option_explanation", {
        ...{ question: text, chosenOption: options[i], correctOption: correct, explanation },
      });
    };
    // The requests run side by side. `ask` turns a failed call into a failed entry, so one failing
    // option doesn't stop the others.
    await Promise.all(this.question.options.map(explain));
  }

  /**
   * There is no await between the check and the first `show`, so of two quick calls with the same
   * id the second finds a growing entry and stops. A failed entry may be asked for again, a
   * finished one is kept.
   */
  private async ask(id: string, promptName: string, args: Record<string, unknown>): Promise<void> {
    const known = this.texts.getNonReactive().get(id);
    if (!Tracker.nonreactive(() => this.isOffered) || (known && !known.hasFailed)) return;
    // The variable compares by identity, so a change inside the old map would go unnoticed.
    // Starting from the current map keeps what parallel requests have written in the meantime.
    const show = (help: HelpText) => this.texts.set(new Map([...this.texts.getNonReactive(), [id, help]]));
    show({ text: "", isGrowing: true });
    try {
      // Loaded on demand and inside the `try`, so a module that can't be loaded also ends as a
      // failed entry.
      const { runAIPromptCallAsync } = await import("#client/ai_calls/calls/prompt_runner.ts");
      const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
      const { output } = await runAIPromptCallAsync({
        ...{ promptName, promptVersion: 1, aiArea: "FlashcardInsights", args: { ...args, languageSpec } },
        ...{ about: [this.question.zib], errorHandlers: silentAiErrors },
        onMessage: (reply) => show({ text: reply.output.trim(), isGrowing: true }),
      });
      show({ text: output.trim() });
    } catch {
      show({ text: "", hasFailed: true });
    }
  }
}

async function textsOf({ isCorrect, options, zib }: ChoiceQuestion) {
  const toText = async (line: ZibObject | undefined) => {
    // Referenced notes have to be loaded before the line is turned into text below. A missing line
    // ends as an empty string.
    const text = plainLine(line?.key);
    await loadReferencedZibs(text, zib.owner);
    return line ? sharedText(line, text, { replaceImagesWithOCRText: true, latexDelimiters: true }).trim() : "";
  };
  const aside = zib.childrenZibLazy().find((child) => child.hasPowerup(BuiltInPowerupCode.QuizExplanation));
  // `Promise.all` keeps the order, so `texts[i]` belongs to `options[i]`. The filter for the right
  // answers and `explainOptions` both rely on that.
  const texts = await Promise.all(options.map(toText));
  return {
    text: await toText(zib),
    options: texts,
    correct: texts.filter((_, i) => isCorrect(options[i]!)).join("\n"),
    explanation: await toText(aside),
  };
}
