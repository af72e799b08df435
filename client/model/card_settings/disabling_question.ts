/*
 * Asks the user before cards are disabled, naming how many are active in the given Zibs and in
 * everything below them.
 */
import { translate } from "#client/runtime/translate.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { questions } from "./needs.ts";

/** Asks once for all of them. */
export async function mayDisableCardsBelow(zibs: readonly ZibObject[]): Promise<boolean> {
  const below = await Promise.all(zibs.map((zib) => zib.allDescendantsAsync()));
  // The Set keeps a Zib from counting twice when one of its ancestors is given too.
  const cards = [...new Set([...zibs, ...below.flat()])].flatMap((zib) => zib.cardTypesInZibForActiveNextTime()).length;
  const text =
    "Are you sure you want to disable {{cards}} cards in this folder? These cards will no longer appear in any flashcard queue.";
  const title = translate("Disable {{cards}} cards?", { cards });
  // Without cards the answer is yes, and nobody is asked.
  return cards === 0 || questions().confirm(translate(text, { cards }), { title });
}
