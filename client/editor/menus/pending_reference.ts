import { createZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import { findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { type RichTextElement, RichTextElementKind, type ZibElement } from "#client/records/rich_text.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { type LinearItem, marksOnTextItem, nextElementId } from "../line/items/items.ts";
import { spliceNodesAtPath } from "../line/items/transforms.ts";
import type { LineEditor } from "../line/line_editor.ts";
import { replaceZibTextLater, withElements } from "../line/zib_text_cache.ts";
import { awaitedNotes } from "../references/awaited_notes.ts";
import type { CaretMenuOptions } from "./caret_menus.ts";

/**
 * Stands in the text from the moment in which a note was chosen until it is known which one, and holds the words meanwhile.
 * The user writes on behind it, perhaps in another line already.
 */
export class PendingReference {
  private readonly _id = generateId();
  private readonly line: LineEditor | undefined;
  private readonly zibId: string | undefined;

  constructor(
    private readonly options: CaretMenuOptions,
    words: string,
  ) {
    const { focus } = options.outline;
    this.line = focus.editor;
    this.zibId = focus.focusedZibId;
    awaitedNotes.set(this._id, words);
    options.lookup.insertReference({ _id: this._id, textOfDeletedZib: [words] });
  }

  async settle(reference: Pick<ZibElement, "_id" | "aliasId">): Promise<void> {
    await this.replace(({ textOfDeletedZib: _, ...element }) => ({ ...element, ...reference }));
    if (reference._id !== this._id) awaitedNotes.delete(this._id);
  }

  async becomeText(text: string): Promise<void> {
    await this.replace((element) => ({ ...marksOnTextItem(element), i: RichTextElementKind.TEXT, text }));
    awaitedNotes.delete(this._id);
  }

  /** Answers its id. The note and the text that refers to it are one step for undo. */
  async makeNote(title: string): Promise<string> {
    const { _id, zibId } = this;
    const { notes, texts, writes } = this.options.outline;
    // The signs that were typed for it are a step before this one.
    await writes.whenIdle();
    const written = this.settle({ _id });
    return writeGuarantee("makeReferencedNote", async () => {
      await written;
      if (zibId) await texts.flush(zibId);
      // It may have been made so shortly before that searches don't know it yet.
      const existing = await findZibWithKey([title], undefined, notes.knowledgeBaseId);
      if (existing) await this.settle({ _id: existing._id });
      else await createZib(notes.knowledgeBaseId, { _id, key: [title] }, WITH_NEW_ID);
      return existing?._id ?? _id;
    })
      .catch(async (error) => {
        // Its words would be gone with the page: no note holds them.
        await this.becomeText(title);
        throw error;
      })
      .finally(() => awaitedNotes.delete(_id));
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
      await replaceZibTextLater(zibId, (written) =>
        withElements(written, (element) => (isThis(element) ? change(element) : element)),
      );
    }
  }
}
