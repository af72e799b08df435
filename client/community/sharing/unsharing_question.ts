import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { publishedVersions } from "./published_versions.ts";

/** As far as the account's devices have heard of it. */
async function publishedIn(knowledgeBaseId: string): Promise<ZibObject[]> {
  const versions = Tracker.nonreactive(() => publishedVersions.getNestedDict()) ?? {};
  const ids = Object.keys(versions).filter((id) => typeof versions[id]!.v === "number");
  // Each deletion asks, and hardly any concerns others.
  return ids.length > 0 ? getZibCollection(knowledgeBaseId).findManyAsync(ids) : [];
}

/**
 * What others read of these notes: themselves and what stands below. With `alsoAround`, what they stand in too.
 */
export async function findPublished(zibs: readonly ZibObject[], alsoAround = false): Promise<ZibObject[]> {
  const documents = zibs[0] ? await publishedIn(zibs[0].owner) : [];
  if (documents.length === 0) return [];
  const around = alsoAround ? (await Promise.all(zibs.map((zib) => zib.getAncestorsAsync()))).flat() : [];
  const paths = await Promise.all(documents.map((document) => document.getAncestorsAsync()));
  const given = new Set(zibs);
  return documents.filter((document, i) => around.includes(document) || paths[i]!.some((zib) => given.has(zib)));
}

/** Before all notes go at once. Answers whether they may. */
export async function settleSharingIn(knowledgeBaseId: string): Promise<boolean> {
  const documents = await publishedIn(knowledgeBaseId);
  return documents.length === 0 || (await import("./share_state.ts")).settleSharing(documents);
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
