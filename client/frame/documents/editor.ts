import { translatePrompts } from "#client/editor/menus/prompts.ts";
import { provideOutline } from "#client/editor/outline/provide_outline.ts";
import { provideCommands } from "#client/editor/provide_commands.ts";

export { MultipleWindows } from "../panes/multiple_windows.tsx";
export { DocumentActions } from "./document_actions.tsx";
export { DocumentView } from "./document_view.tsx";

/** All that draws and edits lines, behind one import. */
export function provideEditor(): void {
  provideOutline();
  provideCommands();
  translatePrompts();
}
