import { addTaskFromTodoQuickEntry } from "#client/model/todos/quick_entry.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import { type HtmlOptions, htmlToLineTree } from "../../clipboard/html/html_lines.ts";
import { textToLineTree } from "../../clipboard/markdown/text_lines.ts";
import { isPasteWanted } from "../../clipboard/pasted_lines.ts";
import { namesIn } from "../../clipboard/unsettled_text.ts";
import type { NotesPort, Place } from "../notes/notes_port.ts";
import { getZibNotes } from "../notes/zib_notes.ts";

export interface PasteOptions {
  /** Asks the user before it makes very many notes. */
  asks?: boolean;
  /** To-dos take over the dates at their ends, as those that somebody writes in an outline. */
  readsDates?: boolean;
}

export interface CreatedLine {
  zib: ZibObject;
  children: CreatedLine[];
}

/** Nothing when the user has declined. */
export type PasteResult = { textHierarchyArray: readonly CopiedLine[]; createdHierarchy: CreatedLine[] } | undefined;

/** Makes lines of a text at the end of a note, whether it is open or not. */
export async function pasteInsertText(text: string, target: ZibObject, options?: PasteOptions): Promise<PasteResult> {
  return createZibsFromLineTree("pasteInsertText", await textToLineTree(text), target, options);
}

export async function pasteInsertHTML(
  html: string,
  target: ZibObject,
  options?: PasteOptions & HtmlOptions,
): Promise<PasteResult> {
  return createZibsFromLineTree("pasteInsertHTML", await htmlToLineTree(html, options), target, options);
}

/** The first line of the text becomes a new note at the end of the parent, and all others stand below it. */
export async function pasteInsertTextUnderZib(
  text: string,
  parent: ZibObject,
  options?: PasteOptions,
): Promise<PasteResult> {
  const [first = { key: [], children: [] }, ...others] = await textToLineTree(text);
  const lines = [{ ...first, children: [...first.children, ...others] }];
  return createZibsFromLineTree("pasteInsertTextUnderZib", lines, parent, options);
}

/** The user is asked, and names are looked up, before the write begins. */
export async function createZibsFromLineTree(
  name: string,
  lines: readonly CopiedLine[],
  target: ZibObject,
  { asks, readsDates }: PasteOptions = {},
): Promise<PasteResult> {
  if (asks && !(await isPasteWanted(lines))) return undefined;
  const notes = getZibNotes(target.owner);
  const last = (await target.childrenZibAsync()).at(-1)?._id;
  await notes.findNamed(namesIn(lines));
  const place = { portalId: target._id, parentId: target._id, afterId: last };
  return {
    textHierarchyArray: lines,
    createdHierarchy: await writeGuarantee(name, async () => {
      const created = await createLines(notes, lines, place);
      if (readsDates) await takeDates(created);
      return created;
    }),
  };
}

async function takeDates(lines: readonly CreatedLine[]): Promise<void> {
  for (const { zib, children } of lines) {
    if (zib.getTodoStatus() === "Unfinished") await addTaskFromTodoQuickEntry(zib);
    await takeDates(children);
  }
}

/** In a write. What the lines name has been looked up before. */
export async function createLines(
  notes: NotesPort,
  lines: readonly CopiedLine[],
  place: Place,
  /** `zibIds`: for the lines of the first level. */
  { zibIds = [], slices = new TimeSlices() }: { zibIds?: readonly string[]; slices?: TimeSlices } = {},
): Promise<CreatedLine[]> {
  const places = lines.length > 0 ? await notes.makeRoom(place, lines.length) : [];
  const created: CreatedLine[] = [];
  for (const [index, { children, kind, ...text }] of lines.entries()) {
    const zibId = notes.draft(text, { kind, zibId: zibIds[index] });
    const afterId = created.at(-1)?.zib._id ?? place.afterId;
    await notes.create(zibId, { ...place, afterId, kept: places[index] });
    const zib = (await getZibCollection(notes.knowledgeBaseId).findOneAsync(zibId))!;
    const below = { portalId: place.portalId, parentId: zibId };
    created.push({ zib, children: await createLines(notes, children, below, { slices }) });
    // Each line in it would open it again.
    if (kind?.isFolded) await notes.setCollapsed([zibId], place.portalId, true);
    await slices.pause();
  }
  return created;
}
