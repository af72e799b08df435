import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { isUpcomingExamDeck } from "./exam_decks.ts";

/** The part of today's goal that an answer counts for: "active", "other" or the id of an exam deck. */
export function practiceScopeOf(zib: ZibObject | undefined, decks: readonly ZibObject[]): string {
  const exam = decks.find(isUpcomingExamDeck);
  if (exam) return exam._id;
  return zib && deckActiveStatusOf(zib) === DeckActiveStatus.InAnyActive ? "active" : "other";
}

/** The status that the decks around a Zib give to its cards. */
export function deckActiveStatusOf(zib: ZibObject): DeckActiveStatus {
  const numberId = zib[X_NUMBER_ID];
  const statuses = numberId ? zib.getTinyGraph().getAllDeckStatuses() : undefined;
  return (statuses?.[numberId!] ?? DeckActiveStatus.NoPriority) as DeckActiveStatus;
}
