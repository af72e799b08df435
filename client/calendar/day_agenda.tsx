/*
 * Lists the items of a single day as a column of buttons, each of which opens its item. The agenda
 * of a daily document finds the day of that document, reads all notes for a range of just this day
 * and hands the result to DayAgenda, which only draws what it is given.
 */
import type { ReactElement } from "react";
import { dayOfDailyDocument } from "#client/model/daily/daily_documents.ts";
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { colorsOfItems } from "./calendar_chip.tsx";
import { type CalendarItem, itemsOfAllNotes } from "./calendar_items.ts";
import { calendarTools } from "./needs.ts";
import { openItem } from "./open_item.ts";

/** What is on the day of its page: events, lectures, exams and what is due, but for what stands on this very page. Nothing on an empty day. */
export function DailyDocumentCalendarAgenda({ document }: { document: ZibObject }): ReactElement | null {
  const todos = calendarTools().useTodos();
  const items = useReactive(
    () => {
      // A document that is not the page of a day yields none, and so an empty list.
      const day = dayOfDailyDocument(document);
      // Compared by id, so a to-do without a document is kept. While the to-dos are still
      // undefined, events and exams show already.
      const elsewhere = todos?.filter((todo) => todo.document?._id !== document._id) ?? [];
      return day ? itemsOfAllNotes({ from: day, to: day }, elsewhere) : [];
    },
    [document, todos],
    "DailyDocumentCalendarAgenda",
  );
  // Stands after the hooks, which have to run on each render.
  if (items.length === 0) return null;
  return <DayAgenda items={items} className="max-w-[802px]" />;
}

interface DayAgendaProps {
  items: readonly CalendarItem[];
  /** For fingers. */
  isLarge?: boolean;
  className?: string;
}

/** One below the other, quieter than the notes around them. */
export function DayAgenda({ items, isLarge, className = "" }: DayAgendaProps): ReactElement {
  // With the usual spacing of Tailwind a large row is at least 44 pixels high, a small one 28.
  const look = isLarge ? "min-h-11 py-2.5 text-base" : "min-h-7 py-[5px] text-ui";
  return (
    <ul aria-label={translate("On this day")} className={className}>
      {items.map((item) => (
        <li key={item.id}>
          <button
            type="button"
            className={`relative w-full rounded-sm pe-2 ps-3 text-start [overflow-wrap:anywhere] hover:zq-clr-background-secondary ${look} ${item.isDone ? "line-through opacity-60" : ""}`}
            onClick={() => openItem(item)}
          >
            <span
              className="absolute inset-y-1 start-0 w-[3px] rounded-full"
              style={{ background: colorsOfItems[item.kind] }}
            />
            {item.startTime && <span className="me-2 zq-clr-content-tertiary">{formatWallTime(item.startTime)}</span>}
            {item.title}
          </button>
        </li>
      ))}
    </ul>
  );
}
