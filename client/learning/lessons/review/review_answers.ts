import { type RecordedAnswer, updateCardRepetitionStatus } from "#client/cards/card/answers.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type CardType, FORWARD_CARD_TYPE, type RepetitionInteraction } from "#client/records/card_fields.ts";
import type { LessonSlide, OcclusionFigure } from "#client/records/lessons/lesson.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import type { LessonFieldResult } from "../slides/answer_field.tsx";
import { findSavedClusterQuestionZib } from "./saved_cards.ts";
import { findSavedOcclusionZib, getOcclusionClozeIdForLabel } from "./saved_figures.ts";

const { DISABLE_FORWARD_CARD, DISABLED_CLOZE_IDS } = ZibFieldKeys;

interface ReviewAnswer {
  generationId: string;
  slide: LessonSlide;
  fieldId: string;
  result: LessonFieldResult;
}

/**
 * What was answered in the reviews of a lesson counts as the first answer to its cards. A card with a history of its own gets nothing
 * from the lesson, and a question that somebody doesn't want to know is not asked again.
 */
export class LessonReviewAnswers {
  /** Their cards may not be there yet. By question; the last answer counts. */
  private readonly pending = new Map<string, ReviewAnswer>();
  /** By card, what this lesson has written. Only that it may correct. */
  private readonly recorded = new Map<string, RecordedAnswer>();

  constructor(private readonly source: LessonSource) {}

  add(answer: ReviewAnswer): Promise<void> {
    this.pending.set(`${answer.generationId}:${answer.slide.blockId}:${answer.fieldId}`, answer);
    return this.flush();
  }

  /** There may be new cards. */
  async flush(): Promise<void> {
    await Promise.all([...this.pending].map(([key, answer]) => this.record(key, answer)));
  }

  private async record(key: string, answer: ReviewAnswer): Promise<void> {
    const settle = () => void (this.pending.get(key) === answer && this.pending.delete(key));
    try {
      await withLock(`lessonAnswer.${key}`, async () => {
        if (this.pending.get(key) !== answer) return;
        const found = await findReviewedCard(this.source, answer);
        if (found && (await this.write(found, answer.result))) settle();
      });
    } catch (error) {
      settle();
      failures().report(error, "Recording the first card repetition failed");
    }
  }

  /** Answers whether it is done with. */
  private async write({ zib, cardType }: ReviewedCard, { skipped, studentAnswer, isRight }: LessonFieldResult) {
    if (skipped) {
      await undoHistory.apart("disableSkippedReviewCard", () => turnOff(zib, cardType));
      return true;
    }
    if (isRight === undefined || !studentAnswer.trim()) return true;
    // They follow a note within seconds.
    await zib.ensureCardsExistForZib();
    const card = await zib.getCardByCardTypeAsync(cardType);
    if (!card) return false;
    await withLock(`lessonAnswer.${card._id}`, async () => {
      const history = card.refind({ reactive: false })?.history;
      const own = this.recorded.get(card._id);
      const isOnlyOwn = history?.length === 1 && own !== undefined && idOf(history[0]) === idOf(own.interaction);
      if (history?.length !== 0 && !isOnlyOwn) return;
      const metadata = { lessonReviewRepetitionId: crypto.randomUUID() };
      const score = isRight ? RepetitionScore.GOOD : RepetitionScore.AGAIN;
      const given = { score, responseTime: 0, revealTime: 0, metadata, replaces: own };
      this.recorded.set(card._id, await updateCardRepetitionStatus(card, given));
    });
    return true;
  }
}

const idOf = ({ metadata }: Pick<RepetitionInteraction, "metadata">) => metadata?.lessonReviewRepetitionId;

interface ReviewedCard {
  zib: ZibObject;
  cardType: CardType;
}

/** The kept card that the question belongs to: a line of its own, or a covered label of a figure. */
async function findReviewedCard(
  source: LessonSource,
  { generationId, slide, fieldId }: ReviewAnswer,
): Promise<ReviewedCard | undefined> {
  const { inlineCardData, occlusionFigure } = slide;
  const [, question] = /^question:(\d+)$/.exec(fieldId) ?? [];
  if (question !== undefined && inlineCardData?.cardBlockId) {
    const place = [generationId, inlineCardData.cardBlockId, Number(question)] as const;
    const zib = await findSavedClusterQuestionZib(source, ...place);
    return zib && { zib, cardType: FORWARD_CARD_TYPE };
  }
  const label = occlusionFigure?.labels.findIndex((_, i) => fieldId === labelFieldId(occlusionFigure, i)) ?? -1;
  if (!occlusionFigure || label < 0) return undefined;
  const zib = await findSavedOcclusionZib(source, generationId, occlusionFigure.id);
  const cardType = zib && getOcclusionClozeIdForLabel(zib, occlusionFigure, label);
  return cardType === undefined ? undefined : { zib: zib!, cardType };
}

export const labelFieldId = ({ id }: OcclusionFigure, label: number): string => `${id}:review:${label}`;

async function turnOff(zib: ZibObject, cardType: CardType): Promise<void> {
  const disabled = zib[DISABLED_CLOZE_IDS] ?? [];
  if (cardType === FORWARD_CARD_TYPE) await zib.update({ [DISABLE_FORWARD_CARD]: true });
  else if (!disabled.includes(cardType)) await zib.update({ [DISABLED_CLOZE_IDS]: [...disabled, cardType] });
}
