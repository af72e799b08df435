import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Where no flashcards are loaded there is nothing to do. */
// Filled in client/cards/provide_cards.ts
export const cardUpkeep = service<{
  /** Brings the cards of a Zib in line with its text and settings. */
  ensureCardsExistForZib(zib: ZibObject): Promise<void>;
  /**
   * Words have gone from one Zib to another. What was learnt of their clozes goes with them, and `withBack` that of the front and
   * back. `clozeIds` names those that have come, where others stand beside them. To be called in the same write, when both have
   * their texts. `from`: the id of one that is gone.
   */
  moveCards(from: ZibObject | string, to: ZibObject, withBack?: boolean, clozeIds?: readonly string[]): Promise<void>;
  /** Some clozes have other ids from now on. In the same write. */
  renameClozes(zib: ZibObject, newIds: ReadonlyMap<string, string>): Promise<void>;
}>("cardUpkeep", {
  async ensureCardsExistForZib() {},
  async moveCards() {},
  async renameClozes() {},
});

/** Asks the user. Without a screen the answer is no. */
// Filled in client/window/documents/note_questions.ts
export const questions = service<{
  confirm(question: string, options?: { title?: string; acceptButtonLabel?: string }): Promise<boolean>;
}>("questions", { confirm: async () => false });
