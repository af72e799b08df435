import type { ReactElement } from "react";
import { CalendarView } from "./calendar_view.tsx";

/** What has a day, in all notes. */
export function CalendarPage(): ReactElement {
  return (
    <div className="h-full px-6 py-8 max-sm:px-4 max-sm:py-2">
      <CalendarView />
    </div>
  );
}
