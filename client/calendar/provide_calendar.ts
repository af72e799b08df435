/*
 * Registers two commands, one that goes to the calendar and one that opens the editor for a new
 * event.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { SidebarCalendarIcon } from "#client/ui/icons/icons.ts";
import { surroundingWindow } from "#client/ui/needs.ts";

export function provideCalendar(): void {
  addCommands({
    calendar: {
      row: { name: "Open Calendar", category: "Navigate", quickCode: "cal", when: [], icon: SidebarCalendarIcon },
      action: { run: openCalendar },
    },
    newCalendarEvent: {
      row: { name: "New Event", category: "Navigate", quickCode: "nev", when: [], icon: SidebarCalendarIcon },
      action: {
        opens: true,
        async run() {
          // Loaded when the command runs, not when it is registered, and all three at once, so the
          // wait is that of the slowest.
          const [{ openNewEvent }, { today }, { toDayText }] = await Promise.all([
            import("./event_editor.tsx"),
            import("#client/model/daily/daily_documents.ts"),
            import("#client/model/todos/calendar_days.ts"),
          ]);
          // Today is worked out at each run, so it stays right after midnight.
          openNewEvent({ day: toDayText(today()) });
        },
      },
    },
  });
}

/**
 * Asks for the window at each run instead of keeping the one from registration.
 */
function openCalendar(): void {
  surroundingWindow().goToPath(surroundingWindow().pathForRouteName("Calendar"));
}
