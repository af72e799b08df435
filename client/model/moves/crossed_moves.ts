import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import {
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  type StoredDocument,
  X_NUMBER_ID,
} from "#client/records/document_fields.ts";
import { type ZibAlias, ZibFieldKeys, type ZibFields } from "#client/records/zib_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { type ChangeSet, nothingTaken, type TakenChanges } from "#client/storage/documents/made_changes.ts";
import { compareOrderKeys } from "#client/storage/tinygraph/core/forest.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getZibOutgoingLinkedIds } from "#client/storage/tinygraph/zib_document.ts";
import { findSurvivor, settleCrossedMerges } from "../merging/crossed_merges.ts";
import { mergedIdsIn } from "../merging/merge_history.ts";
import { FIRST_ORDER_KEY, keysAfter, keysBetween } from "../order_keys.ts";
import { namedByKey } from "../properties/property_reading.ts";
import { isLineOfItsOwn } from "../removal/abandoned_zibs.ts";
import { getZibAndAliasIdsFromRichText } from "../rich_text/zib_references.ts";
import { fieldPath } from "../zib/field_path.ts";
import { oldestFirst } from "../zib/oldest_first.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { settleCrossedTexts } from "./crossed_texts.ts";

const {
  ALIASES,
  APPLIED_POWERUPS,
  PARENT,
  PARENT_FRACTIONAL_INDEX,
  TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: TRANSIENT,
  TYPE_PARENT_DICT,
} = ZibFieldKeys;
const { DailyDocument, DrawingItems, SuperPrivate } = BuiltInPowerupCode;

type ZibStore = ClientCollection<ZibObject>;

interface Edit {
  _id: string;
  set: ChangeSet;
}

/**
 * Where the edits of all windows meet. Each window sees to it that its own make sense. Two that cross may still leave lines
 * below a removed one, or lines that stand below each other, and no outline would show them. What has come below a removed Zib
 * takes its place, or follows the others that stood there into the one that it was merged into; of two moves that do not go together the later one does not count. A line that was joined with a removed
 * one comes back.
 */
export async function settleCrossedEdits(collection: ZibStore, taken: TakenChanges): Promise<Edit[]> {
  notePlaces(taken);
  keepUnheardTexts(collection, taken);
  const texts = settleCrossedTexts(taken);
  return texts.length > 0 ? texts : settleCrossedMoves(collection, taken);
}

/**
 * The same for edits of other devices, which may have written below what was removed here long ago. Of what stands below a line
 * that they have removed, only what they had not heard of stays: the rest is removed too, and that may come with the next exchange.
 */
export async function settleReceivedEdits(collection: ZibStore, taken: TakenChanges, since: number): Promise<Edit[]> {
  notePlaces(taken);
  keepUnheardTexts(collection, taken);
  const names = await keepNamesInUse(collection, taken);
  if (names.length > 0) return names;
  keepStrokes(collection, taken);
  const received = [...taken.changed, ...taken.whole].map(({ _id }) => _id);
  const documents = await Promise.all(received.map((id) => collection.findOneRawAsync(id)));
  const named = documents.flatMap((document) => (document ? getZibOutgoingLinkedIds(document) : []));
  const met = new Set<string>();
  const parents = [...documents, ...taken.removed].flatMap((document) => document?.[PARENT] ?? []);
  for (let ids = [...parents, ...named]; ids.length > 0; ) {
    for (const id of ids) met.add(id);
    const removed = await collection.recallRemovals(ids);
    ids = removed.flatMap((document) => document[PARENT] ?? []).filter((id) => !met.has(id));
  }
  const isUnheard = async (id: string) =>
    ((await collection.findOneRawAsync(id))?.[P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER] ?? 0) > since;
  const edits = await settleCrossedMoves(collection, taken, isUnheard);
  return edits.length > 0 ? edits : placeApart(collection, taken);
}

function keepUnheardTexts(collection: ZibStore, taken: TakenChanges): void {
  const texts = taken.unheardTexts?.splice(0) ?? [];
  // Now all other writes are held up, and it takes one to insert something.
  if (texts.length > 0) void import("./unheard_texts.ts").then(({ keepInTrash }) => keepInTrash(collection, texts));
}

/**
 * Two devices have given a note another name each, and the later list of names has taken the place of the other one. Sentences would
 * show the note's own name in place of their words. Who deletes a name rewrites all that show it.
 */
