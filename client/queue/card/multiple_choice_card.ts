import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { CardItem } from "../queue_items.ts";
import { answerLinesAmong } from "./answer_lines.ts";
import { type CardAnswer, QueueCard, type QueueOfCard } from "./queue_card.ts";

const { AGAIN, GOOD } = RepetitionScore;

/** A card that is answered by choosing. With one right option a choice decides at once, else the user checks it. */
export class MultipleChoiceCard extends QueueCard {
  /** In the order in which they are shown. */
  readonly options: readonly ZibObject[];
  readonly hasOneAnswer: boolean;
  private readonly correctIds: ReadonlySet<string>;
  private readonly selectedIds = new ReactiveVar<readonly string[]>([], Object.is, "selectedMultiChoiceAnswers");
  /** The user wanted to go on without a choice. */
  readonly isChoiceMissing = new ReactiveVar<boolean>(false, Object.is, "isChoiceMissing");

  constructor(item: CardItem, queue: QueueOfCard, random = Math.random) {
    super(item, queue);
    const options = answerLinesAmong(item.q.childrenZibLazy({ reactive: false }));
    this.correctIds = new Set(
      options.filter((option) => option.getIsCorrectMultipleChoiceAnswerCardItem()).map(({ _id }) => _id),
    );
    this.hasOneAnswer = this.correctIds.size <= 1;
    const placed = options.map((option) => ({ option, place: random() }));
    this.options = placed.sort((a, b) => a.place - b.place).map(({ option }) => option);
  }

  isSelected(option: ZibObject): boolean {
    return this.selectedIds.get().includes(option._id);
  }

  isCorrect(option: ZibObject): boolean {
    return this.correctIds.has(option._id);
  }

  /** The chosen options are the right ones. */
  get isAnsweredRight(): boolean {
    const selected = this.selectedIds.get();
    return selected.length === this.correctIds.size && selected.every((id) => this.correctIds.has(id));
  }

  override get proposedGrade(): Grade {
    return this.earlierGrade ?? (this.isAnsweredRight ? GOOD : AGAIN);
  }

  choose({ _id }: ZibObject): void {
    if (this.revealed.getNonReactive()) return;
    this.isChoiceMissing.set(false);
    const selected = this.selectedIds.getNonReactive();
    if (this.hasOneAnswer) {
      this.selectedIds.set([_id]);
      super.reveal();
    } else this.selectedIds.set(selected.includes(_id) ? selected.filter((id) => id !== _id) : [...selected, _id]);
  }

  /** Checks the choice. */
  override reveal(): void {
    if (this.selectedIds.getNonReactive().length === 0) this.isChoiceMissing.set(true);
    else super.reveal();
  }

  /** Shows the answer to somebody who does not know it. */
  giveUp(): void {
    this.isChoiceMissing.set(false);
    super.reveal();
  }

  override answerFor(score: Grade): CardAnswer {
    return { score, selectedMultiChoiceAnswers: [...this.selectedIds.get()] };
  }
}
