import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Brings the cards of a Zib in line with its text and settings. Where no flashcards are loaded there is nothing to do. */
export const cardUpkeep = service<{ ensureCardsExistForZib(zib: ZibObject): Promise<void> }>("cardUpkeep", {
  async ensureCardsExistForZib() {},
});

/** Questions about switching cards on and off. Without a screen the answer is no. */
export const cardDialogs = service<{
  /** All cards of a Zib are off, and one of them is to be switched on. */
  confirmEnableEntireZib(cardCount: number): Promise<boolean>;
  /** Tells that a folder above has switched the cards off. */
  showCannotEnableCardsWithDisabledAncestor(): void;
  confirmDisableCards(title: string, text: string): Promise<boolean>;
}>("cardDialogs", {
  confirmEnableEntireZib: async () => false,
  showCannotEnableCardsWithDisabledAncestor() {},
  confirmDisableCards: async () => false,
});
