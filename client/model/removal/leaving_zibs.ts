import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { type KindTest, ZibMark } from "#client/storage/tinygraph/core/zib_kinds.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { hasMark, isDeck, isPowerup, isSlot } from "#client/storage/tinygraph/queries/kind_tests.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { isSettledByWorker } from "../zib/new_zib.ts";
import { askGraph, getTinyGraphAsync, getZibCollection, type ZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Something that is about to be removed. */
export interface LeavingZib {
  _id: string;
  numberId: number;
  /** Nothing for a plain line that nobody has read: of thousands, most are. */
  zib?: ZibObject;
}

const READ_AT_ONCE = 500;
/** So many are read in a moment, and an undo then needs nothing from the trash. */
const FEW = 500;

interface LeavingOptions {
  allowRemovePowerup?: boolean;
  updateReferences?: boolean;
}

/**
 * Each before what is below it. What has to stay goes to the top level with all that it holds: powerups, unless `allowRemovePowerup`,
 * and pages of days that others name.
 */
export async function zibsToRemove(
  tops: ReadonlySet<ZibObject>,
  { allowRemovePowerup = false, updateReferences = true }: LeavingOptions = {},
): Promise<LeavingZib[]> {
  const leaving: LeavingZib[] = [];
  const met = new Set<string>();
  const rest = [...tops].reverse().map(asLeaving);
  const { owner } = rest[0]!.zib;
  const collection = getZibCollection(owner);
  const graph = await getTinyGraphAsync(owner);
  const numberIds = numbersInSubtrees(
    graph,
    rest.map(({ numberId }) => numberId),
  );
  const unread = isSettledByWorker(owner) ? await findUnread(collection, graph, numberIds) : new Map<number, string>();
  await readInParts(
    collection,
    [...numberIds].filter((id) => !unread.has(id)),
  );
  const isNamedDay = (zib: ZibObject) =>
    updateReferences &&
    zib.hasPowerup(BuiltInPowerupCode.DailyDocument) &&
    isReferredTo(graph, zib[X_NUMBER_ID] ?? 0, numberIds);
  const slices = new TimeSlices();
  const waiting: LeavingZib[] = rest;
  while (waiting.length > 0) {
    await slices.pause();
    const next = waiting.pop()!;
    if (met.has(next._id)) continue;
    met.add(next._id);
    const { zib } = next;
    if (zib && !tops.has(zib) && ((zib.isPowerup() && !allowRemovePowerup) || isNamedDay(zib))) {
      await zib.setParent(undefined, undefined, { allowMovePowerup: true });
      continue;
    }
    leaving.push(next);
    const toRead: number[] = [];
    for (const numberId of graph.childrenZibUnsortedNumberIds(next.numberId)) {
      const _id = unread.get(numberId);
      if (_id) waiting.push({ _id, numberId });
      else toRead.push(numberId);
    }
    // Waiting for nothing, ten thousand times, takes its time too.
    const children = toRead.length > 0 ? await collection.findManyFromNumberIdsAsync(toRead) : [];
    for (const child of children) if (child.parent === next._id) waiting.push(asLeaving(child));
  }
  return leaving;
}

const asLeaving = (zib: ZibObject) => ({ _id: zib._id, numberId: zib[X_NUMBER_ID] ?? 0, zib });

export function numbersInSubtrees(graph: TinyGraph, tops: readonly number[]): ReadonlySet<number> {
  const numberIds = new Set(tops);
  // A set also visits what is added on the way.
  for (const id of numberIds) for (const child of graph.childrenZibUnsortedNumberIds(id)) numberIds.add(child);
  return numberIds;
}

/** The ids, by number, of those that can go without anybody looking at them. */
async function findUnread(
  collection: ZibCollection,
  graph: TinyGraph,
  leaving: ReadonlySet<number>,
): Promise<ReadonlyMap<number, string>> {
  const isInMemory = (id: number) => collection.findOneFromNumberId(id, { reactive: false }) !== undefined;
  const numberIds = [...leaving].filter((id) => mayLeaveUnread(graph, id, leaving) && !isInMemory(id));
  if (numberIds.length < FEW) return new Map();
  const ids = await graph.zibIdToNumberIdMapper.getPresentStringIdsAsync(numberIds, "removal");
  return new Map(numberIds.flatMap((numberId, i) => (ids[i] ? [[numberId, ids[i]]] : [])));
}

/** Nothing but its cards hangs on such a Zib. */
function mayLeaveUnread(graph: TinyGraph, zib: number, others: ReadonlySet<number>): boolean {
  const isPlain = (each: number) => !concernsOthers(graph.graph.kind(each));
  return isPlain(zib) && isPlain(graph.graph.forest.parent[zib] ?? 0) && !isReferredTo(graph, zib, others);
}

/** By others than those that leave. */
export function isReferredTo({ graph }: TinyGraph, zib: number, leaving: { has(zib: number): boolean }): boolean {
  const types = [LinkType.BACK_KEY_REFERENCE, LinkType.BACK_VALUE_REFERENCE];
  return types.some((type) => graph.linkedZibs(zib, type).some((other) => !leaving.has(other)));
}

/** By a text, or as a tag. From memory. */
export const isNamedAnywhere = (zib: ZibObject): boolean =>
  askGraph(zib, false, (graph, id) => isReferredTo(graph, id, new Set()) || graph.getTagChildIds(id).length > 0);

/** What the application, tags or exams are built on: it does not go, or leave its place, without them. */
const concernsOthers: KindTest = (kind) =>
  isPowerup(kind) || isDeck(kind) || isSlot(kind) || hasMark(kind, ZibMark.REPRESENTS_POWERUP_SLOT);

/** One read for each Zib with children would take seconds. */
async function readInParts(collection: ZibCollection, numberIds: number[]): Promise<void> {
  const slices = new TimeSlices();
  const read = (from: number) => collection.findManyFromNumberIdsAsync(numberIds.slice(from, from + READ_AT_ONCE));
  let reading = read(0);
  for (let next = READ_AT_ONCE; next < numberIds.length; next += READ_AT_ONCE) {
    // The database looks for these while the page takes in those before.
    const following = read(next);
    await reading;
    reading = following;
    await slices.pause();
  }
  await reading;
}