async function keepNamesInUse(collection: ZibStore, { changed, before }: TakenChanges): Promise<Edit[]> {
  const edits: Edit[] = [];
  for (const { _id, set } of changed) {
    const had = ALIASES in set ? (before.get(_id)?.[ALIASES] as ZibAlias[] | undefined) : undefined;
    const zib = had?.length ? await collection.findOneAsync(_id) : undefined;
    if (!zib) continue;
    const names = zib[ALIASES] ?? [];
    const lost = had!.filter(({ aliasId }) => !names.some((name) => name.aliasId === aliasId));
    if (lost.length === 0) continue;
    const texts = (await zib.referenceZibsAsync()).map(({ key, value }) => [...(key ?? []), ...(value ?? [])]);
    const shown = new Set(texts.flatMap(getZibAndAliasIdsFromRichText).map(({ aliasId }) => aliasId));
    const kept = lost.filter(({ aliasId }) => shown.has(aliasId));
    if (kept.length > 0) edits.push({ _id, set: { [ALIASES]: [...names, ...kept] } });
  }
  return edits;
}

/**
 * Another device has removed a drawing, or a line with a picture, and it stays because somebody has changed it meanwhile. Its strokes lie
 * on notes below it, which nobody removes alone.
 */
function keepStrokes(collection: ZibStore, { removed, before }: TakenChanges): void {
  for (const { _id } of removed) {
    const { [APPLIED_POWERUPS]: powerups, [PARENT]: parentId } = (before.get(_id) ?? {}) as Place;
    if (!powerups?.[DrawingItems]?.v || !parentId) continue;
    void import("./undone_joins.ts").then(async ({ bringBack }) => {
      const holder = (await collection.findOneAsync(parentId)) && (await findRemoved(collection, _id));
      if (holder) await bringBack(collection, holder);
    });
  }
}

/**
 * Two devices have written lines at the same place, and those of one have the keys of those of the other. One device comes
 * behind the other: the later one, or the one that goes on with further lines. Both devices find the same.
 */
async function placeApart(collection: ZibStore, { whole, changed }: TakenChanges): Promise<Edit[]> {
  const placed = [...whole, ...changed.filter(({ set }) => PARENT_FRACTIONAL_INDEX in set)];
  const received = new Set(placed.map(({ _id }) => _id));
  const parentIds = new Set(placed.flatMap(({ _id }) => collection.findOneRaw(_id)?.[PARENT] ?? []));
  const edits: Edit[] = [];
  for (const parent of await collection.findManyAsync([...parentIds])) {
    const lines = await parent.getChildrenWithFractionalIndicesAsync();
    const keyAt = (i: number) => lines[i]?.f;
    const isShared = (i: number) => i < lines.length && (keyAt(i) === keyAt(i - 1) || keyAt(i) === keyAt(i + 1));
    for (let start = 0, end = 0; start < lines.length; start = end + 1) {
      for (end = start; isShared(end); ) end++;
      const ids = lines.slice(start, end).map(({ i }) => i);
      const sides = [ids.filter((id) => received.has(id)), ids.filter((id) => !received.has(id))];
      if (sides.some((side) => side.length === 0)) continue;
      const heads = oldestFirst(await collection.findManyAsync(sides.map(([id]) => id!)));
      const next = await collection.findOneAsync(lines[end]?.i);
      const isFollowedBy = (head = 0) => (next?.createdAt ?? 0) > (heads[head]?.createdAt ?? 0);
      const first = heads[isFollowedBy(0) && !isFollowedBy(1) ? 1 : 0]!._id;
      const moved = sides.find((side) => side[0] === first)!;
      const keys = keysBetween(keyAt(start - 1), keyAt(start), moved.length);
      edits.push(...moved.map((_id, i) => ({ _id, set: { [PARENT_FRACTIONAL_INDEX]: keys[i] } })));
    }
  }
  return edits;
}

