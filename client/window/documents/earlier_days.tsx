/*
 * Lists the earlier daily documents below the page of a day, each with its title and an outline of
 * its own. A count in state says how far back to go, and a marker after the last day raises it
 * when it comes near the lower edge of the scroller. So the list grows until no more days are
 * reported. The outlines belong to the surrounding pane, and their controllers are registered as
 * long as they stand.
 */
import { type ReactElement, type RefObject, useEffect, useRef, useState } from "react";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { type MountOutlineOptions, mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { FindBarPlace } from "#client/finder/find/find_bar_place.tsx";
import { earlierDailyDocuments } from "#client/model/daily/daily_history.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { findZib } from "../looks/note_look.ts";
import { earlierDayControllers, focusIdOfPane } from "../panes/pane_focus.ts";
import { openRow } from "./open_row.ts";

interface EarlierDaysProps {
  zibId: string;
  paneId: string;
  scroller: RefObject<HTMLElement | null>;
  readOnly?: boolean;
  openZib: MountOutlineOptions["openZib"];
  /** The last line of a day was removed, and somebody has to take the caret. */
  onEmptied(): void;
}

/** So far below the edge, in pixels, the next day is there before somebody scrolls to it. */
const AHEAD = 300;

/** Below the page of a day those before it, as far as the user scrolls. Days without a word are left out. */
export function EarlierDays(props: EarlierDaysProps): ReactElement | null {
  const { zibId, scroller } = props;
  // Starts at 0 for each page, as does the set of shown days, because the document view gives this
  // component a key made from the document.
  const [count, setCount] = useState(0);
  const end = useRef<HTMLDivElement>(null);
  // A ref and not state, since it is filled while the days are read and must not cause another
  // drawing.
  const shown = useRef(new Set<string>());
  const { days, hasMore } = useReactive(() => daysBefore(zibId, count, shown.current), [zibId, count], "earlierDays");
  // A new observer for each count is needed, because an observer reports once when it begins. If
  // step 3 added only empty days, the marker has not moved, and this first report still leads on
  // to 4. One observer kept throughout would wait for a change that does not come.
  useEffect(() => {
    if (!hasMore) return;
    const goOn = ([{ isIntersecting }]: IntersectionObserverEntry[]) => isIntersecting && setCount(count + 1);
    // The three margins are top, sides and bottom, so only the lower edge is moved outwards.
    const observer = new IntersectionObserver(goOn, { root: scroller.current, rootMargin: `0px 0px ${AHEAD}px` });
    observer.observe(end.current!);
    return () => observer.disconnect();
  }, [count, hasMore, scroller]);
  return (
    <>
      {days.map((day) => (
        <Day key={day._id} day={day} {...props} />
      ))}
      <div ref={end} />
    </>
  );
}

/** `shown` fills up: a day stays when the user removes its last words. */
function daysBefore(zibId: string, count: number, shown: Set<string>): { days: ZibObject[]; hasMore: boolean } {
  const zib = findZib(zibId);
  // The view puts this below other documents too; those get an empty list and no observer.
  if (!zib?.hasPowerup(BuiltInPowerupCode.DailyDocument)) return { days: [], hasMore: false };
  const { documents, hasMore } = earlierDailyDocuments(zib, count);
  // One line with content is enough. If a day holds "Call" and the user deletes it, the id is
  // already in the set and the day stays under the caret.
  const days = documents.filter(
    (day) => shown.has(day._id) || day.childrenZibAsyncReactive().some((line) => !line.isEmpty()),
  );
  for (const { _id } of days) shown.add(_id);
  // Speaks of the days before the filter, so a stretch of empty ones does not end the list.
  return { days, hasMore };
}

/**
 * Gets all the props of the list, among them the id of the page above; the id of this day is the
 * one on the day itself.
 */
function Day({ day, paneId, scroller, readOnly, openZib, onEmptied }: EarlierDaysProps & { day: ZibObject }) {
  const element = useRef<HTMLDivElement>(null);
  const [outline, setOutline] = useState<HierarchyEditorTreeController>();
  const title = useReactive(() => titleOrUntitled(day), [day], "titleOfDay");
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest are names of the same place
  useEffect(() => {
    // The focus id continues that of the pane with the id of the day, which keeps several outlines
    // in one pane apart.
    const mounted = mountOutline(element.current!, {
      notes: getZibNotes(currentKnowledgeBaseId()),
      rootId: day._id,
      scroller: scroller.current!,
      focusId: [
        ...focusIdOfPane(paneId),
        { type: FocusContext.ExtraDate, key: day._id },
        { type: FocusContext.HierarchyEditorTree },
      ],
      readOnly,
      isPart: true,
      openZib,
      onEmptied,
    });
    // Both parts are needed: one pane holds several days, and the same day can stand in two panes.
    const key = `${paneId} ${day._id}`;
    earlierDayControllers.set(key, mounted.controller);
    setOutline(mounted.controller);
    return () => {
      earlierDayControllers.delete(key);
      mounted.dispose();
    };
  }, [day, paneId, readOnly]);
  return (
    <section aria-label={translate("Earlier: {{day}}", { day: title })} className="mt-12 border-t zq-clr-border pt-4">
      {outline && <FindBarPlace outline={outline} isPart />}
      <button
        type="button"
        className="mb-2 rounded-xs font-[650] text-xl hover:underline"
        onClick={(event) => openRow(day, event)}
      >
        {title}
      </button>
      <div ref={element} className="outline" />
    </section>
  );
}
