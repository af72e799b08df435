/*
 * Lets the user answer by selecting options and proposes a grade by comparing the selection with
 * the ids of the right ones. The constructor settles the right ids and the order of display, and
 * takes order and selection from an earlier answer if there is one. `choose` changes the
 * selection; with a single right option it goes straight on to `handleRevealAnswer`, otherwise
 * that check is a separate step. Selection and order are handed on through `lookbackModeInfoFor`,
 * so that the card can later be shown as it was.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import type { LookbackModeInfo } from "../../queue_items.ts";
import { answerLinesOf } from "./answer_lines.ts";
import { ChoiceHelp } from "./choice_help.ts";
import { type CardAnswer, type CardInQueue, SpacedRepetitionBase } from "./spaced_repetition_base.ts";

const { AGAIN, GOOD } = RepetitionScore;

/** A card that is answered by choosing. With one right option a choice decides at once, else the user checks it. */
export class MultipleChoiceCard extends SpacedRepetitionBase {
  /** In the order in which they are shown. */
  readonly options: readonly ZibObject[];
  readonly hasOneAnswer: boolean;
  /** The user wanted to go on without a choice. */
  readonly isChoiceMissing = new ReactiveVar<boolean>(false, Object.is, "isChoiceMissing");
  readonly help: ChoiceHelp;
  private readonly correctIds: ReadonlySet<string>;
  private readonly selectedMultiChoiceAnswers: ReactiveVar<readonly string[]>;
  private hasChosenAnew = false;

  constructor(inQueue: CardInQueue) {
    super(inQueue);
    const options = answerLinesOf(this.item.q).map(({ zib }) => zib);
    const marked = options.filter((option) => option.getIsCorrectMultipleChoiceAnswerCardItem());
    // The line with the right one may have been deleted or emptied.
    const correct = marked.length > 0 ? marked : options.slice(0, 1);
    this.correctIds = new Set(correct.map(({ _id }) => _id));
    this.hasOneAnswer = correct.length <= 1;
    const { optionIds, selectedMultiChoiceAnswers = [] } = this.backData?.lookbackModeInfo ?? {};
    this.selectedMultiChoiceAnswers = new ReactiveVar(selectedMultiChoiceAnswers);
    // With a stored order an option's place is its index there, and one that isn't in it gets -1
    // and comes first. Without a stored order random places shuffle the options.
    const placed = options.map((option) => ({ option, place: optionIds?.indexOf(option._id) ?? Math.random() }));
    this.options = placed.sort((a, b) => a.place - b.place).map(({ option }) => option);
    // Wrapped in an arrow function because `ChoiceHelp` calls it without its object, where a bare
    // method would lose `this`.
    const isCorrect = (option: ZibObject) => this.isCorrect(option);
    this.help = new ChoiceHelp({ zib: this.item.q, options: this.options, isCorrect });
  }

  isSelected({ _id }: ZibObject): boolean {
    return this.selectedMultiChoiceAnswers.get().includes(_id);
  }

  isCorrect({ _id }: ZibObject): boolean {
    return this.correctIds.has(_id);
  }

  /** The chosen options are the right ones. */
  get isAnsweredRight(): boolean {
    const selected = this.selectedMultiChoiceAnswers.get();
    // Same length and all contained means equal sets, as `choose` never adds an id twice. With a
    // and b right, selecting just a fails on the length, and a with c fails on c.
    const areAllRight = selected.length === this.correctIds.size && selected.every((id) => this.correctIds.has(id));
    return selected.length > 0 && areAllRight;
  }

  override get proposedGrade(): Grade {
    // The grade from before stands until the user makes a new choice; from then on the selection
    // decides.
    const earlier = this.hasChosenAnew ? undefined : this.earlierGrade;
    return earlier ?? (this.isAnsweredRight ? GOOD : AGAIN);
  }

  choose({ _id }: ZibObject): void {
    if (this.revealedAnswer) return;
    void recordUsage(Trackables.pressedMultipleChoiceOption);
    this.hasChosenAnew = true;
    this.isChoiceMissing.set(false);
    // Starting from an empty list makes a new choice replace the old one. With several right
    // options the click toggles: a selected option is removed, another is added.
    const selected = this.hasOneAnswer ? [] : this.selectedMultiChoiceAnswers.get();
    this.selectedMultiChoiceAnswers.set(
      selected.includes(_id) ? selected.filter((id) => id !== _id) : [...selected, _id],
    );
    // Must come after the selection is set, because the reveal checks that something is selected.
    if (this.hasOneAnswer) this.handleRevealAnswer();
  }

  /** Checks the choice. */
  override handleRevealAnswer(): void {
    // On the forgot-mode screen the answer may be revealed without a choice.
    const isMissing = this.selectedMultiChoiceAnswers.get().length === 0 && !this.inForgotModeScreen;
    this.isChoiceMissing.set(isMissing);
    if (!isMissing) super.handleRevealAnswer();
  }

  /**
   * Hiding the answer also clears the selection, so the question starts without a choice.
   */
  override unrevealAnswer(): void {
    super.unrevealAnswer();
    this.selectedMultiChoiceAnswers.set([]);
  }

  finalRepetitionData(score: Grade): CardAnswer {
    return { score, selectedMultiChoiceAnswers: [...this.selectedMultiChoiceAnswers.get()] };
  }

  protected readAnswers(): readonly string[] {
    // Answers are chosen, not typed, so there is no text to give.
    return [];
  }

  protected override lookbackModeInfoFor(): LookbackModeInfo {
    // The order as displayed, from which the constructor restores the places.
    const optionIds = this.options.map(({ _id }) => _id);
    return { optionIds, selectedMultiChoiceAnswers: this.selectedMultiChoiceAnswers.get() };
  }
}
