/*
 * Parses a text or a page into a tree of lines and writes that tree as new notes behind the last
 * child of a note. Both entry points share one path: ask if the options say so, look up the names
 * in the lines, then create the notes from the top down within one write guarantee. The answer
 * holds the ids of the topmost new notes, without those below them.
 */
import { TimeSlices } from "#client/model/time_slices.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { CopiedLine } from "../clipboard/copied_lines.ts";
import { htmlToLineTree } from "../clipboard/html_lines.ts";
import { isPasteWanted } from "../clipboard/pasted_lines.ts";
import { textToLineTree } from "../clipboard/text_lines.ts";
import { namesIn } from "../clipboard/unsettled_text.ts";
import { getZibNotes } from "./zib_notes.ts";

export interface PasteOptions {
  /** Asks the user before it makes very many notes. */
  asks?: boolean;
}

/** Makes lines of a text at the end of a note, whether it is open or not. Nothing when the user has declined. */
export async function pasteInsertText(
  text: string,
  target: ZibObject,
  options?: PasteOptions,
): Promise<readonly string[] | undefined> {
  return insertLines("pasteInsertText", await textToLineTree(text), target, options);
}

export async function pasteInsertHTML(
  html: string,
  target: ZibObject,
  options?: PasteOptions,
): Promise<readonly string[] | undefined> {
  return insertLines("pasteInsertHTML", await htmlToLineTree(html), target, options);
}

async function insertLines(
  name: string,
  lines: readonly CopiedLine[],
  target: ZibObject,
  { asks }: PasteOptions = {},
): Promise<readonly string[] | undefined> {
  if (asks && !(await isPasteWanted(lines))) return undefined;
  const notes = getZibNotes(target.owner);
  // Read before anything is created, so it is the last of the old children. It is undefined when
  // there are none.
  const last = (await target.childrenZibAsync()).at(-1)?._id;
  await notes.findNamed(namesIn(lines));
  const slices = new TimeSlices();
  const create = async (siblings: readonly CopiedLine[], parentId: string, after?: string): Promise<string[]> => {
    const place = { portalId: target._id, parentId, afterId: after };
    // Room is made for all siblings in one go, so places[index] belongs to the sibling at that
    // index.
    const places = siblings.length > 0 ? await notes.makeRoom(place, siblings.length) : [];
    const created: string[] = [];
    for (const [index, { children, kind, ...text }] of siblings.entries()) {
      const zibId = notes.draft(text, { kind });
      // Behind an old last child p, the lines x and y get p and then x as their afterId. The note
      // is created before its children because they name it as their parent.
      await notes.create(zibId, { ...place, afterId: created.at(-1) ?? after, kept: places[index] });
      await create(children, zibId);
      created.push(zibId);
      await slices.pause();
    }
    return created;
  };
  return writeGuarantee(name, () => create(lines, target._id, last));
}
