import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { SelectedText } from "#client/editor/line/needs.ts";
import { type EditorTreeNode, isFound, placeOf } from "#client/editor/outline/tree/editor_tree_node.ts";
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
  const { lines, outline } = lookup;
  // Beside lines that were found, or that refer to a note, nothing is kept.
  const isKeptAt = (node: EditorTreeNode) =>
    node.parentNode !== undefined && !isFound(node, outline!.notes) && lookup.findZib(node.portalId) !== undefined;
  const places = lines.filter(isKeptAt).map((node) => [node.zibId, placeOf(node)] as const);
  const asked = await AskedNotes.read(lookup.zibs, selected, new Map(places));
  const anchor = outline?.display?.textElementOf(lines.at(-1)!);
  if (asked && outline && anchor) openAskAi(asked, { rows: new AskedRows(outline, lines, asked), anchor, words });
}
