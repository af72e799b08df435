/*
 * Puts new tables into an outline and sets the caret in their first cell. A blank table, one of a
 * chosen tag and one from pasted rows differ in the function that makes the table's note; `insert`
 * takes that function, finds the place, runs it within the outline's writes, waits for the outline
 * to catch up and then moves the focus. Pasted rows are settled before that, so names and files
 * are looked up outside the write.
 */
import { bringFiles, linesFromElsewhere } from "#client/editor/clipboard/foreign_lines.ts";
import type { HtmlTable } from "#client/editor/clipboard/html/html_tables.ts";
import { makeTable } from "#client/editor/clipboard/line_writing.ts";
import { namesIn } from "#client/editor/clipboard/unsettled_text.ts";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { keepWebImagesOfTable } from "#client/editor/images/web_images.ts";
import { sliceItems } from "#client/editor/line/items/points.ts";
import type { LinePaste } from "#client/editor/line/line_inputs.ts";
import { makeBelowLine } from "#client/editor/outline/editing/portal_lines.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import { COPIED_TABLE, readCopied } from "#client/editor/outline/pasting/line_clipboard.ts";
import { createBlankTable, createTableOfTag, type TableRowText } from "#client/model/tables/new_tables.ts";
import { getTableData, loadTableData, rowsOfTable } from "#client/model/tables/table_data.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { keyOfPlace } from "./cell_places.ts";
import { chooseTag } from "./note_question.ts";

/** In place of an empty line, which then stands behind it to write on; else below the line. The caret goes into its first cell. */
export async function insertTable(lookup: CommandLookup, kind: "simple" | "tag"): Promise<void> {
  // The last argument is true for "simple" and false for "tag"; the rest of the path is the same
  // for both.
  await insert(lookup, (parent, position) => createBlankTable(parent, position, kind === "simple"));
  void recordUsage(kind === "simple" ? Trackables.createSimpleTable : Trackables.createAdvancedTable);
  void recordUsage(Trackables.createTableBlank);
}

/** Asks for the tag at once. */
export async function insertTableOfTag(lookup: CommandLookup): Promise<void> {
  // Without a text element there is no rectangle to open the question at, so `tag` stays undefined
  // and nothing is inserted.
  const anchor = lookup.textElement?.getBoundingClientRect();
  const tag = anchor && (await chooseTag(anchor));
  if (!tag) return;
  // Keys are held only from here on: while the question was open, they belonged to its search
  // field.
  await holdingKeys(() => insert(lookup, (parent, position) => createTableOfTag(parent, position, tag)));
  void recordUsage(Trackables.createAdvancedTable);
  void recordUsage(Trackables.createTableExisting);
}

export async function insertPastedTable(
  { rows, copiedId }: HtmlTable,
  { controller }: OutlineOnScreen,
  entries: LinePaste["entries"],
): Promise<void> {
  const { knowledgeBaseId } = controller.notes;
  // Rows from the copied entry win over those read from HTML, which serve when the entry is
  // missing or holds no table.
  const table = (await copiedRows(entries[COPIED_TABLE], knowledgeBaseId)) ?? rows;
  // `namesIn` walks lines, so the table is wrapped in a single line with an empty key.
  await controller.notes.findNamed(namesIn([{ key: [], kind: { table }, children: [] }]));
  await insert(new CommandLookup(controller), async (parent, position) => {
    const made = await createChildZib(parent, {}, position);
    await makeTable(made, table, { tableId: copiedId });
    // Not awaited, so the caret needn't wait for images.
    void keepWebImagesOfTable(made);
    return made;
  });
}

/** With all that a page knows nothing of. */
async function copiedRows(
  json: string | undefined,
  knowledgeBaseId: string,
): Promise<readonly TableRowText[] | undefined> {
  // An unreadable entry gives no lines and no origin, which ends in undefined and so in the HTML
  // rows.
  const { lines = [], origin } = readCopied(json) ?? {};
  // Its name may stand above it.
  const line = lines.flat().find(({ kind }) => kind?.table);
  // A table from the same knowledge base is used as it stands; only one from another base has its
  // files brought over and its line converted.
  if (!line || !origin || origin.knowledgeBaseId === knowledgeBaseId) return line?.kind?.table;
  await bringFiles([line], origin, knowledgeBaseId);
  return linesFromElsewhere([line], origin)[0]?.kind?.table;
}

const LONGEST_WAIT_MS = 3000;

const { SIMPLE_TABLE_SHOW_HEADER_ROW } = ZibFieldKeys;

/**
 * Makes the table's note as a child of `parent` at `position` and returns it, filled as far as the
 * caret needs.
 */
type MakeTable = (parent: ZibObject, position: number) => Promise<ZibObject>;

async function insert(lookup: CommandLookup, make: MakeTable): Promise<void> {
  // The caret is read before the first await, so that it counts where it stood when the command
  // ran.
  const isAnswer = isBehindDelimiter(lookup);
  await lookup.settle();
  const outline = lookup.outline!;
  // Like all that is pasted, it comes behind the last of the selected lines.
  const line = lookup.nodes.at(-1);
  const zib = lookup.findZib(line?.zibId);
  if (!zib || !line) return;
  const table = await outline.writes.addAtOnce("insertTable", async () => {
    if (isAnswer) {
      // Behind a delimiter the table goes last among the note's children: with three of them, it
      // gets position 3.
      const answer = await make(zib, zib.numChildren());
      // What stood behind the delimiter becomes an answer of its own.
      await answer.setIsCardItem(true);
      return answer;
    }
    return makeBelowLine(zib, line, make);
  });
  if (!table) return;
  // The order matters: the node below exists only once the outline has taken in the new note, and
  // columns and rows can be read only after the table's data is loaded.
  await outline.sync.whenDone();
  await loadTableData(table);
  const tag = await table.getTagForSearchPortalAsync();
  const node = outline.getNodeForZibAndPortal(table._id, line.portalId);
  const [column] = getTableData(table)?.visible ?? [];
  // A shown header row is the row of the tag itself, so the first cell is found under the tag's
  // id; otherwise it lies in the first data row.
  const rowId = table[SIMPLE_TABLE_SHOW_HEADER_ROW] ? tag?._id : rowsOfTable(table)[0];
  // The table is already made at this point; only the caret is left where it was.
  if (!node || !column || !rowId) return;
  const text = { type: FocusPropsType.Text, anchor: 0 } as const;
  outline.focus.focusInBlock(node, keyOfPlace({ rowId, columnId: column._id }), text);
  // What draws tables may still be loading.
  for (const deadline = Date.now() + LONGEST_WAIT_MS; !outline.focus.editor && Date.now() < deadline; ) await sleep(10);
}

/**
 * Only what stands before the caret counts: at offset 0 the slice is empty and the answer is
 * false, even if a delimiter follows. Without a caret it is false too.
 */
function isBehindDelimiter({ line }: CommandLookup): boolean {
  const caret = line?.core.selectionOffsets()?.focus;
  return (
    caret !== undefined &&
    sliceItems(line!.core.text, 0, caret).some(({ i }) => i === RichTextElementKind.CARD_DELIMITER)
  );
}
