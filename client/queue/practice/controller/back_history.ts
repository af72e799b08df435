import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type BackData, type CardItem, isSameItem } from "../../queue_items.ts";

/** A card has left the screen with an answer, or because the user took it out of practice. */
export type PreviousCard = { item: CardItem } & (
  | { extraBackData: BackData }
  /** Other cards went with it. */
  | { undoDisable(): Promise<unknown>; others: readonly CardItem[] }
);

/** The way back through a run of practice. */
export class BackHistory {
  /** The oldest first. */
  readonly previousCards = new ReactiveVar<readonly PreviousCard[]>([], Object.is, "previousCards");

  constructor(private readonly showAgain: (previous: PreviousCard) => void) {}

  /** Reactive. */
  get canGoBack(): boolean {
    return this.previousCards.get().length > 0;
  }

  add(previous: PreviousCard): void {
    this.previousCards.set([...this.previousCards.getNonReactive(), previous]);
  }

  /** To the card before this one, or to the given one if the way still leads there. */
  back(to = this.previousCards.getNonReactive().at(-1)): boolean {
    const all = this.previousCards.getNonReactive();
    if (!to || !all.includes(to)) return false;
    this.previousCards.set(all.filter((previous) => previous !== to));
    this.showAgain(to);
    return true;
  }

  /** The way no longer leads to the answers that the card was given. */
  forgetAnswersTo(item: CardItem): void {
    const isKept = (previous: PreviousCard) => "undoDisable" in previous || !isSameItem(previous.item, item);
    this.previousCards.set(this.previousCards.getNonReactive().filter(isKept));
  }
}
