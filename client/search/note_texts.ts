import { withoutReadings } from "#client/model/rich_text/readings.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type ZibAlias, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { jsonPath } from "#client/storage/local_store/property_expression.ts";
import type { SqlClient } from "#client/storage/local_store/sql_client.ts";
import { REFERENCE_END, REFERENCE_START } from "./stored_rows.ts";

export interface StoredNote {
  id: string;
  x: number;
  key: RichText;
  value: RichText;
  aliases: readonly ZibAlias[];
  /** Names to be found by that are never shown. */
  hiddenNames: readonly RichText[];
  created: number;
}

/** References to references to …: nobody reads further. */
const DEEPEST_REFERENCE = 5;
/** Names within names, in one text. Thirty notes that all name each other would keep the worker busy for hours. */
const MOST_NAMES = 500;
const MAX_KEPT = 50_000;

const { ALIASES, CREATED_AT, KEY, SEARCH_ALIASES, VALUE } = ZibFieldKeys;
const fields = `json_extract(doc, ${[KEY, VALUE, ALIASES, SEARCH_ALIASES, CREATED_AT].map(jsonPath).join(", ")})`;

type NoteColumn = "_id" | typeof X_NUMBER_ID;

/** Reads texts of notes from their stored rows: through the collection, a million notes would fill the memory. */
export class NoteTexts {
  private readonly byId = new Map<string, StoredNote | undefined>();
  private readonly byNumber = new Map<number, StoredNote>();

  constructor(private readonly db: SqlClient) {}

  /** Reads the notes anew, and whatever is needed to write out their texts. Those that are gone have no entry. */
  async read(
    column: NoteColumn,
    keys: readonly (string | number)[],
    ancestorsOf: (x: number) => readonly number[],
  ): Promise<StoredNote[]> {
    if (this.byId.size > MAX_KEPT) this.forgetAll();
    const notes = await this.load(column, keys);
    const above = [...new Set(notes.flatMap(({ x }) => ancestorsOf(x)))].filter((x) => !this.byNumber.has(x));
    let loaded = [...notes, ...(await this.load(X_NUMBER_ID, above))];
    const inValues = notes.flatMap(({ value }) => RichTextStore.getZibIdsFromRichText(value));
    for (let depth = 0; depth < DEEPEST_REFERENCE && loaded.length > 0; depth++) {
      const named = loaded.flatMap(({ key }) => RichTextStore.getZibIdsFromRichText(key));
      const missing = new Set([...named, ...(depth === 0 ? inValues : [])].filter((id) => !this.byId.has(id)));
      loaded = await this.load("_id", [...missing]);
    }
    return notes;
  }

  keyOf(x: number): string {
    return this.textOf(this.byNumber.get(x)?.key);
  }

  /** The text as people read it, with marks around what references say. */
  textOf(richText: RichText | undefined): string {
    const names = { written: 0 };
    let text = "";
    for (const item of richText ?? []) {
      const words = this.textOfItem(item, [], names);
      if (!RichTextStore.isRichTextZibReferenceItem(item)) text += words;
      // Behind a quotation a pin leads to the same words in their source.
      else if (words && !(item.pin && text.includes(words))) text += REFERENCE_START + words + REFERENCE_END;
    }
    return text.trim();
  }

  private textOfItem(item: RichText[number], within: readonly string[], names: { written: number }): string {
    if (!RichTextStore.isRichTextZibReferenceItem(item)) {
      return RichTextStore.toString([item], { replaceImagesWithOCRText: true, excludeAudio: true });
    }
    const isInName = within.length > 0;
    if (isInName && (within.length > DEEPEST_REFERENCE || ++names.written > MOST_NAMES)) return "";
    if (within.includes(item._id)) return "";
    const note = this.byId.get(item._id);
    const alias = note?.aliases.find(({ aliasId }) => aliasId === item.aliasId)?.alias;
    const shown = alias ?? note?.key ?? item.textOfDeletedZib ?? [];
    if (typeof shown === "string") return shown;
    return shown.map((inner) => this.textOfItem(inner, [...within, item._id], names)).join("");
  }

  private async load(column: NoteColumn, keys: readonly (string | number)[]): Promise<StoredNote[]> {
    if (keys.length === 0) return [];
    const text = `SELECT _id, ${X_NUMBER_ID}, ${fields} AS fields FROM quanta WHERE ${column} IN (SELECT value FROM json_each(?))`;
    const query = { text, values: [JSON.stringify(keys)] };
    const [rows] = await this.db.run({ type: "usual", values: [query] });
    const notes = rows.map((row): StoredNote => {
      const values: unknown[] = JSON.parse(row.fields as string);
      const [key, value, aliases, hidden] = values.map(listIn);
      const created = values.at(-1);
      // Between the words of a phrase, readings would hide it.
      const asWritten = [key, value].flatMap((text) => {
        const plain = withoutReadings(text);
        return plain.length < text.length ? [plain] : [];
      });
      return {
        id: row._id as string,
        x: row[X_NUMBER_ID] as number,
        key,
        value,
        aliases: aliases.filter((entry) => entry && typeof entry.aliasId === "string"),
        hiddenNames: [...hidden.flatMap((entry) => (Array.isArray(entry?.r) ? [entry.r] : [])), ...asWritten],
        created: typeof created === "number" ? created : 0,
      };
    });
    if (column === "_id") for (const id of keys) this.byId.set(id as string, undefined);
    for (const note of notes) {
      this.byId.set(note.id, note);
      this.byNumber.set(note.x, note);
    }
    return notes;
  }

  forgetAll(): void {
    this.byId.clear();
    this.byNumber.clear();
  }
}

/** Records from elsewhere may hold anything. */
function listIn(value: unknown): any[] {
  return Array.isArray(value) ? value : typeof value === "string" ? [value] : [];
}
