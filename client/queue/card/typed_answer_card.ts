import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { CardItem } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";
import { QueueCard, type QueueOfCard } from "./queue_card.ts";
import { compareAnswers, type Verdict } from "./typed_answer.ts";

const { AGAIN, GOOD } = RepetitionScore;

/** A card whose answer the user writes down first. The comparison proposes a grade, and the user decides. */
export class TypedAnswerCard extends QueueCard {
  private readonly typed = new ReactiveVar<string | undefined>(undefined, Object.is, "typedAnswer");

  constructor(
    item: CardItem,
    queue: QueueOfCard,
    readonly correctAnswer: string,
  ) {
    super(item, queue);
  }

  check(answer: string): void {
    this.typed.set(answer);
    this.reveal();
  }

  get typedAnswer(): string | undefined {
    return this.typed.get();
  }

  /** Nothing for a card that the user has gone back to. */
  get verdict(): Verdict | undefined {
    const typed = this.typed.get();
    const fuzziness = queueSettings.typeInAnswerFuzziness.get();
    return typed === undefined ? undefined : compareAnswers(typed, this.correctAnswer, fuzziness);
  }

  override get proposedGrade(): Grade {
    return this.earlierGrade ?? (this.verdict === "mismatch" ? AGAIN : GOOD);
  }
}