async function settleCrossedMoves(
  collection: ZibStore,
  taken: TakenChanges,
  staysWithoutParent = async (_id: string) => true,
): Promise<Edit[]> {
  const { whole, changed, removed, before } = taken;
  const moved = changed.flatMap(({ _id, set }) => (PARENT in set && collection.findOneRaw(_id) ? _id : []));
  if (changed.length + whole.length + removed.length === 0) return [];
  const graph = (await collection.getTinyGraphLinker())!.tinyGraph;
  const placed = [...moved, ...whole.map(({ _id }) => _id)];
  const back = await backOutOfRings(collection, graph, placed, before);
  if (back.length > 0) return back;

  const idsByLostParent = new Map<string, Set<string>>();
  const note = (parentId: string, id: string) => {
    if (!collection.isStagedForDeletion(parentId)) return;
    const ids = idsByLostParent.get(parentId);
    if (ids) ids.add(id);
    else idsByLostParent.set(parentId, new Set([id]));
  };
  for (const { _id } of removed) {
    const number = graph.zibIdToNumberIdMapper.getNumberIdFromCache(_id);
    if (!number) continue;
    // After a restart their ids have to be read first.
    await graph.getUnsortedChildrenAsync(number);
    for (const child of graph.orderedChildren(number)) if (await staysWithoutParent(child)) note(_id, child);
  }
  for (const id of placed) {
    const parentId = collection.findOneRaw(id)?.[PARENT];
    if (parentId) note(parentId, id);
  }
  const edits: Edit[] = [];
  const joins = joinsWithRemoved(collection, taken);
  for (const [lostId, ids] of idsByLostParent) {
    const lines = (await collection.findManyAsync([...ids])).filter((zib) => isLineOfItsOwn(zib) && !zib[TRANSIENT]);
    const returning = await returningWith(collection, graph, lines, lostId);
    if (returning.length > 0) joins.push(...returning.map((id) => ({ zibId: id, intoId: id, childIds: [] })));
    else if (lines.length > 0) edits.push(...(await inPlaceOf(collection, graph, lostId, lines, edits)));
    for (const join of joins) if (join.intoId === lostId) join.childIds = lines.map(({ _id }) => _id);
  }
  const lost = await Promise.all(joins.map(({ zibId }) => findRemoved(collection, zibId)));
  const undoJoins = async () => {
    const { undoJoin } = await import("./undone_joins.ts");
    const settle = (line: ZibObject) => settleReturning(collection, line);
    // One after the other: what comes first holds the next one.
    for (const [i, { childIds }] of joins.entries()) if (lost[i]) await undoJoin(collection, lost[i], childIds, settle);
  };
  // Now all other writes are held up, and it takes one to insert something.
  if (joins.length > 0) void undoJoins();
  return edits.length > 0 ? edits : settleCrossedMerges(collection, graph, taken);
}

/**
 * What comes back with the lines, from the top, as they would be out of sight without it: no table shows the value of a property
 * elsewhere, or a line among its rows, and nobody looks for lines among the days.
 */
async function returningWith(
  collection: ZibStore,
  graph: TinyGraph,
  lines: readonly ZibObject[],
  lostId: string,
): Promise<string[]> {
  const slots = await Promise.all(lines.map((line) => line.getSlotThisRepresentsAsync()));
  const written = lines.filter((line, i) => (slots[i] ? line.value?.length || line.hasChildren() : !line.isEmpty()));
  let holdsValue = written.some((line) => slots[lines.indexOf(line)]);
  const above: string[] = [];
  let returning: string[] = [];
  let id = written.length > 0 ? lostId : undefined;
  while (id && collection.isStagedForDeletion(id) && !above.includes(id)) {
    const lost: Partial<ZibFields> | undefined = await findRemoved(collection, id);
    // It was so large that the trash has let go of it, or another one has taken it in.
    if (!lost || (await findSurvivor(collection, graph, id))) break;
    above.unshift(id);
    const isRow = lost[TYPE_PARENT_DICT]?.[lost[PARENT] ?? ""]?.t;
    if (holdsValue || isRow || lost[APPLIED_POWERUPS]?.[DailyDocument]?.v) returning = [...above];
    holdsValue = !!(await collection.findOneAsync(namedByKey(lost)))?.getIsSlot();
    id = lost[PARENT] ?? undefined;
  }
  return returning;
}

interface LostJoin {
  zibId: string;
  intoId: string;
  /** What stood below the joined line, and has lost its place with the other one. */
  childIds: string[];
}

/** Nobody has seen what another window has done so shortly before. */
const UNSEEN_MS = 500;
/** The windows that have just joined these lines with others. */
const freshJoins = new Map<string, string>();

/** One window joins a line with another one, which a second window removes without having seen the joined text. */
function joinsWithRemoved(collection: ZibStore, { clientId, changed, removed, before }: TakenChanges): LostJoin[] {
  const joins: LostJoin[] = [];
  const removedIds = new Set(removed.map(({ _id }) => _id));
  for (const { _id: intoId, set } of changed) {
    const isLost = !collection.findOneRaw(intoId);
    for (const zibId of mergedIdsIn(set)) {
      if (!removedIds.has(zibId) || !before.has(zibId)) continue;
      if (isLost) joins.push({ zibId, intoId, childIds: [] });
      freshJoins.set(zibId, clientId);
      setTimeout(() => freshJoins.delete(zibId), UNSEEN_MS);
    }
  }
  for (const asRemoved of removed) {
    const known = new Set(mergedIdsIn(asRemoved));
    for (const zibId of mergedIdsIn(before.get(asRemoved._id) ?? {})) {
      const isSeen = known.has(zibId) && (freshJoins.get(zibId) ?? clientId) === clientId;
      if (!isSeen && !removedIds.has(zibId)) joins.push({ zibId, intoId: asRemoved._id, childIds: [] });
    }
  }
  return joins;
}

