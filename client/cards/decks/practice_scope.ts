import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { isUpcomingExamDeck } from "./exam_decks.ts";

/** The part of today's goal that an answer counts for: "active", "other" or the id of an exam deck. */
export function practiceScopeOf(zib: ZibObject | undefined, decks: readonly ZibObject[]): string {
  const exam = decks.find(isUpcomingExamDeck);
  if (exam) return exam._id;
  return zib?.getDeckActiveStatusRecursiveSlow() === DeckActiveStatus.InAnyActive ? "active" : "other";
}
