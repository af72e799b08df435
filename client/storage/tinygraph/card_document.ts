/*
 * Condenses a stored card document into the small numbers that a graph node holds: flags as bits,
 * the mastery level as an index, times in whole seconds or minutes.
 */
import { type StoredDocument, SyncFieldKeys } from "#client/records/document_fields.ts";
import type { CardNode } from "./core/card_table.ts";
import { CardFlag, masteryLevels } from "./graph_codes.ts";
import { type CardDescription, cardReader } from "./needs.ts";

const LARGEST_SECONDS = 2 ** 32 - 1;

/** A card document as the graph keeps it, with its Zib by string id. */
export function readCard(document: StoredDocument): { zibId: string | undefined; node: Omit<CardNode, "zib"> } {
  // A mastery level missing from `masteryLevels` gives -1 there, which is raised to 0, so it
  // counts as the first one.
  const card = cardReader().describeCard(document);
  return {
    zibId: card.zibId,
    node: {
      flags: cardFlags(card),
      mastery: Math.max(0, masteryLevels.indexOf(card.masteryLevel)),
      nextTime: toSeconds(card.nextTime),
      staleTime: toSeconds(card.staleTime),
      lastRepetitionTime: toSeconds(card.lastRepetitionTime),
      createdMinutes: Math.floor((document[SyncFieldKeys.M_CREATION_OR_LAST_UNDELETE_TIME] ?? 0) / 60_000),
    },
  };
}

function cardFlags(card: CardDescription): number {
  return (
    (card.isActive ? CardFlag.ACTIVE : 0) |
    (card.isNew ? CardFlag.NEW : 0) |
    (card.worksOffline ? CardFlag.WORKS_OFFLINE : 0) |
    (card.isNotYetLearned ? CardFlag.NOT_YET_LEARNED : 0) |
    (card.isWanted ? CardFlag.WANTED : 0)
  );
}

/**
 * No time and 0 both give 0; 1,999 ms gives 1, and later times stop at the largest unsigned 32-bit
 * number.
 */
function toSeconds(milliseconds: number | undefined): number {
  return milliseconds ? Math.min(LARGEST_SECONDS, Math.floor(milliseconds / 1000)) : 0;
}
