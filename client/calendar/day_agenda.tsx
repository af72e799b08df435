import type { ReactElement } from "react";
import { dayOfDailyDocument } from "#client/model/daily/daily_documents.ts";
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CalendarChip } from "./calendar_chip.tsx";
import { itemsOfAllNotes } from "./calendar_items.ts";
import { calendarTools } from "./needs.ts";
import { openItem } from "./open_item.ts";

/** What is on the day of its page: events, lectures, exams and what is due. Nothing on an empty day. */
export function DailyDocumentCalendarAgenda({ document }: { document: ZibObject }): ReactElement | null {
  const todos = calendarTools().useTodos();
  const items = useReactive(
    () => {
      const day = dayOfDailyDocument(document);
      return day ? itemsOfAllNotes({ from: day, to: day }, todos ?? []) : [];
    },
    [document, todos],
    "DailyDocumentCalendarAgenda",
  );
  if (items.length === 0) return null;
  return (
    <ul aria-label={translate("On this day")} className="flex max-w-[802px] flex-col gap-1">
      {items.map((item) => (
        <li key={item.id}>
          <CalendarChip item={item} onOpen={openItem} className="py-1">
            {item.startTime && (
              <span className="me-1.5 zq-clr-content-secondary">{formatWallTime(item.startTime)}</span>
            )}
            {item.title}
          </CalendarChip>
        </li>
      ))}
    </ul>
  );
}
