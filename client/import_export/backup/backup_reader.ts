import { BlobReader, type FileEntry, ZipReader } from "@zip.js/zip.js/lib/zip-core-native.js";
import type { StoredDocument } from "#client/records/document_fields.ts";

/** All that is stored, under the names that a JSON backup gives it. */
export interface Backup {
  has(name: string): boolean;
  /** The documents of a member, some at a time. None when there is no such member. */
  documents(name: string): AsyncGenerator<StoredDocument[]>;
  allDocuments(name: string): Promise<StoredDocument[]>;
  /** The one that was exported with what it needs. Known once the notes are read. */
  readonly exportedDocumentId?: string;
  close(): Promise<unknown>;
}

/** Of any size: nobody has to hold it whole. */
export interface PackedFile {
  size: number;
  unpack(target: WritableStream, options?: { signal?: AbortSignal }): Promise<void>;
}

/** Workers have it. */
declare class FileReaderSync {
  readAsArrayBuffer(file: Blob): ArrayBuffer;
}

/** Of either kind: a JSON backup, or the database of one that the application makes every day by itself. */
export async function openBackup(file: Blob): Promise<Backup> {
  if (!(await isDatabase(file))) return BackupReader.open(file);
  const { DatabaseBackup } = await import("./database_backup.ts");
  const { default: engineAddress } = await import("@journeyapps/wa-sqlite/dist/wa-sqlite.wasm?url");
  const reader = new FileReaderSync();
  const read = (start: number, end: number) => new Uint8Array(reader.readAsArrayBuffer(file.slice(start, end)));
  return DatabaseBackup.open({ size: file.size, read }, { locateFile: () => engineAddress });
}

export async function isDatabase(file: Blob): Promise<boolean> {
  return (await file.slice(0, 15).text()) === "SQLite format 3";
}

/** A JSON backup. Its members may be longer than any text can be, so they are read as they come. */
export class BackupReader implements Backup {
  exportedDocumentId?: string;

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

  /** Files for people, such as our other exports are. */
  hasTextFiles(): boolean {
    return this.entries.some(({ filename }) => /\.(md|markdown|txt)$/i.test(filename));
  }

  async *documents(name: string): AsyncGenerator<StoredDocument[]> {
    const entry = findZipEntryByName(this.entries, name);
    if (!entry) return;
    const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
    const unpacked = entry.getData(writable);
    // Who reads hears of a failure from the stream.
    unpacked.catch(() => {});
    const readHead = (head: string) => {
      if (name === "zib.json") [, this.exportedDocumentId] = /"documentZibToExportId"\s*:\s*"([^"]+)"/.exec(head) ?? [];
    };
    yield* splitDocuments(readable.pipeThrough(new TextDecoderStream() as never), readHead);
    await unpacked;
  }

  async allDocuments(name: string): Promise<StoredDocument[]> {
    const all: StoredDocument[] = [];
    for await (const batch of this.documents(name)) all.push(...batch);
    return all;
  }

  /** That of a daily backup. */
  get database(): PackedFile | undefined {
    // In a JSON backup it is a file of a note.
    if (this.has("zib.json")) return undefined;
    const entry = this.entries.find(({ filename }) => filename.endsWith(".db") && !filename.includes("__MACOSX"));
    return entry && packedFile(entry);
  }

  /** The files that notes name. */
  files(): (PackedFile & { name: string })[] {
    return this.entries.flatMap((entry) => {
      const [, name] = /(?:^|\/)files\/([\w-]+(?:\.\w+)?)$/.exec(entry.filename) ?? [];
      return name ? { name, ...packedFile(entry) } : [];
    });
  }

  close(): Promise<void> {
    return this.reader.close();
  }
}

const packedFile = (entry: FileEntry): PackedFile => ({
  size: entry.uncompressedSize,
  unpack: async (target, options) => void (await entry.getData(target, options)),
});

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
export async function* splitDocuments(
  chunks: AsyncIterable<string>,
  readHead?: (text: string) => void,
): AsyncGenerator<StoredDocument[]> {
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
      readHead?.(text.slice(0, found.index));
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
