import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** How many siblings are looked at together. */
const WINDOW = 30;
const fields = { [ZibFieldKeys.PARENT]: 1, [ZibFieldKeys.APPLIED_POWERUPS]: 1 };

/**
 * What the user reads on below a daily document: the ones before it, at least `count` of them if there are as many, and
 * everything as far as the day with the id `reachingTo`. Reactive: the reader is woken when more of them have loaded.
 */
export function earlierDailyDocuments(
  document: ZibObject,
  count: number,
  reachingTo?: string,
): { documents: ZibObject[]; hasMore: boolean } {
  const parent = document.parentZibAsyncReactive();
  const siblings = parent?.getChildrenIdsAsyncReactive() ? parent.childrenZibNumberIds() : [];
  const position = siblings.indexOf(document[X_NUMBER_ID] ?? 0);
  if (!parent || position < 0) return { documents: [], hasMore: false };
  const collection = getZibCollection(document.owner);
  const isDailyDocument = (zib: ZibObject) =>
    zib.parent === parent._id && zib.hasPowerup(BuiltInPowerupCode.DailyDocument);
  const found: ZibObject[] = [];
  let end = position + 1;
  while (end < siblings.length && (found.length < count || !reaches(found, reachingTo))) {
    const window = siblings.slice(end, end + WINDOW);
    const loaded = collection.findManyFromNumberIdsAsyncReactive(window, { fields });
    found.push(...loaded.filter(isDailyDocument));
    end += window.length;
    if (loaded.length < window.length) break;
  }
  const target = found.findIndex(({ _id }) => _id === reachingTo);
  const documents = found.slice(0, Math.max(count, target + 1));
  return { documents, hasMore: documents.length < found.length || end < siblings.length };
}

const reaches = (found: readonly ZibObject[], id: string | undefined) => !id || found.some(({ _id }) => _id === id);
