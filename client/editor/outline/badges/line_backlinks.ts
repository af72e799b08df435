import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { LazyCacheFields } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { BacklinkCounts } from "../notes/notes_port.ts";

/** Where a note is met besides its own place. */
interface Backlinks {
  /** They name it or are tagged with it. */
  lines: ZibObject[];
  /** Documents elsewhere that show it in a portal. */
  documents: { zib: ZibObject; portal: ZibObject }[];
}

/** One of them changes when the backlinks of a note do. */
export const BACKLINK_FIELDS = {
  [LazyCacheFields.KEY_REFERENCES_LAZY_CACHE]: 1,
  [LazyCacheFields.VALUE_REFERENCES_LAZY_CACHE]: 1,
  [LazyCacheFields.TYPE_CHILDREN_LAZY_CACHE]: 1,
  [LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE]: 1,
};

/** Leaves out the document from which somebody asks. */
export async function findBacklinks(zib: ZibObject, documentId: string): Promise<Backlinks> {
  const [lineIds, documents] = await Promise.all([lineIdsOf(zib), documentsShowing(zib, documentId)]);
  return { lines: await getZibCollection(zib.owner).findManyAsync(lineIds), documents };
}

export async function countBacklinks(zib: ZibObject | undefined, documentId: string): Promise<BacklinkCounts> {
  if (!zib) return { references: 0, tagged: 0, documents: 0 };
  const [lineIds, referenceIds, documents] = await Promise.all([
    lineIdsOf(zib),
    zib.referencedZibIdsAsync(),
    documentsShowing(zib, documentId),
  ]);
  // A line that does both is listed once.
  const references = new Set(referenceIds).size;
  return { references, tagged: lineIds.length - references, documents: documents.length };
}

async function lineIdsOf(zib: ZibObject): Promise<string[]> {
  return [...new Set([...(await zib.referencedZibIdsAsync()), ...(await zib.typeChildrenZibIdsAsync())])];
}

async function documentsShowing(zib: ZibObject, documentId: string): Promise<Backlinks["documents"]> {
  const portals = await zib.directlyIncludedPortalsInAsync();
  if (portals.length === 0) return [];
  await Promise.all([zib, ...portals].map((each) => each.getAncestorsAsync()));
  const documents = Tracker.nonreactive(() => zib.documentsInBacklinkIndicatorAsyncReactive());
  return documents.filter((document) => document.zib._id !== documentId);
}
