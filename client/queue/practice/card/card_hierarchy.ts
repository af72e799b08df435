import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import type { CardItem } from "../../queue_items.ts";

/** Where a card's note stands. All of it is reactive. */

type CardOfNote = Pick<CardItem, "cardType" | "q">;

export interface CardHierarchy {
  /** Folders, the document and its headings: only named. */
  places: ZibObject[];
  /** From there down to the note, without it. The question often makes sense only below them. */
  lines: ZibObject[];
}

/** From the top down to the line above the note. */
export function ancestorsOf(zib: ZibObject): ZibObject[] {
  return zib
    .getAncestorsAsyncReactive()
    .slice(0, -1)
    .filter((ancestor) => !ancestor.isPowerup());
}

/** Above another line than that of the card, when more than this one line is shown. */
export function partitionQueueHierarchyTreeStack(card: CardOfNote, shownFrom = card.q): CardHierarchy {
  const ancestors = ancestorsOf(shownFrom);
  const hidden = hiddenAncestorOf(card);
  // What stands at the top is looked at as a document, whether or not it was made one.
  let numPlaces = Math.max(
    ancestors.findLastIndex((zib) => zib.isTaggedAsDocument()) + 1,
    Number(!ancestors[0]?.value),
  );
  while (ancestors[numPlaces]?.getFontSize() && !ancestors[numPlaces]!.value) numPlaces++;
  if (hidden && ancestors.includes(hidden)) numPlaces = Math.min(numPlaces, ancestors.indexOf(hidden));
  return {
    // A table stands in others that have no names.
    places: ancestors.slice(0, numPlaces).filter((zib, i) => i === 0 || !zib.isTextEmpty()),
    lines: ancestors.slice(numPlaces).filter((zib) => !shouldSkipRenderingQueueHierarchyZib(zib)),
  };
}

/** Backwards, a descriptor asks what it describes: "symbol → Fe" asks for "Iron", the line above it, if that has a name. */
export function hiddenAncestorOf({ cardType, q }: CardOfNote): ZibObject | undefined {
  return cardType === BACKWARD_CARD_TYPE ? describedBy(q) : undefined;
}

/** What a note tells something of, in words: the line above a descriptor, or the row of a cell. A row without a name goes by its first cell. */
export function subjectOf(q: ZibObject): RichText | undefined {
  const row = q.getSlotThisRepresentsId() ? q.parentZib() : undefined;
  if (!row?.isTextEmpty()) return (row ?? describedBy(q))?.key ?? undefined;
  const first = row.childrenZibAsyncReactive().find((cell) => cell.getSlotThisRepresentsId());
  return first?._id === q._id ? undefined : (first?.value ?? undefined);
}

function describedBy(q: ZibObject): ZibObject | undefined {
  if (!isDescriptor(q)) return undefined;
  const described = ancestorsOf(q).findLast((zib) => !isDescriptor(zib) && !shouldSkipRenderingQueueHierarchyZib(zib));
  return described?.isTextEmpty() ? undefined : described;
}

/** Also a property, and so a cell of a table. */
export const isDescriptor = (zib: ZibObject): boolean =>
  zib.getType() === ZibType.DESCRIPTOR || !!zib.getSlotThisRepresentsId();

function shouldSkipRenderingQueueHierarchyZib(zib: ZibObject): boolean {
  return zib.isEmpty() || zib.getIsSlot() || zib.isPortal();
}
