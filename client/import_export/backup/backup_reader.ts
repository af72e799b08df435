import { BlobReader, type FileEntry, Uint8ArrayWriter, ZipReader } from "@zip.js/zip.js/lib/zip-core-native.js";
import type { StoredDocument } from "#client/records/document_fields.ts";

/** All that is stored, under the names that a JSON backup gives it. */
export interface Backup {
  has(name: string): boolean;
  /** The documents of a member, some at a time. None when there is no such member. */
  documents(name: string): AsyncGenerator<StoredDocument[]>;
  allDocuments(name: string): Promise<StoredDocument[]>;
  close(): Promise<unknown>;
}

/** Of either kind: a JSON backup, or one that the application makes every day by itself. */
export async function openBackup(file: Blob): Promise<Backup> {
  const archive = (await isDatabase(file)) ? undefined : await BackupReader.open(file);
  const database = archive ? await archive.readDatabase() : new Uint8Array(await file.arrayBuffer());
  if (!database) return archive!;
  await archive?.close();
  const { DatabaseBackup } = await import("./database_backup.ts");
  const { default: engineAddress } = await import("@journeyapps/wa-sqlite/dist/wa-sqlite.wasm?url");
  return DatabaseBackup.open(database, { locateFile: () => engineAddress });
}

export async function isDatabase(file: Blob): Promise<boolean> {
  return (await file.slice(0, 15).text()) === "SQLite format 3";
}

/** A JSON backup. Its members may be longer than any text can be, so they are read as they come. */
export class BackupReader implements Backup {
  private constructor(
    private readonly reader: ZipReader<unknown>,
    private readonly entries: FileEntry[],
  ) {}

  /** Rejects when the file is no archive. */
  static async open(file: Blob): Promise<BackupReader> {
    const reader = new ZipReader(new BlobReader(file), { useWebWorkers: false, checkSignature: true });
    const entries = await reader.getEntries();
    return new BackupReader(
      reader,
      entries.filter((entry): entry is FileEntry => !entry.directory),
    );
  }

  has(name: string): boolean {
    return findZipEntryByName(this.entries, name) !== undefined;
  }

  async *documents(name: string): AsyncGenerator<StoredDocument[]> {
    const entry = findZipEntryByName(this.entries, name);
    if (!entry) return;
    const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
    const unpacked = entry.getData(writable);
    // Who reads hears of a failure from the stream.
    unpacked.catch(() => {});
    yield* splitDocuments(readable.pipeThrough(new TextDecoderStream() as never));
    await unpacked;
  }

  async allDocuments(name: string): Promise<StoredDocument[]> {
    const all: StoredDocument[] = [];
    for await (const batch of this.documents(name)) all.push(...batch);
    return all;
  }

  get holdsDatabase(): boolean {
    return this.databaseEntry() !== undefined;
  }

  async readDatabase(): Promise<Uint8Array<ArrayBuffer> | undefined> {
    const content = await this.databaseEntry()?.getData(new Uint8ArrayWriter());
    return content as Uint8Array<ArrayBuffer> | undefined;
  }

  private databaseEntry(): FileEntry | undefined {
    // In a JSON backup it is a file of a note.
    if (this.has("zib.json")) return undefined;
    return this.entries.find(({ filename }) => filename.endsWith(".db") && !filename.includes("__MACOSX"));
  }

  /** The files that notes name, by their names. */
  files(): { name: string; read(): Promise<Uint8Array<ArrayBuffer>> }[] {
    return this.entries.flatMap((entry) => {
      const [, name] = /(?:^|\/)files\/([\w-]+(?:\.\w+)?)$/.exec(entry.filename) ?? [];
      const read = async () => (await entry.getData(new Uint8ArrayWriter())) as Uint8Array<ArrayBuffer>;
      return name ? [{ name, read }] : [];
    });
  }

  close(): Promise<void> {
    return this.reader.close();
  }
}

/** Wherever it lies in the archive, but not what one system adds for itself. */
export function findZipEntryByName<E extends { filename: string }>(entries: readonly E[], name: string): E | undefined {
  return entries.find(({ filename }) => {
    const path = filename.split("/");
    return path.at(-1) === name && !path.includes("__MACOSX");
  });
}

const DOCUMENTS_IN_A_BATCH = 500;
const beginning = /^\s*\[|(?<!\\)"docs"\s*:\s*\[/;

/** Cuts the list "docs", or a bare list, into its documents, without ever holding the whole text. */
export async function* splitDocuments(chunks: AsyncIterable<string>): AsyncGenerator<StoredDocument[]> {
  let text = "";
  let hasBegun = false;
  let at = 0;
  let start = 0;
  let depth = 0;
  let isInString = false;
  let batch: StoredDocument[] = [];
  let hasEnded = false;
  for await (const chunk of chunks) {
    // The rest is read all the same: only at its end is known whether the archive is whole.
    if (hasEnded) continue;
    text += chunk;
    if (!hasBegun) {
      const found = beginning.exec(text);
      if (!found) continue;
      hasBegun = true;
      at = found.index + found[0].length;
    }
    for (; at < text.length; at++) {
      const code = text.charCodeAt(at);
      if (isInString) {
        if (code === BACKSLASH) {
          // What it protects may come with the next chunk.
          if (at + 1 === text.length) break;
          at++;
        } else if (code === QUOTE) isInString = false;
      } else if (code === QUOTE) isInString = true;
      else if (code === OPENING_BRACE) {
        if (depth++ === 0) start = at;
      } else if (code === CLOSING_BRACE) {
        if (--depth === 0) batch.push(JSON.parse(text.slice(start, at + 1)));
      } else if (code === CLOSING_BRACKET && depth === 0) {
        hasEnded = true;
        break;
      }
    }
    const used = depth > 0 ? start : at;
    text = text.slice(used);
    at -= used;
    start = 0;
    if (batch.length >= DOCUMENTS_IN_A_BATCH || hasEnded) {
      yield batch;
      batch = [];
    }
  }
  if (!hasEnded) throw new Error("The backup ends too early");
}

const [QUOTE, BACKSLASH, OPENING_BRACE, CLOSING_BRACE, CLOSING_BRACKET] = [...'"\\{}]'].map((sign) =>
  sign.charCodeAt(0),
) as [number, number, number, number, number];
