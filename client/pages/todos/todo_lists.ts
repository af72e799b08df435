import { dequal } from "dequal/lite";
import { addNewDayListener } from "#client/model/daily/day_clock.ts";
import { taskOfZib } from "#client/model/todos/tasks.ts";
import { type TodoEntry, todoEntryOf } from "#client/model/todos/todo_views.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import type { DocumentChange } from "#client/storage/documents/memory/reactive_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { compareOrderKeys, DEFAULT_ORDER_KEY } from "#client/storage/tinygraph/core/forest.ts";
import { isTemplate } from "#client/storage/tinygraph/queries/kind_tests.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { askGraph, type GraphQuestion, useGraphAnswer } from "#client/window/documents/use_graph_answer.ts";

export interface ListedTodo extends TodoEntry {
  /** In which it stands. */
  document?: ZibObject;
  facts: unknown[];
}

const { APPLIED_POWERUPS, CREATED_AT, KEY, PARENT, POWERUP_SLOTS } = ZibFieldKeys;
const { Todo } = BuiltInPowerupCode;

/** What was found out about each, until it changes: there can be thousands, and one is ticked off at a time. */
const known = new Map<string, ListedTodo>();
let isFollowing = false;

/**
 * With those that are done, in the order in which they were written. Rows read their texts themselves. A line that was made a
 * to-do and has no words yet is none to be done.
 */
const todos: GraphQuestion<readonly ListedTodo[]> = {
  delayMs: 30,
  async ask(graph) {
    const collection = getZibCollection(currentKnowledgeBaseId());
    if (!isFollowing) {
      collection.ReactiveStore.changes.addListener(forgetWhatChanged);
      addNewDayListener(readAnew);
    }
    isFollowing = true;
    const ids = await graph.getZibIdsTaggedWithPowerupAsync(Todo);
    // Some may be forgotten while the others are read. They are asked for again.
    const listed = new Map(known);
    const zibs = await collection.findManyAsync(ids.filter((id) => !listed.has(id)));
    await loadAbove(zibs);
    const documentsByParent = new Map<string, ZibObject | undefined>();
    for (const zib of zibs) {
      const document = await documentAbove(zib, documentsByParent);
      const todo = { ...todoEntryOf(zib), document, facts: factsOf(zib) };
      listed.set(zib._id, todo);
      known.set(zib._id, todo);
    }
    const isListed = ({ zib }: ListedTodo) => !zib.isTextEmpty() && !isInTemplate(graph, zib);
    return inOrderOfWriting(graph, ids.flatMap((id) => listed.get(id) ?? []).filter(isListed));
  },
  isConcernedBy: concernsTodos,
};

/** What is to be done in each note that gets a copy is not to be done in the template. */
function isInTemplate({ graph }: TinyGraph, zib: ZibObject): boolean {
  return graph.forest.path(zib[X_NUMBER_ID] ?? 0).some((each) => isTemplate(graph.kind(each)));
}

/** The numbers of notes don't tell it: a backup that is restored gives new ones. Of an import, many have the same time. */
function inOrderOfWriting({ graph: { forest } }: TinyGraph, listed: readonly ListedTodo[]): ListedTodo[] {
  const places = new LazyKeyedMap(({ zib }: ListedTodo) =>
    forest.path(zib[X_NUMBER_ID] ?? 0).map((each) => forest.orderKeyOf(each) ?? DEFAULT_ORDER_KEY),
  );
  const writtenAt = ({ zib }: ListedTodo) => zib[CREATED_AT] ?? 0;
  return listed.toSorted(
    (one, other) =>
      writtenAt(one) - writtenAt(other) || compareOrderKeys(places.get(one).join(" "), places.get(other).join(" ")),
  );
}

function forgetWhatChanged(change: DocumentChange): void {
  // What is above some of them may have moved, or be no document any more.
  if (concernsTodos(change) && !known.delete(change._id) && !isTodo(change._id)) known.clear();
}

/** Their dates are midnights of the time zone in which they were read. */
function readAnew(): void {
  known.clear();
  void askGraph(todos);
}

function concernsTodos({ _id, paths, isRemoved }: DocumentChange): boolean {
  const has = (field: string) => !paths || paths.some((path) => path.startsWith(field));
  const hasOtherPlace = has(APPLIED_POWERUPS) || has(PARENT) || has(POWERUP_SLOTS);
  if (!hasOtherPlace && !has(KEY)) return false;
  const zib = isRemoved ? undefined : getZibCollection(currentKnowledgeBaseId()).findOne(_id, { reactive: false });
  const before = known.get(_id);
  // Without paths, as a rule something was only computed about it.
  if (before) return !zib || !dequal(factsOf(zib), before.facts);
  return hasOtherPlace && !!zib && (zib.hasPowerup(Todo) || (paths !== undefined && zib.hasChildren()));
}

/** By which it is listed. */
function factsOf(zib: ZibObject): unknown[] {
  const { dueDate, startDate } = taskOfZib(zib);
  return [zib.getTodoStatus(), zib.parent, dueDate, startDate, zib.isTextEmpty()];
}

function isTodo(zibId: string): boolean {
  return !!getZibCollection(currentKnowledgeBaseId()).findOne(zibId, { reactive: false })?.hasPowerup(Todo);
}

/** A level at once, up to the documents: one after the other, those above a thousand notes take ten seconds. */
async function loadAbove(zibs: readonly ZibObject[]): Promise<void> {
  const asked = new Set<string>();
  for (let level = zibs; level.length > 0; ) {
    const parentIds = new Set(level.flatMap(({ parent }) => (parent && !asked.has(parent) ? parent : [])));
    for (const id of parentIds) asked.add(id);
    const parents = await getZibCollection(currentKnowledgeBaseId()).findManyAsync([...parentIds]);
    level = parents.filter((parent) => !parent.isTaggedAsDocument());
  }
}

async function documentAbove(
  zib: ZibObject,
  documentsByParent: Map<string, ZibObject | undefined>,
): Promise<ZibObject | undefined> {
  const path: string[] = [];
  let found: ZibObject | undefined;
  for (let parentId = zib.parent; parentId && !path.includes(parentId); parentId = found.parent) {
    if (documentsByParent.has(parentId)) {
      found = documentsByParent.get(parentId);
      break;
    }
    path.push(parentId);
    found = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(parentId);
    if (!found || found.isTaggedAsDocument()) break;
  }
  const document = found?.isTaggedAsDocument() ? found : undefined;
  for (const parentId of path) documentsByParent.set(parentId, document);
  return document;
}

/** Nothing until they have been read. */
export function useTodos(): readonly ListedTodo[] | undefined {
  return useGraphAnswer(todos);
}
