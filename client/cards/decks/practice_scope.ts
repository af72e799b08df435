import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { CardContext } from "../card/card_status.ts";
import type { PracticeScopeKey } from "../goals/daily_goal_record.ts";
import { byExamDate, isUpcomingExamDeck } from "./exam_decks.ts";

/** As others are told of it. */
export type PracticeScope = "active" | "other" | { type: "zib"; zibId: string };

export function practiceScopeOf(key: PracticeScopeKey): PracticeScope {
  return key === "active" || key === "other" ? key : { type: "zib", zibId: key };
}

/** The part of today's goal that an answer to the card counts for. */
export function getPracticeScopeKeyForCard({ decks, zib }: CardContext): PracticeScopeKey {
  // A card in two of them is practised for the earlier one.
  const [exam] = byExamDate(decks.filter(isUpcomingExamDeck));
  if (exam) return exam._id;
  // An exam that is over, or was never planned, must not hide the deck around it.
  const isStudied = (deck: ZibObject) => deck.getDeckStatus() === DeckStatus.Active;
  const isActive = zib?.getDeckActiveStatusRecursiveSlow() === DeckActiveStatus.InAnyActive;
  return isActive || (zib && [zib, ...decks].some(isStudied)) ? "active" : "other";
}

/** Every exam that the card belongs to, upcoming or not. */
export function getExamPracticeScopeKeysForCard({ decks }: CardContext): PracticeScopeKey[] {
  return decks.filter((deck) => deck.getExamDate()).map((deck) => deck._id);
}