/**
 * What would stand below itself goes back to where it stood. Also by way of what was removed meanwhile: that comes back, or leaves its
 * place to what stands in it.
 */
async function backOutOfRings(
  collection: ZibStore,
  graph: TinyGraph,
  placed: readonly string[],
  before: TakenChanges["before"],
): Promise<Edit[]> {
  const { forest, zibs } = graph.graph;
  // Thousands of lines may have come below a removed one.
  const numbersAbove = new Map<number, number | undefined>();
  const isBelowItself = async (id: string) => {
    const number = graph.zibIdToNumberIdMapper.getNumberIdFromCache(id);
    if (!number) return false;
    const [top = number, below] = forest.path(number);
    if (forest.parent[top] === number) return true;
    if (!below || zibs.isPresent(top)) return false;
    if (!numbersAbove.has(top)) numbersAbove.set(top, await findAboveRemoved(collection, graph, below));
    return forest.path(numbersAbove.get(top) ?? 0).includes(number);
  };
  const edits: Edit[] = [];
  for (const _id of placed) {
    if (!(await isBelowItself(_id))) continue;
    const place = Object.entries({ ...(await placeOfRemoved(collection, _id)), ...before.get(_id) });
    const set = Object.fromEntries(place.filter(([path]) => path === PARENT || path === PARENT_FRACTIONAL_INDEX));
    if (PARENT in set && set[PARENT] !== collection.findOneRaw(_id)?.[PARENT]) edits.push({ _id, set });
  }
  return edits;
}

/** What the removed Zib stood in that has this one below it, or what that stood in if it is gone too. */
async function findAboveRemoved(collection: ZibStore, graph: TinyGraph, below: number): Promise<number | undefined> {
  const { zibIdToNumberIdMapper } = graph;
  const belowId = await zibIdToNumberIdMapper.getPresentStringIdAsync(below, "findAboveRemoved");
  let aboveId = belowId && (await collection.findOneRawAsync(belowId))?.[PARENT];
  const met = new Set<string>();
  while (aboveId && collection.isStagedForDeletion(aboveId) && !met.has(aboveId)) {
    met.add(aboveId);
    aboveId = (await placeOfRemoved(collection, aboveId))?.[PARENT];
  }
  return aboveId ? zibIdToNumberIdMapper.getPresentNumberIdAsync(aboveId) : undefined;
}

/**
 * What a removed line needs that comes back. It stands in its own place, or in that of what it stood in. What it names may have
 * been merged meanwhile.
 */
async function settleReturning(collection: ZibStore, zib: ZibObject): Promise<ChangeSet> {
  const graph = (await collection.getTinyGraphLinker())!.tinyGraph;
  const [names] = await settleCrossedMerges(collection, graph, { ...nothingTaken(), whole: [zib] });
  const parentId = zib[PARENT];
  const isLost = parentId && collection.isStagedForDeletion(parentId);
  const [place] = isLost ? await inPlaceOf(collection, graph, parentId, [zib], [], zib._id) : [];
  return { ...names?.set, ...place?.set };
}

interface Place extends Pick<ZibFields, typeof APPLIED_POWERUPS> {
  [PARENT]?: string;
  [PARENT_FRACTIONAL_INDEX]?: string;
}

const MOST_PLACES = 10_000;
/**
 * Where those stood that were removed last. Their own documents say where the window that has removed them took them to be. Of
 * two windows these may stand in each other.
 */
const lastPlaces = new Map<string, Place>();

function notePlaces({ removed, before }: TakenChanges): void {
  for (const { _id } of removed) {
    const place = before.get(_id);
    if (!place) continue;
    const { [APPLIED_POWERUPS]: powerups, [PARENT]: parentId, [PARENT_FRACTIONAL_INDEX]: key } = place as Place;
    lastPlaces.set(_id, { [APPLIED_POWERUPS]: powerups, [PARENT]: parentId, [PARENT_FRACTIONAL_INDEX]: key });
  }
  for (const id of lastPlaces.keys()) {
    if (lastPlaces.size <= MOST_PLACES) break;
    lastPlaces.delete(id);
  }
}

