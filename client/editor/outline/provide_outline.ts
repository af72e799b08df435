import { openLines } from "#client/model/lines/needs.ts";
import { undoFocus } from "#client/model/needs.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { provide } from "#libs/shared/service.ts";
import { replaceZibText } from "../line/zib_text_cache.ts";
import { outlineSettings } from "../needs.ts";
import { undoFocusOfOutlines } from "./undo_focus.ts";
import { provideLineTexts } from "./zib_notes.ts";

/** What outlines do for the folders below, and what they need of the user's settings. */
export function provideOutline(): void {
  provideLineTexts();
  provide(openLines, { rewrite: (zib, change) => replaceZibText(zib._id, change) });
  provide(undoFocus, undoFocusOfOutlines);
  provide(outlineSettings, { splitsOnlyWithAlt: () => editingSettings.altEnterToSplit.get() });
}
