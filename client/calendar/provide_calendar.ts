import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { SidebarCalendarIcon } from "#client/ui/icons/icons.ts";
import { surroundingWindow } from "#client/ui/needs.ts";

export function provideCalendar(): void {
  addCommands({
    calendar: {
      row: { name: "Open Calendar", category: "Navigate", quickCode: "cal", when: [], icon: SidebarCalendarIcon },
      action: { run: () => surroundingWindow().goToPath(surroundingWindow().pathForRouteName("Calendar")) },
    },
  });
}