/**
 * At the end of what has taken in the removed Zib. Else where that stood, or what it stood in if that is gone too. Behind the
 * lines that `others` bring there at the same time: lines with one key stand in another order on each device. What stood in
 * something private stays so. `returningId`: of a line that comes back. It may stand in the lost one, and that in it, as two windows saw it.
 */
async function inPlaceOf(
  collection: ZibStore,
  graph: TinyGraph,
  lostId: string,
  lines: readonly ZibObject[],
  others: readonly Edit[] = [],
  returningId?: string,
): Promise<Edit[]> {
  const { forest } = graph.graph;
  const keysBelow = (parent: number) =>
    forest.orderedChildren(parent).map((child) => forest.orderKeyOf(child) ?? FIRST_ORDER_KEY);
  const lastKeyOf = (parentId: string, key: string | undefined, next?: string) =>
    others
      .flatMap(({ set }) => (set[PARENT] === parentId ? (set as Place)[PARENT_FRACTIONAL_INDEX]! : []))
      .filter((other) => next === undefined || other < next)
      .reduce((last, other) => (last === undefined || other > last ? other : last), key);
  const inOrder = lines.toSorted((a, b) =>
    compareOrderKeys(a.getDirectFractionalIndex(), b.getDirectFractionalIndex()),
  );
  const placed = (parentId: string, keys: readonly string[]): Edit[] =>
    inOrder.map(({ _id }, i) => ({ _id, set: { [PARENT]: parentId, [PARENT_FRACTIONAL_INDEX]: keys[i] } }));

  const survivorId = await findSurvivor(collection, graph, lostId);
  const survivor =
    survivorId && !collection.isStagedForDeletion(survivorId)
      ? await graph.zibIdToNumberIdMapper.getPresentNumberIdAsync(survivorId)
      : undefined;
  const above = survivor ? forest.path(survivor) : [];
  if (survivor && !lines.some((line) => above.includes(line[X_NUMBER_ID] ?? 0)))
    return placed(survivorId!, keysAfter(lastKeyOf(survivorId!, keysBelow(survivor).at(-1)), lines.length));

  let lost = await placeOfRemoved(collection, lostId);
  let wasPrivate = isPrivate(lost);
  const met = new Set([lostId]);
  const isNoPlace = (id: string) => collection.isStagedForDeletion(id) || id === returningId;
  while (lost?.[PARENT] && isNoPlace(lost[PARENT]) && !met.has(lost[PARENT])) {
    met.add(lost[PARENT]);
    lost = await placeOfRemoved(collection, lost[PARENT]);
    wasPrivate ||= isPrivate(lost);
  }
  const parentId = lost?.[PARENT];
  const parent =
    parentId && !isNoPlace(parentId) && (await graph.zibIdToNumberIdMapper.getPresentNumberIdAsync(parentId));
  if (!parent) {
    // A whole document has gone: they are kept where lost lines are looked for.
    void import("../repairs/orphans.ts").then(({ checkOrphansInBackground }) =>
      checkOrphansInBackground(collection.owner),
    );
    return [];
  }
  const lostKey = lost![PARENT_FRACTIONAL_INDEX] ?? FIRST_ORDER_KEY;
  const next = keysBelow(parent).find((key) => key > lostKey);
  const edits = placed(parentId, keysBetween(lastKeyOf(parentId, lostKey, next), next, lines.length));
  if (wasPrivate) for (const { set } of edits) set[fieldPath(APPLIED_POWERUPS, SuperPrivate, "v")] = true;
  return edits;
}

const isPrivate = (place: Place | undefined): boolean => !!place?.[APPLIED_POWERUPS]?.[SuperPrivate]?.v;

async function placeOfRemoved(collection: ZibStore, id: string): Promise<Place | undefined> {
  return lastPlaces.get(id) ?? ((await readRemoved(collection, id)) as Place | undefined);
}

/** As it was, and where it stood last. */
async function findRemoved(collection: ZibStore, id: string): Promise<StoredDocument | undefined> {
  const removed = await readRemoved(collection, id);
  const place = lastPlaces.get(id);
  if (!removed || !place) return removed;
  return { ...removed, [PARENT]: place[PARENT], [PARENT_FRACTIONAL_INDEX]: place[PARENT_FRACTIONAL_INDEX] };
}

async function readRemoved(collection: ZibStore, id: string): Promise<StoredDocument | undefined> {
  for (const { removed } of collection.flush.unstoredChanges()) if (removed.has(id)) return removed.get(id);
  return (await collection.DatabaseDeletedStore?.bulkGet([id]))?.[0];
}
