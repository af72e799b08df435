import { cropOf } from "#client/editor/images/image_element.ts";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { extensionOf } from "#client/model/files/file_types.ts";
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { isRecord } from "#client/runtime/values/records.ts";
import type { ArchiveFile } from "../export/archive_file.ts";

/**
 * Images of a document that is given away, of which some parts are cut off. Their files go along with those left blank: all that is drawn
 * on them keeps its place, and can be changed.
 */
export class CutImages {
  private readonly cut = new Map<string, ImageElement[]>();
  private readonly whole = new Set<string | undefined>();

  /** Answers the notes without the words that were recognised in such images: they may stand in the part that is cut off. */
  lookIn(notes: readonly StoredDocument[]): StoredDocument[] {
    return notes.map((note) => this.look(note) as StoredDocument);
  }

  /** Nothing where all of the file is seen. */
  async blankedFile(name: string, archive: ArchiveFile, knowledgeBaseId: string): Promise<string | undefined> {
    const images = this.cut.get(name);
    if (!images || this.whole.has(name)) return undefined;
    const file = await (await pictureEditors().ink?.())?.withoutCutParts(images, knowledgeBaseId);
    return file && archive.keepFile(file, extensionOf(file.type)!);
  }

  private look(value: unknown): unknown {
    // Keys that notes are found by have the address among other words.
    if (typeof value === "string") this.whole.add(nameOfStoredFile(value));
    if (Array.isArray(value)) return value.map((part) => this.look(part));
    if (!isRecord(value)) return value;
    const image = value as unknown as ImageElement;
    const name = value.i === RichTextElementKind.IMAGE && cropOf(image) ? nameOfStoredFile(image.url) : undefined;
    if (!name) return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, this.look(part)]));
    this.cut.set(name, [...(this.cut.get(name) ?? []), image]);
    const { textData: _, ...shown } = image;
    return shown;
  }
}
