/*
 * Starts the reminders once the app has started and registers the newTodo command, each loading
 * its module only when it runs.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { SquareCheckIcon } from "#client/ui/icons/icons.ts";

/** As wide as the field, which stands in the middle of the window. */
const FIELD_WIDTH = 360;

export function provideTodos(): void {
  onAppStarted(async () => (await import("./remind.ts")).remindOfTodos());
  addCommands({
    newTodo: {
      row: { name: "New To-do", category: "Navigate", quickCode: "ntd", when: [], icon: SquareCheckIcon },
      action: {
        opens: true,
        async run({ textElement }) {
          const { askForNewTodo } = await import("./new_todo.ts");
          // With no text element this point is the anchor: in a window 1000 wide, (1000 - 360) / 2
          // puts it at 320.
          const middle = new DOMRect((innerWidth - FIELD_WIDTH) / 2, innerHeight / 4, 0, 0);
          void askForNewTodo(textElement?.getBoundingClientRect() ?? middle);
        },
      },
    },
  });
}
