import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { publishedVersions } from "./published_versions.ts";

/**
 * What others read of these notes, as far as the account's devices have heard of it: themselves and what stands below. With
 * `alsoAround`, what they stand in too.
 */
export async function findPublished(zibs: readonly ZibObject[], alsoAround = false): Promise<ZibObject[]> {
  const versions = Tracker.nonreactive(() => publishedVersions.getNestedDict()) ?? {};
  const ids = Object.keys(versions).filter((id) => typeof versions[id]!.v === "number");
  // Each deletion asks, and hardly any concerns others.
  if (ids.length === 0 || !zibs[0]) return [];
  const documents = await getZibCollection(zibs[0].owner).findManyAsync(ids);
  const around = alsoAround ? (await Promise.all(zibs.map((zib) => zib.getAncestorsAsync()))).flat() : [];
  const paths = await Promise.all(documents.map((document) => document.getAncestorsAsync()));
  const given = new Set(zibs);
  return documents.filter((document, i) => around.includes(document) || paths[i]!.some((zib) => given.has(zib)));
}

/** Nothing where nobody else reads them. */
export async function unsharingQuestion(
  zibs: readonly ZibObject[],
  alsoAround?: boolean,
): Promise<(() => Promise<boolean>) | undefined> {
  const documents = await findPublished(zibs, alsoAround);
  if (documents.length === 0) return undefined;
  return async () => (await import("./share_state.ts")).settleSharing(documents);
}
