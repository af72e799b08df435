import type { ReactElement } from "react";
import { CalendarView } from "./calendar_view.tsx";

/** What has a day, in all notes. */
export function CalendarPage(): ReactElement {
  return (
    <div className="h-full px-6 py-8">
      <CalendarView />
    </div>
  );
}
