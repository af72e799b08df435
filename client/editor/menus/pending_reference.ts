import { createZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import { findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { type RichTextElement, RichTextElementKind, type ZibElement } from "#client/records/rich_text.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { Lookup } from "../line/input/inline_lookup.ts";
import { type LinearItem, marksOnTextItem, nextElementId } from "../line/items/items.ts";
import { spliceNodesAtPath } from "../line/items/transforms.ts";
import type { LineEditor } from "../line/line_editor.ts";
import { replaceZibText, withElements } from "../line/zib_text_cache.ts";
import { awaitedNotes } from "../references/awaited_notes.ts";
import type { TextMenuOptions } from "./caret_menus.ts";

/** A note to refer to, or ordinary text. */
type Settled = Pick<ZibElement, "_id" | "aliasId"> | string;

/** That of the cell where one writes in a table. */
export function noteAtCaret({ focus }: TextMenuOptions["outline"]): string | undefined {
  return focus.editor?.inputs.place?.text?.noteId() ?? focus.focusedZibId;
}

/**
 * Stands in the text from the moment in which a note was chosen until it is known which one, and holds the words meanwhile.
 * The user writes on behind it, perhaps in another line already.
 */
export class PendingReference {
  private readonly _id = generateId();
  private readonly line: LineEditor | undefined;
  private readonly zibId: string | undefined;
  private readonly typed: string;

  /** `known`: the hit, where the list shows it already. */
  constructor(
    private readonly options: TextMenuOptions,
    { query, trigger }: Lookup,
    known?: { text: string },
  ) {
    const { focus } = options.outline;
    const { selectedWords } = options.lookup;
    const words = selectedWords ?? known?.text ?? query;
    this.typed = selectedWords ?? trigger + query;
    this.line = focus.editor;
    awaitedNotes.set(this._id, words);
    options.lookup.insertReference({ _id: this._id, textOfDeletedZib: [words] });
    // An empty cell of a table has its note from these words on.
    this.zibId = noteAtCaret(options.outline);
  }

  /**
   * In its turn among the edits, once `found` has resolved: undo and closing the window wait for it. `refer` may write, in the same
   * step for undo. When it answers nothing, what was typed stands there again.
   */
  async settle<T>(found: Promise<T>, refer: (found: T) => Promise<Settled | undefined>): Promise<void> {
    const { texts, writes } = this.options.outline;
    const write = async () => {
      await this.become((await refer(await found)) ?? this.typed);
      if (this.zibId) await texts.flush(this.zibId);
    };
    const giveUp = async (error: unknown) => {
      // Its words would be gone with the page: no note holds them.
      await this.become(this.typed);
      throw error;
    };
    await writes.add(
      "insertReference",
      () => write().catch(giveUp),
      () => Promise.allSettled([found]),
    );
  }

  async become(settled: Settled): Promise<void> {
    await this.replace(({ textOfDeletedZib: _, ...element }) =>
      typeof settled === "string"
        ? { ...marksOnTextItem(element), i: RichTextElementKind.TEXT, text: settled }
        : { ...element, ...settled },
    );
    awaitedNotes.delete(this._id);
  }

  /** The one with this title, or a new one. To be used in `refer`. */
  async getOrCreateNote(title: string): Promise<string> {
    const { _id, options } = this;
    const { knowledgeBaseId } = options.outline.notes;
    // It may have been made so shortly before that searches don't know it yet.
    const existing = await findZibWithKey([title], undefined, knowledgeBaseId);
    if (!existing) await createZib(knowledgeBaseId, { _id, key: [title] }, WITH_NEW_ID);
    return existing?._id ?? _id;
  }

  private async replace(change: (element: ZibElement) => RichTextElement): Promise<void> {
    const { line, options, zibId, _id } = this;
    const isThis = (item: LinearItem | RichTextElement | undefined): item is ZibElement & LinearItem =>
      item?.i === RichTextElementKind.ZIB && item._id === _id;
    if (line && options.outline.focus.editor === line) {
      line.endCurrentActiveComposition();
      const { text } = line.core;
      const path = text.findIndex(isThis);
      const item = text[path];
      // The user has taken it back meanwhile.
      if (!isThis(item)) return;
      const changed = change(item);
      // A text is drawn in another way.
      const elementId = changed.i === item.i ? item.elementId : nextElementId();
      spliceNodesAtPath(line.core, path, [{ ...changed, elementId }], 1);
    } else if (zibId) {
      await replaceZibText(zibId, (written) =>
        withElements(written, (element) => (isThis(element) ? change(element) : element)),
      );
    }
  }
}
