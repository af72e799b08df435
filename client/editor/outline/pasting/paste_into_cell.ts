import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { linesFromElsewhere } from "../../clipboard/foreign_lines.ts";
import { countLines } from "../../clipboard/line_nesting.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import { richTextOfLine } from "../../line/line_text.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { type LinesForCell, listsInCells } from "../needs.ts";
import { cutLines } from "./cut_lines.ts";
import { COPIED_LINES, isPlainWords, loadPastedLines, readCopied, writeWhenInserted } from "./line_clipboard.ts";

/**
 * What is pasted into the text of a cell, and is no cell itself. Several lines become the list of the cell. Answers false for
 * what the editor of the text inserts by itself.
 */
export function pasteIntoCell(paste: LinePaste, outline: HierarchyEditorTreeController, line: LineEditor): boolean {
  const { knowledgeBaseId } = outline.notes;
  outline.texts.endTyping();
  const own = copiedLinesIn(paste, knowledgeBaseId);
  const isText = line.inputs.place?.holds.has("reference") === true;
  if (own && !isText) {
    // A number or an address is words, and a list of them would be none.
    line.commands.insertText(own.lines.map(({ key }) => richTextToString(key)).join(" "));
    return true;
  }
  if (!own && (!isText || paste.richText || isPlainWords(paste))) {
    writeWhenInserted(paste, outline, () => line.inputs.place!.text!.noteId());
    return false;
  }
  const place = new KeptPlace(line);
  void holdingKeys(async () => {
    const { pastePiece } = await loadPastedLines();
    const lines = own ? own.lines : await pastePiece(paste, outline, place);
    const [first] = lines;
    if (!first) return;
    const isOne = lines.length === 1 && first.children.length === 0;
    if (isOne && !own?.cut) await place.insert(richTextOfLine({ key: first.key }));
    else await addLinesToCell({ lines, cut: own?.cut }, outline, place);
    outline.texts.endTyping();
  });
  return true;
}

/** Where there can be no list, nothing is pasted: all in one text would be worse. */
export async function addLinesToCell(
  added: LinesForCell,
  outline: HierarchyEditorTreeController,
  place: KeptPlace,
): Promise<void> {
  const { isPasteWanted } = await loadPastedLines();
  if (!place.line.inputs.place?.holds.has("lines")) {
    const text = translate("Cannot paste multiple Zibs into table header cells.");
    if (countLines(added.lines) > 1) toast.error(text, { id: "lines-in-header" });
    return;
  }
  if (!(await isPasteWanted(added.lines))) return;
  place.removeSelectedText();
  await listsInCells().add(added, outline, place);
}

/** Lines of an outline. Those of another knowledge base become copies. */
function copiedLinesIn({ entries }: LinePaste, knowledgeBaseId: string): LinesForCell | undefined {
  const { cutId, lines, origin } = readCopied(entries[COPIED_LINES]) ?? {};
  if (!lines || !origin) return undefined;
  if (origin.knowledgeBaseId !== knowledgeBaseId) return { lines: linesFromElsewhere(lines.flat(), origin) };
  return { lines: lines.flat(), cut: cutLines.find(cutId) };
}
