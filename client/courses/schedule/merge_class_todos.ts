import { daysBetween, parseDayText } from "#client/model/todos/calendar_days.ts";
import {
  type ClassTodo,
  type ClassTodosRecord,
  classTodoId,
  isSameTitle,
  type ScheduleItem,
  sourceKeyOf,
} from "./class_todos.ts";

interface MergeOptions {
  sourceZibId: string;
  sourceKey: string;
  /** A schedule that is read again: what it says now counts. */
  replaces?: boolean;
}

/** Puts what a source has named to what is known already. The same event, named by two sources, stays one. */
export function mergeClassTodos(
  record: ClassTodosRecord,
  items: readonly ScheduleItem[],
  { replaces = false, sourceKey, sourceZibId }: MergeOptions,
): ClassTodosRecord {
  const todos = [...record.todos];
  const idsBefore = new Set(record.todos.map(({ id }) => id));
  const newIds = new Set(items.map(classTodoId));
  const taken = new Set<string>();
  const [knownClasses, newClasses] = [namesOfClasses(record.todos), namesOfClasses(items)];
  // Lecture and lab may have the same topics, but not the same hour.
  const isOfOtherClass = (todo: ClassTodo, item: ScheduleItem) =>
    knownClasses.has(todo.evidence) &&
    newClasses.has(item.evidence) &&
    !todo.sources.some(({ evidence }) => isSameTitle(evidence, item.evidence)) &&
    !isSameEvent(todo, item);
  // Each may also have a "Quiz 1". A schedule that is uploaded again, as another file, names most of the same things.
  const isReadAgain = (zibId: string) => {
    const named = record.todos.filter((todo) => todo.sources.some((source) => source.zibId === zibId));
    const isNamedAgain = (todo: ClassTodo) =>
      items.some(
        (item) => (isSameTitle(item.title, todo.title) && !isOfOtherClass(todo, item)) || isSameEvent(todo, item),
      );
    const namedAgain = named.filter(isNamedAgain);
    return namedAgain.length >= named.length / 2;
  };
  const sourceIds = new Set(record.todos.flatMap(({ sources }) => sources.map(({ zibId }) => zibId)));
  const ownIds = new Set([sourceZibId, ...[...sourceIds].filter(isReadAgain)]);
  const isOwn = ({ kind, sources }: ClassTodo) => kind === "lecture" || sources.some(({ zibId }) => ownIds.has(zibId));
  for (const item of items) {
    const id = classTodoId(item);
    const withId = todos.find((todo) => todo.id === id);
    const mayBeIt = (todo: ClassTodo) => isOwn(todo) && !isOfOtherClass(todo, item);
    const isOfClass = ({ evidence }: ScheduleItem) =>
      evidence === item.evidence || !newClasses.has(evidence) || !newClasses.has(item.evidence);
    const moved =
      withId || !replaces ? undefined : onlyOneWithTitle(item, todos.filter(mayBeIt), items.filter(isOfClass));
    const earlier = () =>
      todos.find(
        (todo) =>
          // Another new one may be it with better reason.
          idsBefore.has(todo.id) &&
          !newIds.has(todo.id) &&
          !taken.has(todo.id) &&
          todo.sources.some(({ zibId }) => (replaces ? ownIds.has(zibId) : zibId === sourceZibId)) &&
          isSameEvent(todo, item),
      );
    const similar = withId || moved || idsBefore.has(id) ? undefined : earlier();
    const found = withId ?? moved ?? similar;
    const source = { zibId: sourceZibId, evidence: item.evidence };
    if (!found) {
      todos.push({ ...item, id, sources: [source], status: "pending" });
      taken.add(id);
      continue;
    }
    taken.add(found.id);
    // Only like it: what was made of it already stays as it is.
    const mayChange = found === similar ? found.status === "pending" : found.status !== "dismissed";
    const { coverage, dueDate, dueTime, endTime, title } = item;
    todos[todos.indexOf(found)] = {
      ...found,
      ...(replaces && (item.kind === "lecture" || mayChange) && { title, dueDate, dueTime, endTime, coverage }),
      kind: found.kind ?? item.kind,
      sources: found.sources.some(({ zibId }) => zibId === sourceZibId) ? found.sources : [...found.sources, source],
    };
  }
  const key = sourceKeyOf(sourceZibId, sourceKey);
  return { ...record, todos, processedSources: [...new Set([...record.processedSources, key])] };
}

/** All lectures of a weekly class have its name as their evidence. What a schedule says of single ones is good for a week or two. */
function namesOfClasses(items: readonly ScheduleItem[]): Set<string> {
  const names = new Set<string>();
  const firstDays = new Map<string, Date>();
  for (const { dueDate, evidence, kind } of items) {
    const day = parseDayText(dueDate);
    if (kind !== "lecture" || !day) continue;
    const first = firstDays.get(evidence);
    if (!first) firstDays.set(evidence, day);
    else if (Math.abs(daysBetween(first, day)) >= 14) names.add(evidence);
  }
  return names;
}

/** Its title stands once in both lists: it is the same one on another day. So is a lecture that stands there once on its day. */
function onlyOneWithTitle(
  item: ScheduleItem,
  todos: readonly ClassTodo[],
  items: readonly ScheduleItem[],
): ClassTodo | undefined {
  const isIt = (other: ScheduleItem) => other.kind === item.kind && isSameTitle(other.title, item.title);
  const isOnSameDay = (other: ScheduleItem) => isIt(other) && other.dueDate === item.dueDate;
  for (const isSame of item.kind === "lecture" ? [isOnSameDay, isIt] : [isIt]) {
    const [found, ...others] = todos.filter(isSame);
    if (found && others.length === 0 && items.filter(isSame).length === 1) return found;
  }
  return undefined;
}

function isSameEvent(one: ScheduleItem, other: ScheduleItem): boolean {
  if (one.kind === "lecture" && other.kind === "lecture") {
    return one.dueDate === other.dueDate && !!one.dueTime && one.dueTime === other.dueTime;
  }
  const [first, second] = [parseDayText(one.dueDate), parseDayText(other.dueDate)];
  if (one.kind !== other.kind || !one.kind || one.kind === "lecture" || !first || !second) return false;
  if (Math.abs(daysBetween(first, second)) > 1) return false;
  const [shorter, longer] = [wordsOf(one.title), wordsOf(other.title)].sort((a, b) => a.length - b.length);
  if (shorter!.join(" ") === longer!.join(" ")) return shorter!.length > 0;
  return shorter!.length >= 2 && shorter!.every((word) => longer!.includes(word));
}

const wordsOf = (title: string): string[] => title.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
