import { hashRichTextContent } from "#client/cards/card/content_hash.ts";
import type { Grade } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { CardItem } from "../../queue_items.ts";
import { queueSettings } from "../../queue_settings.ts";
import { type AnswerToGrade, answerGrader } from "../needs.ts";
import { askedFaceOf } from "./asked_face.ts";
import { answerOfFace } from "./card_text.ts";
import { type AiGradeOverride, aiGradeOverrideByWord, aiGradeOverrideFor } from "./grade_override.ts";
import {
  type AiVerdict,
  afterChecking,
  gradeTypedAnswer,
  isOpen,
  type TypedAnswer,
  type TypedLine,
  withAiVerdict,
} from "./typed_answer.ts";

const LONGEST_CHECK_MS = 10_000;
const DEAF_AFTER_VERDICT_MS = 400;

export type ListItemsAround = Pick<AnswerToGrade, "previousListItemResponses" | "followingListItemResponses">;

interface Asked {
  item: CardItem;
  /** The right answers without what is private in them. */
  answersForAi(): readonly string[];
  listItemsAround(): ListItemsAround;
  /** An AI has said something. */
  onJudged(): void;
}

/**
 * What was typed for a card, from the check to the grade. The texts are compared at once; where they differ, an AI may say more a
 * little later.
 */
export class TypedAnswerGrading {
  private readonly typed = new ReactiveVar<TypedAnswer | undefined>(undefined, Object.is, "typedAnswer");
  private pendingGradeOverride: AiGradeOverride | undefined;
  private verdictCameAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly asked: Asked) {}

  /** Nothing until it is checked. Reactive. */
  get answer(): TypedAnswer | undefined {
    return this.typed.get();
  }

  /** The grade that stands out may be another one in a moment, or has just become another one. */
  get isSettling(): boolean {
    return !!this.answer?.isChecking || currentTimeMs() - this.verdictCameAt < DEAF_AFTER_VERDICT_MS;
  }

  check(texts: readonly string[], correct: readonly string[]): void {
    this.typed.set(gradeTypedAnswer(texts, correct));
  }

  clear(): void {
    this.pendingGradeOverride = undefined;
    this.typed.set(undefined);
  }

  /** Whether there is an AI for what the texts leave open. Reactive. */
  get canAskAi(): boolean {
    return !!this.answer?.aiGradeUnavailable && this.hasWorkForAi && answerGrader().isOffered(this.asked.item.q);
  }

  /** A line that is private, or names something private, is graded without AI. Reactive. */
  get hasWorkForAi(): boolean {
    return this.answer?.lines.some((line) => this.isForAi(line)) === true;
  }

  private isForAi(line: TypedLine): boolean {
    return isOpen(line) && this.asked.answersForAi().includes(line.correct);
  }

  /** What a model may be told of it: nothing that was typed for such a line, which may say the same. Reactive. */
  get answerForAi(): TypedAnswer | undefined {
    const { answer } = this;
    const known = this.asked.answersForAi();
    if (!answer || answer.lines.every(({ correct }) => known.includes(correct))) return answer;
    const withoutPrivate = (line: TypedLine) =>
      known.includes(line.correct) ? line : { ...line, correct: "", typed: "" };
    return { ...answer, lines: answer.lines.map(withoutPrivate) };
  }

  /** The texts were compared, and nobody was asked whether they mean the same. Reactive. */
  get canGoByMeaning(): boolean {
    const { aiGradeUnavailable, isChecking } = this.answer ?? {};
    const isUnasked = !isChecking && !aiGradeUnavailable && queueSettings.typeInAnswerFuzziness.get() !== "ai";
    return isUnasked && this.hasWorkForAi && answerGrader().isOffered(this.asked.item.q);
  }

  /** An AI judges this answer, and all that come. */
  goByMeaning(): void {
    void queueSettings.typeInAnswerFuzziness.set("ai");
    this.typed.set({ lines: this.typed.getNonReactive()?.lines ?? [], aiGradeUnavailable: true });
    this.askAi();
  }

  /** What comes late, or for a question that is no longer asked, is dropped. */
  askAi(isSecondTry = false): void {
    const { lines = [] } = this.answer ?? {};
    if (!this.canAskAi) return;
    let shown: TypedAnswer = { lines, aiGradeUnavailable: false, isChecking: true };
    this.typed.set(shown);
    const show = (next: TypedAnswer) => {
      if (this.typed.getNonReactive() !== shown) return;
      if (shown.isChecking && !next.isChecking) this.verdictCameAt = currentTimeMs();
      shown = next;
      this.typed.set(next);
      this.asked.onJudged();
    };
    const stop = new AbortController();
    const judge = (line: TypedLine, place: number) => {
      const { item } = this.asked;
      const answer = { ...this.asked.listItemsAround(), item, line, pendingOverride: this.pendingGradeOverride };
      const onVerdict = (verdict: AiVerdict) => {
        if (stop.signal.aborted) return;
        const next = withAiVerdict(shown, place, verdict);
        show(next.lines.some(isOpen) ? next : afterChecking(next, isSecondTry));
      };
      return answerGrader().grade(answer, onVerdict, stop.signal);
    };
    const timer = setTimeout(() => {
      if (!shown.isChecking) return;
      stop.abort();
      show(afterChecking(shown, isSecondTry));
    }, LONGEST_CHECK_MS);
    // Where it fails, the comparison of the texts stands.
    void Promise.allSettled(lines.map((line, i) => this.isForAi(line) && judge(line, i))).then(() => {
      clearTimeout(timer);
      if (shown.isChecking) show(afterChecking(shown, isSecondTry));
    });
  }

  /** The answer that an AI has judged, and about which the user may know better. Reactive. */
  get gradedByAi(): TypedLine | undefined {
    const { isChecking, lines } = this.answer ?? {};
    return lines?.length === 1 && lines[0]!.ai && !isChecking ? lines[0] : undefined;
  }

  /** It judges once more, and the user's word is kept with the answer. */
  correctAi(explanation: string): void {
    const line = this.gradedByAi;
    if (!line) return;
    this.pendingGradeOverride = aiGradeOverrideByWord(line, this.hashOfAnswer, explanation);
    this.typed.set({ lines: [{ ...line, ai: undefined, verdict: "mismatch" }], aiGradeUnavailable: true });
    this.askAi();
  }

  /** To be kept with this grade: the next time it is told to the AI. */
  overrideFor(score: Grade): AiGradeOverride | undefined {
    const line = this.typed.getNonReactive()?.lines[0];
    return this.pendingGradeOverride ?? (line?.ai && aiGradeOverrideFor(score, line, this.hashOfAnswer));
  }

  /** An override says nothing about an answer that has changed since. */
  private get hashOfAnswer(): string {
    return hashRichTextContent(answerOfFace(askedFaceOf(this.asked.item)));
  }
}
