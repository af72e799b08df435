import type { CardDocument } from "#client/records/card_fields.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { isDeeperThan, isRecord, MOST_FOREIGN_LEVELS } from "#client/runtime/values/records.ts";
import type { Backup } from "./backup_reader.ts";

type Check = (value: any) => boolean;

const isText: Check = (value) => typeof value === "string";
const listOf =
  (isItem: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(isItem);
const isRichText = listOf((item) => isText(item) || isRecord(item));

/** What all code takes for granted. Each field that is there has to pass. */
const checksByMember: Record<string, Record<string, Check>> = {
  "zib.json": {
    _id: isText,
    parent: isText,
    key: isRichText,
    value: isRichText,
    type_parents: isRecord,
    applied_powerups: isRecord,
    powerup_slots: isRecord,
    // Whoever reads them passes over an empty one.
    alias_list: listOf((alias) => alias === null || isRecord(alias)),
  },
  "cards.json": { _id: isText, zibId: isText, cardType: isText, h: listOf(isRecord) },
};
const neededFields: Record<string, string[]> = { "zib.json": ["_id"], "cards.json": ["_id", "zibId", "cardType"] };

function isReadable(document: StoredDocument, member: string): boolean {
  if (isDeeperThan(MOST_FOREIGN_LEVELS, document)) return false;
  const checks = Object.entries(checksByMember[member] ?? {});
  const passes = ([field, check]: [string, Check]) =>
    (document[field] ?? undefined) === undefined || check(document[field]);
  return checks.every(passes) && (neededFields[member] ?? []).every((field) => document[field]);
}

/** Once the times of answers were texts. No scheduler can go on from them, and no exam with such a card be planned. */
function withTimesAsNumbers(document: StoredDocument): StoredDocument {
  const { h: history } = document as Partial<CardDocument>;
  if (!history?.some(({ date }) => typeof date === "string")) return document;
  return { ...document, h: history.map((entry) => ({ ...entry, date: new Date(entry.date).getTime() })) };
}

/** A backup without single records that nothing here could read: they would make all of it useless. */
export class ReadableRecords implements Backup {
  private readonly unreadable = new Map<string, number>();

  constructor(private readonly backup: Backup) {}

  /** Of the members that were read to their ends. */
  get leftOut(): number {
    return [...this.unreadable.values()].reduce((sum, count) => sum + count, 0);
  }

  get exportedDocumentId(): string | undefined {
    return this.backup.exportedDocumentId;
  }

  has(name: string): boolean {
    return this.backup.has(name);
  }

  async *documents(name: string): AsyncGenerator<StoredDocument[]> {
    let leftOut = 0;
    for await (const batch of this.backup.documents(name)) {
      const readable = batch.filter((document) => isReadable(document, name));
      leftOut += batch.length - readable.length;
      yield name === "cards.json" ? readable.map(withTimesAsNumbers) : readable;
    }
    this.unreadable.set(name, leftOut);
  }

  async allDocuments(name: string): Promise<StoredDocument[]> {
    return (await this.backup.allDocuments(name)).filter((document) => isReadable(document, name));
  }

  close(): Promise<unknown> {
    return this.backup.close();
  }
}
