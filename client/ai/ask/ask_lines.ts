import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { SelectedText } from "#client/editor/line/needs.ts";
import { openAskAi } from "./ask_popup.tsx";
import { AskedNotes } from "./asked_notes.ts";
import { AskedRows } from "./asked_rows.ts";

/** `words`: where the selected ones of a single line stand. */
export async function askAboutLines(
  lookup: CommandLookup,
  selected: SelectedText | undefined,
  words: Range | undefined,
): Promise<void> {
  await lookup.settle();
  const asked = await AskedNotes.read(lookup.zibs, selected);
  const { lines, outline } = lookup;
  const anchor = outline?.display?.textElementOf(lines.at(-1)!);
  if (asked && outline && anchor) openAskAi(asked, { rows: new AskedRows(outline, lines, asked), anchor, words });
}
