import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { compress, init } from "@bokuweb/zstd-wasm";
import { BlobReader, BlobWriter, Uint8ArrayReader, ZipReader, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js";
import { openDatabaseInMemory } from "../sqlite/sqlite_file.ts";

const require = createRequire(import.meta.url);

/** For tests in Node. */
export const engineInNode = () => ({
  wasmBinary: new Uint8Array(readFileSync(require.resolve("@journeyapps/wa-sqlite/dist/wa-sqlite.wasm"))),
});

/**
 * As a public tool wrote it: the oldest form. In the deck "Geo::Capitals" it has the cards "Capital of France?", with a picture, a
 * sound and the tags "eu" and "city", and "Capital of Peru?". The picture's name is spelled in another way than on the card.
 */
export const oldestPackage = () => readFileSync(path.join(import.meta.dirname, "oldest_form.apkg"));

export async function zipOf(members: Record<string, Uint8Array>): Promise<Blob> {
  const writer = new ZipWriter(new BlobWriter("application/zip"), { useWebWorkers: false });
  for (const [name, content] of Object.entries(members)) await writer.add(name, new Uint8ArrayReader(content));
  return writer.close();
}

export async function membersOf(archive: Blob): Promise<string[]> {
  return (await new ZipReader(new BlobReader(archive)).getEntries()).map(({ filename }) => filename).sort();
}

type Field = [number: number, value: number | string | Uint8Array | { float: number }];

/** A message as newer collections hold them. */
export function message(...fields: Field[]): Uint8Array {
  const bytes: number[] = [];
  const varint = (value: number) => {
    for (let rest = BigInt(value); ; rest >>= 7n) {
      bytes.push(Number(rest & 127n) | (rest > 127n ? 128 : 0));
      if (rest <= 127n) return;
    }
  };
  for (const [number, value] of fields) {
    if (typeof value === "number") {
      varint(number * 8);
      varint(value);
    } else if (typeof value === "object" && "float" in value) {
      varint(number * 8 + 5);
      bytes.push(...new Uint8Array(new Float32Array([value.float]).buffer));
    } else {
      const content = typeof value === "string" ? new TextEncoder().encode(value) : value;
      varint(number * 8 + 2);
      varint(content.length);
      bytes.push(...content);
    }
  }
  return new Uint8Array(bytes);
}

/** The current form, written after its published schema. `sql` fills the tables; `?` stands for the messages, in order. */
export async function currentPackage(
  rows: Record<string, unknown[][]>,
  media: Record<string, string> = {},
): Promise<Blob> {
  await init();
  const database = await openDatabaseInMemory(engineInNode());
  await database.run(CURRENT_SCHEMA);
  for (const [table, list] of Object.entries(rows)) {
    for (const values of list) {
      await database.all(`INSERT INTO ${table} VALUES (${values.map(() => "?").join(",")})`, values as never);
    }
  }
  // Anki writes ahead, and the head of the file says so.
  const collection = withUnicodeCollation(database.bytes()).fill(2, 18, 20);
  const packed = (content: Uint8Array) => compress(content, 3) as Uint8Array;
  const names = Object.keys(media);
  return zipOf({
    meta: message([1, 3]),
    "collection.anki21b": packed(collection),
    // What an older version would show.
    "collection.anki2": new TextEncoder().encode("not for us"),
    media: packed(message(...names.map((name): Field => [1, message([1, name])]))),
    ...Object.fromEntries(names.map((name, i) => [i, packed(new TextEncoder().encode(media[name]))])),
  });
}

function withUnicodeCollation(content: Uint8Array): Uint8Array {
  const text = Buffer.from(content);
  for (let at = text.indexOf("COLLATE nocase "); at >= 0; at = text.indexOf("COLLATE nocase ", at)) {
    text.write("COLLATE unicase", at);
  }
  return text;
}

const CURRENT_SCHEMA = `
  CREATE TABLE col (id integer PRIMARY KEY, crt integer, conf text, models text, decks text, dconf text);
  CREATE TABLE notes (id integer PRIMARY KEY, guid text, mid integer, tags text, flds text);
  CREATE TABLE cards (id integer PRIMARY KEY, nid integer, did integer, ord integer, type integer, queue integer,
    due integer, ivl integer, odue integer, odid integer);
  CREATE TABLE revlog (id integer PRIMARY KEY, cid integer, ease integer, time integer, type integer);
  CREATE TABLE notetypes (id integer PRIMARY KEY, name text NOT NULL COLLATE nocase , config blob);
  CREATE TABLE fields (ntid integer, ord integer, name text NOT NULL COLLATE nocase , config blob, PRIMARY KEY (ntid, ord)) WITHOUT rowid;
  CREATE TABLE templates (ntid integer, ord integer, name text NOT NULL COLLATE nocase , config blob, PRIMARY KEY (ntid, ord)) WITHOUT rowid;
  CREATE TABLE decks (id integer PRIMARY KEY, name text NOT NULL COLLATE nocase , kind blob);
  CREATE TABLE deck_config (id integer PRIMARY KEY, name text NOT NULL COLLATE nocase , config blob);
  CREATE TABLE config (KEY text NOT NULL PRIMARY KEY, val blob) WITHOUT rowid;
  CREATE UNIQUE INDEX idx_decks_name ON decks (name);
`;
