/*
 * Shows the to-dos of all notes, with a choice of views and documents beside the rows. The entries
 * from useTodos are grouped by document, narrowed to the chosen place, filtered by the view,
 * sorted by time where the view needs it, and flattened into rows with headings between them. A
 * tick goes through stay, which keeps the entry as it was, so the row holds its place until the
 * next selection clears what was kept. The hooks run before the early returns, because React needs
 * the same ones at each render.
 */
import { type ReactElement, useMemo, useState } from "react";
import { useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { today } from "#client/model/daily/daily_documents.ts";
import { parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import type { Task, TaskDate } from "#client/model/todos/tasks.ts";
import { filterTodosForView, type TodoEntry, type TodoView } from "#client/model/todos/todo_views.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { ScrolledRow } from "#client/ui/controls/scrolled_row.tsx";
import { MeasuredRows } from "#client/ui/display/measured_rows.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { moveBetweenRows } from "#client/ui/focus/row_keys.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { CalendarAltIcon, CheckIcon, ClockIcon, ListIcon, PlusIcon, SquareCheckIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { useStatePersistedGlobal } from "#client/ui/registries/page_state.ts";
import { usePageUndo } from "#client/ui/registries/page_undo.ts";
import { openRow } from "#client/window/documents/open_row.ts";
import { iconOf } from "#client/window/looks/note_look.ts";
import { SidebarRow } from "#client/window/sidebar/sidebar_row.tsx";
import { Env } from "#libs/shared/env.ts";
import { askForNewTodo } from "./new_todo.ts";
import { PinButton } from "./pin_button.tsx";
import { type ListedTodo, useTodos } from "./todo_lists.ts";
import { TODO_ROW_HEIGHT, TodoRow } from "./todo_row.tsx";

/**
 * Choosing a view drops the document, and choosing a document goes to the open view, so a document
 * is only ever combined with "open".
 */
interface Selection {
  view: TodoView;
  /** Only what stands in it, or in the documents of this folder. */
  document?: ZibObject;
}

/** A document, and what is to be done in it. Without one they stand in no document. */
interface TodoGroup {
  document?: ZibObject;
  entries: TodoEntry[];
  /** All of them together, without headings. */
  isWholeList?: boolean;
}

/** What is to be done, in all notes. */
export function TodosPage(): ReactElement {
  const entries = useTodos();
  const now = useReactive(today, [], "today");
  const calendarDay = parseDayText(useToday())!;
  const [selection, setSelection] = useState<Selection>({ view: "open" });
  // What is ticked off here stays where it is until the user looks at something else. One that repeats has its next day by then.
  const [staying, setStaying] = useState<ReadonlyMap<string, ListedTodo>>(new Map());
  usePageUndo(({ id }) => staying.has(id));
  const toggleKeys = useKeyHint("ToggleTodoStatus");
  const [isGrouped, setGrouped] = useStatePersistedGlobal("areTodosGrouped", true);
  const groups = useMemo(() => groupsOf(entries ?? []), [entries]);
  const folders = useReactive(() => foldersAround(groups), [groups], "foldersOfTodos");
  // Undefined means not read yet. The blank element keeps "No to-dos yet" from showing before that
  // is known.
  if (!entries) return <div />;
  if (entries.length === 0) {
    return (
      <EmptyState
        icon={SquareCheckIcon}
        title={translate("No to-dos yet")}
        className="pt-32"
        action={<NewTodoButton />}
      >
        {translate("{{keys}} makes a to-do of a line, wherever it stands. All of them are listed here.", {
          keys: toggleKeys && !Env.mobile.mode.isPhone ? keysToText(toggleKeys) : "/todo",
        })}
      </EmptyState>
    );
  }
  // Each choice ends the keeping, even a click on the current one, and what was ticked off is then
  // filtered by its present state.
  const select = (next: Selection) => {
    setSelection(next);
    setStaying(new Map());
  };
  // Kept entries replace the present ones before the filter, so a ticked row is judged by its
  // state before the tick. A kept to-do that is no longer among the entries isn't shown. The
  // filter's result serves only as a set, which leaves the order alone, and since has compares by
  // identity, filterTodosForView must hand back the same objects.
  const shownIn = (view: TodoView, among: readonly TodoEntry[]) => {
    const asBefore = among.map((entry) => staying.get(entry.zib._id) ?? entry);
    const shown = new Set(filterTodosForView(asBefore, view, now, calendarDay));
    return asBefore.filter((entry) => shown.has(entry));
  };
  const { view, document } = selection;
  const stay = (zibId: string) => {
    const entry = entries.find(({ zib }) => zib._id === zibId);
    // Among the completed ones nothing is kept, so one that is opened again leaves that view at
    // once.
    if (!entry || view === "completed") return;
    // The first entry kept wins: ticking, unticking and ticking again still shows the row by its
    // state before the first tick.
    setStaying((before) => (before.has(zibId) ? before : new Map(before).set(zibId, entry)));
  };
  // A place holds its own to-dos and those of the documents below it. The group without a document
  // has no folders, so it is within no place.
  const isWithin = (group: TodoGroup, place: ZibObject) =>
    group.document === place || (folders.get(group.document)?.includes(place) ?? false);
  const wanted = document ? groups.filter((group) => isWithin(group, document)) : groups;
  const wantedDocuments = new Set(wanted.map((group) => group.document));
  // Filtered from entries instead of joined from the groups, because entries are in the order of
  // writing and joined groups would be ordered by document.
  const all: TodoGroup = { entries: entries.filter((entry) => wantedDocuments.has(entry.document)), isWholeList: true };
  // The filter makes new arrays, so the sorting below can work in place without disturbing the
  // memoized groups. Empty groups must go, as sortByTime reads the first entry of each.
  const shown = (isGrouped ? wanted : [all])
    .map((group) => ({ ...group, entries: shownIn(view, group.entries) }))
    .filter((group) => group.entries.length > 0);
  // Both views need filterTodosForView to let through only to-dos with a due or start date, since
  // momentOf reads the date unchecked.
  if (view === "scheduled" || view === "today")
    sortByTime(shown, ({ dueDate, startDate }) => momentOf((dueDate ?? startDate)!));
  // What is overdue comes first, all else as it was written.
  if (view === "open")
    sortByTime(shown, ({ dueDate }) => (dueDate && dueDate.date < now ? dueDate.date.getTime() : now.getTime()));
  // Taken from all groups, not from the wanted ones, so that choosing a document doesn't shorten
  // the list of documents. Kept entries play no part here: a count falls at the tick while the row
  // still stands.
  const openGroups = groups.filter(
    (group) => group.document && filterTodosForView(group.entries, "open", now).length > 0,
  );
  // A folder stands before its first document.
  const places = new Set(openGroups.flatMap((group) => [...(folders.get(group.document) ?? []), group.document!]));
  // The groups have something open, but their entries include the done ones too, so the caller
  // filters again before counting. A to-do counts for its document and for each folder above it.
  const openIn = (place: ZibObject) =>
    openGroups.filter((group) => isWithin(group, place)).flatMap((group) => group.entries);
  return (
    <Page isWide hasScrollingParts action={<NewTodoButton />}>
      <div className="flex items-center justify-between gap-4">
        <PageTitle>{translate("To-dos")}</PageTitle>
        <Checkbox label={translate("By document")} checked={isGrouped} onChange={setGrouped} />
      </div>
      <div className="mt-6 flex min-h-0 flex-1 gap-6 @max-[600px]:flex-col @max-[600px]:gap-3">
        <ScrolledRow
          className="flex w-56 shrink-0 flex-col gap-0.5 pb-10 text-ui @max-[600px]:w-full @max-[600px]:flex-row @max-[600px]:pb-0 @max-[600px]:*:w-auto @max-[600px]:*:shrink-0 @min-[600px]:[scrollbar-width:auto]"
          onKeyDown={moveBetweenRows}
        >
          {views().map(({ view: each, label, icon }) => (
            <SidebarRow
              key={each}
              icon={icon}
              label={label}
              count={
                each === "completed" || each === "status"
                  ? undefined
                  : filterTodosForView(entries, each, now, calendarDay).length
              }
              isCurrent={!document && view === each}
              onClick={() => select({ view: each })}
            />
          ))}
          {openGroups.length > 0 && (
            <h2 className="px-2 pt-4 pb-1 font-semibold text-xs zq-clr-content-tertiary @max-[600px]:self-center @max-[600px]:pt-1">
              {translate("Documents")}
            </h2>
          )}
          {[...places].map((place) => (
            <SidebarRow
              key={place._id}
              icon={iconOf(place)}
              label={titleOrUntitled(place)}
              count={filterTodosForView(openIn(place), "open", now).length}
              isCurrent={document === place}
              onClick={() => select({ view: "open", document: place })}
            />
          ))}
        </ScrolledRow>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: its rows have the focus */}
        <div
          // Its first heading stands in line with the first choice.
          className="-mt-2 min-w-0 flex-1 overflow-y-auto pb-10 [scrollbar-gutter:stable]"
          onKeyDown={moveBetweenRows}
        >
          {shown.length === 0 && (
            <p className="px-2 py-2 text-ui zq-clr-content-tertiary">{translate("Nothing to do here")}</p>
          )}
          <TodoList
            // Other rows have other heights.
            key={`${view} ${document?._id} ${isGrouped}`}
            groups={shown}
            onToggled={stay}
          />
        </div>
      </div>
    </Page>
  );
}

function NewTodoButton(): ReactElement {
  return (
    <Button
      kind="primary"
      startEnhancer={PlusIcon}
      onClick={({ currentTarget }) => void askForNewTodo(currentTarget.getBoundingClientRect())}
    >
      {translate("New to-do")}
    </Button>
  );
}

/**
 * Called while rendering, so the labels are translated then and not when the module loads. The
 * order here is the order on the page.
 */
function views(): { view: TodoView; label: string; icon: Icon }[] {
  return [
    { view: "open", label: translate("Open"), icon: SquareCheckIcon },
    { view: "today", label: translate("Today"), icon: CalendarAltIcon },
    { view: "scheduled", label: translate("Scheduled"), icon: ClockIcon },
    { view: "completed", label: translate("Done"), icon: CheckIcon },
    { view: "status", label: translate("All"), icon: ListIcon },
  ];
}

/** Reactive. Above each document that has to-dos, the uppermost folder first. */
function foldersAround(groups: readonly TodoGroup[]): ReadonlyMap<ZibObject | undefined, readonly ZibObject[]> {
  // Ancestors that are plain lines or powerups are no places to choose.
  const isFolder = (zib: ZibObject) => zib.isTaggedAsDocument() && !zib.isPowerup();
  return new Map(
    groups.map(({ document }) => [
      document,
      document?.getAncestorsAsyncReactive().filter((zib) => zib !== document && isFolder(zib)) ?? [],
    ]),
  );
}

/** By the document in which they stand, that of the newest to-do first. */
function groupsOf(entries: readonly ListedTodo[]): TodoGroup[] {
  // A Map keeps the order in which keys were first set, and setting one again doesn't move it.
  // Walking from the newest entry back therefore puts the document of the newest first. Entries 1,
  // 2, 3 in documents A, B, A give A with 3, 1 and then B with 2.
  const groups = new Map<ZibObject | undefined, TodoGroup>();
  for (const entry of entries.toReversed()) {
    const { document } = entry;
    const group = groups.get(document) ?? { document, entries: [] };
    groups.set(document, group);
    group.entries.push(entry);
  }
  // The walk collected each group newest first. This restores the order of writing, so A holds 1,
  // 3 again.
  for (const { entries } of groups.values()) entries.reverse();
  return [...groups.values()];
}

/** Without a time it is for the whole day, and comes first. */
const momentOf = ({ date, time = "00:00" }: TaskDate) => new Date(`${toDayText(date)}T${time}`).getTime();

/** What comes first stands first, and so does its document. */
function sortByTime(groups: TodoGroup[], timeOf: (task: Task) => number): void {
  // The sort is stable, so equal times keep their order. In the open view all that isn't overdue
  // gets the same time, now: on 10 June, those due on 3 and 8 June come first, and one due on 20
  // June stays among the undated as written.
  const byTime = (one: TodoEntry, other: TodoEntry) => timeOf(one.task) - timeOf(other.task);
  for (const group of groups) group.entries.sort(byTime);
  // Relies on the entries being sorted already, so that the first is the earliest, and on no group
  // being empty.
  groups.sort((one, other) => byTime(one.entries[0], other.entries[0]));
}

interface TodoListProps {
  groups: readonly TodoGroup[];
  onToggled(zibId: string): void;
}

function TodoList({ groups, onToggled }: TodoListProps): ReactElement {
  // MeasuredRows asks for rows by index, so a group itself stands in the flat list as its heading.
  // Two groups with 2 and 1 entries make 5 rows, while the whole list adds none.
  const rows = groups.flatMap((group) => (group.isWholeList ? group.entries : [group, ...group.entries]));
  return (
    <MeasuredRows
      count={rows.length}
      usualHeight={TODO_ROW_HEIGHT}
      renderRow={(index) => {
        const row = rows[index];
        // Only entries have a zib, which tells them from the groups that stand for headings.
        if ("zib" in row) return <TodoRow key={row.zib._id} zib={row.zib} onToggled={onToggled} />;
        return <GroupHeading key={row.document?._id ?? "none"} document={row.document} />;
      }}
    />
  );
}

/**
 * The class group/heading makes the pin button appear when the pointer is anywhere on the heading.
 * To-dos in no document get plain text, as there is nothing to open or pin.
 */
function GroupHeading({ document }: { document?: ZibObject }): ReactElement {
  return (
    <div className="group/heading flex h-9 items-end gap-1 px-2 pb-1 font-semibold text-sm zq-clr-content-tertiary">
      {document ? (
        <>
          <button
            type="button"
            className="min-w-0 truncate rounded-xs hover:underline"
            onClick={(event) => openRow(document, event)}
          >
            {titleOrUntitled(document)}
          </button>
          <PinButton document={document} />
        </>
      ) : (
        translate("In no document")
      )}
    </div>
  );
}
