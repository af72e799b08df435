/*
 * Asks for a single answer, or walks through the areas of a picture one by one before it writes a
 * grade. An index into the steps decides what is asked now, and the face, the typed texts and the
 * answer all follow from it. A passing grade moves to the next step until the last, whose grade is
 * written for the whole card.
 */
import { coverItemsOfPicture, settingsAround } from "#client/model/payloads/cover_areas.ts";
import { coverItemsOfDocument } from "#client/model/payloads/cover_clozes.ts";
import { picturesOf } from "#client/model/payloads/pictures.ts";
import { clozeOrderForImageElement, imageElementHasClozeIdentifier } from "#client/model/rich_text/clozes.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { CardType } from "#client/records/card_fields.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { answerOfFace, type QuestionPart, type ReadText } from "./card_text.ts";
import { type CardAnswer, SpacedRepetitionBase } from "./spaced_repetition_base.ts";

/** A card that asks for one side of its note or for a cloze. The areas of a picture may be one card, asked in turn. */
export class StandardQueueCard extends SpacedRepetitionBase {
  private readonly currentClozeIndexForPracticeInOrder = new ReactiveVar<number>(0, Object.is, "currentCloze");

  override get testedType(): CardType {
    // Without steps, or with an index past their end, the card's own type is asked.
    return this.steps[this.currentClozeIndexForPracticeInOrder.get()] ?? this.item.cardType;
  }

  finalRepetitionData(score: Grade): CardAnswer | undefined {
    // With three areas the last index is 2, so GOOD at 0 or 1 gives undefined. Without steps, 0 >=
    // -1 holds and the first grade is final. AGAIN ends the card at any step.
    const isLastStep = this.currentClozeIndexForPracticeInOrder.get() >= this.steps.length - 1;
    return isLastStep || score === RepetitionScore.AGAIN ? { score } : undefined;
  }

  protected override updateRepetitionStatus(score: Grade): void {
    if (this.finalRepetitionData(score)) {
      super.updateRepetitionStatus(score);
      return;
    }
    // The clock is not restarted: the response time covers all steps, and the reveal time is that
    // of the first.
    this.currentClozeIndexForPracticeInOrder.set(this.currentClozeIndexForPracticeInOrder.get() + 1);
    this.showSide("front");
  }

  protected readAnswers(read: ReadText): readonly string[] {
    return [read(this.item.q, answerOfFace(this.face))];
  }

  protected override get takesTypedAnswers(): boolean {
    const image = this.askedPicture?.image;
    const covers = image ? coverItemsOfPicture(image) : coverItemsOfDocument(this.item.q);
    // A setting of false around the cover also wins. Only where none is set does the note's own
    // choice count.
    return settingsAround(covers, this.testedType).typeInLabelsInQueue ?? super.takesTypedAnswers;
  }

  /** A covered part of an image always can be named, whether or not it has a label to compare with. */
  override get numTypedAnswers(): number {
    const hasField = isRichTextImageItem(this.askedPicture?.image) && this.takesTypedAnswers;
    return hasField ? 1 : super.numTypedAnswers;
  }

  private get askedPicture(): (QuestionPart & { kind: "picture" }) | undefined {
    const type = this.testedType;
    const isAsked = (part: QuestionPart): part is QuestionPart & { kind: "picture" } =>
      part.kind === "picture" && imageElementHasClozeIdentifier(part.image, type);
    return this.face.question.find(isAsked);
  }

  private get steps(): string[] {
    const { cardType, q } = this.item;
    // A card asks in turn only when its type is the id of the picture itself, not that of one
    // area.
    const picture = picturesOf(q).find(({ imgId, practiceInOrder }) => practiceInOrder && imgId === cardType);
    return picture ? clozeOrderForImageElement(picture) : [];
  }
}
