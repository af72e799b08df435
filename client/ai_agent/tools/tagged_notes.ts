import { idTag } from "#client/editor/note_views/shared_notes.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { cellsOfRow, isDefinition } from "#client/model/tables/table_data.ts";
import { isShared, sharedLine, sharedName, sharedText } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { countWords } from "../contexts/context_text.ts";

const NOTES_AT_ONCE = 100;

/**
 * The notes that are tagged with this one: as a list, or as a table with their values where the tag has properties. A tag may have
 * thousands of them, so only those are loaded for which there is room.
 */
export async function describeTagged(
  tag: ZibObject,
  mostWords: number,
): Promise<{ tagged_notes?: string; omitted_tagged_notes?: number }> {
  const ids = [...(await tag.typeChildrenZibIdsAsync())];
  if (ids.length === 0) return {};
  const columns = (await tag.slotsOfThisTagAsync()).filter((column) => isShared(column) && !isDefinition(column));
  const hasColumns = columns.length > 0;
  const rows = hasColumns
    ? [rowOf(["Name", ...columns.map(sharedName)]), rowOf(["---", ...columns.map(() => "---")])]
    : [];
  let left = mostWords - countWords(rows.join("\n"));
  let omitted = 0;
  for (let from = 0; from < ids.length && omitted === 0; ) {
    const next = ids.slice(from, from + NOTES_AT_ONCE);
    // The loop may append more.
    from += next.length;
    for (const note of await getZibCollection(tag.owner).findManyAsync(next)) {
      if (!isShared(note) || note.isPortal()) continue;
      const cells = await cellsOf(note, columns);
      const row = hasColumns ? rowOf(cells) : `- ${cells[0]}`;
      left -= countWords(row);
      if (left < 0) {
        omitted = ids.length - ids.indexOf(note._id);
        break;
      }
      rows.push(row);
      // What is tagged with one of them counts, too. So only that is loaded for which there is room.
      ids.push(...(await note.typeChildrenZibIdsAsync()).filter((id) => !ids.includes(id) && id !== tag._id));
    }
  }
  return { tagged_notes: rows.join("\n"), ...(omitted > 0 && { omitted_tagged_notes: omitted }) };
}

const rowOf = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;

async function cellsOf(note: ZibObject, columns: readonly ZibObject[]): Promise<string[]> {
  const below = columns.length > 0 ? await note.childrenZibAsync() : [];
  await loadReferencedZibs(
    [note, ...below].flatMap((line) => line.getText()),
    note.owner,
  );
  const { cells } = cellsOfRow(note);
  const values = columns.map(async ({ _id }) => {
    const cell = cells.get(_id);
    if (!cell) return "";
    const lines = cell.hasChildren() ? await cell.allDescendantsAsync() : [];
    return [sharedText(cell, cell.value), ...lines.map(sharedLine)].filter(Boolean).join("; ");
  });
  const texts = [`${sharedLine(note)} ${idTag(note._id)}`, ...(await Promise.all(values))];
  return texts.map((text) => text.replace(/\s+/g, " ").replaceAll("|", "\\|"));
}
