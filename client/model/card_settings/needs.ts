import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Brings the cards of a Zib in line with its text and settings. Where no flashcards are loaded there is nothing to do. */
// Filled in client/cards/provide_cards.ts
export const cardUpkeep = service<{ ensureCardsExistForZib(zib: ZibObject): Promise<void> }>("cardUpkeep", {
  async ensureCardsExistForZib() {},
});

/** Asks the user. Without a screen the answer is no. */
// Filled in client/window/documents/note_questions.ts
export const questions = service<{
  confirm(question: string, options?: { title?: string; acceptButtonLabel?: string }): Promise<boolean>;
}>("questions", { confirm: async () => false });
