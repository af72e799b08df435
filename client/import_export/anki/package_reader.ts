/*
 * Turns an Anki package into plain records of decks, tags, note types, notes and cards. Opening
 * unpacks the collection, patches its bytes so that the engine can read them, loads it into memory
 * and finds out which of two layouts it has. From then on hasTables decides whether decks, note
 * types and settings come from tables of their own or from JSON in the row of col. The summary
 * covers the whole collection, while notes are read in batches, each starting behind the last id
 * of the one before. Archive and database stay open until close.
 */
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { groupedBy } from "#client/runtime/values/records.ts";
import type { SqlRow } from "#libs/shared/sqlite_wire.ts";
import { type DatabaseInMemory, type EngineSource, openDatabaseInMemory } from "../sqlite/sqlite_file.ts";
import { readDeckOptions, readJsonDeckOptions } from "./deck_options.ts";
import { PackageArchive } from "./package_archive.ts";
import { fieldsOfNote, joinParts, typesOfJoined } from "./package_parts.ts";
import { ProtobufMessage } from "./protobuf.ts";
import type {
  AnkiCard,
  AnkiDeck,
  AnkiDeckOptions,
  AnkiNote,
  AnkiNoteType,
  AnkiPackageSummary,
  AnkiReview,
  CardGroup,
} from "./records.ts";

/** An opened package: what it holds, and its notes in batches. Runs in a worker of its own. */
export class AnkiPackageReader {
  private constructor(
    readonly archive: PackageArchive,
    private readonly database: DatabaseInMemory,
    private readonly collection: SqlRow,
    private readonly hasTables: boolean,
    private readonly isOurs: boolean,
  ) {}

  static async open(file: Blob, engine: EngineSource): Promise<AnkiPackageReader> {
    const archive = await PackageArchive.open(file);
    // Until a reader is returned, no caller can close the archive, so a failure in here has to.
    try {
      // Both patches change the bytes in place and have to come before the engine sees them.
      const content = withoutWriteAhead(withKnownCollation(await archive.readCollection()));
      const database = await openDatabaseInMemory(engine, content);
      const [collection] = await database.all("SELECT * FROM col");
      const tables = await database.all("SELECT name FROM sqlite_master WHERE name = 'notetypes'");
      const hasTables = tables.length > 0;
      // Joining rewrites notes, cards and type ids in the database, so it has to come before they
      // are read. Collections with tables are never joined.
      const isOurs = !hasTables && (await joinParts(database));
      return new AnkiPackageReader(archive, database, collection!, hasTables, isOurs);
    } catch (error) {
      await archive.close();
      throw error;
    }
  }

  /**
   * Cards and notes are grouped by the raw tags column and then spread over the single tags. A
   * group of 5 cards tagged "eu city" adds 5 to each, so the sum over tags can exceed the number
   * of cards.
   */
  async summary(): Promise<AnkiPackageSummary> {
    const groups = await this.readCardGroups();
    const cardCounts = new Map<string, number>();
    const cardCountsByTag = new Map<string, number>();
    const add = (counts: Map<string, number>, key: string, count: number) =>
      counts.set(key, (counts.get(key) ?? 0) + count);
    for (const { deckId, tags, cardCount } of groups) {
      add(cardCounts, deckId, cardCount);
      for (const tag of tags.length > 0 ? tags : [""]) add(cardCountsByTag, tag, cardCount);
    }
    // Starts with the untagged entry, so that it is listed even where every note has a tag.
    const noteCounts = new Map([["", 0]]);
    const rows = await this.database.all("SELECT tags, count(*) AS count FROM notes GROUP BY tags");
    for (const { tags, count } of rows) {
      const list = splitTags(tags as string);
      for (const tag of list.length > 0 ? list : [""]) add(noteCounts, tag, count as number);
    }
    const decks = await this.readDecks();
    // The note count adds up the groups and not the tags, so a note with two tags counts once.
    return {
      decks: decks.map((deck) => ({ ...deck, cardCount: cardCounts.get(deck.id) ?? 0 })).sort(byName),
      tags: [...noteCounts]
        .map(([name, noteCount]) => ({ name, noteCount, cardCount: cardCountsByTag.get(name) ?? 0 }))
        .sort(byName),
      noteTypes: withOwnNames(await this.withCountingFields(await this.readNoteTypes())),
      groups,
      noteCount: rows.reduce((sum, { count }) => sum + (count as number), 0),
      usesFsrs: (await this.readSetting("fsrs")) === true,
    };
  }

  /** The next notes in the order in which they were made, behind the one with the id `after`. None at the end. */
  async readNotes(after: number, limit: number): Promise<AnkiNote[]> {
    const rows = await this.database.all(
      "SELECT id, guid, mid, tags, flds FROM notes WHERE id > ? ORDER BY id LIMIT ?",
      [after, limit],
    );
    const cardsByNote = await this.readCards(rows.map(({ id }) => id as number));
    return rows.map(({ id, guid, mid, tags, flds }) => ({
      id: id as number,
      guid: String(guid),
      noteTypeId: String(mid),
      tags: splitTags(tags as string),
      fieldValues: fieldsOfNote(String(flds)),
      cards: cardsByNote.get(id as number) ?? [],
    }));
  }

  async close(): Promise<void> {
    await this.database.close();
    await this.archive.close();
  }

  /**
   * The ids go in as one JSON text that json_each unfolds, so the size of a batch is not bound by
   * the number of parameters a statement may have.
   */
  private async readCards(noteIds: number[]): Promise<Map<number, AnkiCard[]>> {
    const ids = JSON.stringify(noteIds);
    const cards = await this.database.all(
      "SELECT id, nid, did, ord, type, queue, due, ivl, odue, odid FROM cards WHERE nid IN (SELECT value FROM json_each(?)) ORDER BY nid, ord",
      [ids],
    );
    // Entries with ease 0 record no press of an answer button and are left out. The id is the time
    // of the review, so this order is that of time.
    const reviews = await this.database.all(
      "SELECT id, cid, ease, time, type FROM revlog WHERE cid IN (SELECT id FROM cards WHERE nid IN (SELECT value FROM json_each(?))) AND ease > 0 ORDER BY id",
      [ids],
    );
    const usesFirstScheduler = ((await this.readSetting("schedVer")) ?? 1) === 1 && !this.hasTables;
    const reviewsByCard = groupedBy(reviews, ({ cid }) => cid as number);
    // A negative interval in Anki stands for seconds, so it becomes 0 days.
    const read = (row: SqlRow): AnkiCard => ({
      id: row.id as number,
      // A card that is lent to a filtered deck belongs to another one.
      deckId: String(row.odid || row.did),
      ord: row.ord as number,
      isSuspended: row.queue === -1,
      dueTime: this.dueTimeOf(row),
      interval: Math.max(0, row.ivl as number),
      reviews: (reviewsByCard.get(row.id as number) ?? []).map((review) => reviewOf(review, usesFirstScheduler)),
    });
    return new Map([...groupedBy(cards, ({ nid }) => nid as number)].map(([nid, rows]) => [nid, rows.map(read)]));
  }

  /** Cards in learning are due at a second, others on a day, which is counted from the collection's first. */
  private dueTimeOf({ type, due, odue, odid }: SqlRow): number | undefined {
    // The due value of a new card is its place in the queue and not a time.
    if (type === 0) return undefined;
    // A lent card keeps its real due value in odue; where that is 0, due counts.
    const at = ((odid && odue) || due) as number;
    // Days since the first stay far below a billion, while a present-day time in seconds lies
    // above it. With crt 1000 and due 5 the result is 1,000,000 + 5 × 86,400,000 = 433,000,000.
    return at > 1_000_000_000 ? at * 1000 : (this.collection.crt as number) * 1000 + at * ONE_DAY_MS;
  }

  private async readCardGroups(): Promise<CardGroup[]> {
    // The deck is chosen as in readCards, so a lent card counts for its own deck. The sum of type
    // != 0 counts the cards that are no longer new.
    const rows = await this.database.all(
      `SELECT CASE WHEN odid = 0 THEN did ELSE odid END AS deck, tags, count(*) AS count, sum(type != 0) AS practised
        FROM cards JOIN notes ON notes.id = cards.nid GROUP BY deck, tags`,
    );
    return rows.map(({ deck, tags, count, practised }) => ({
      deckId: String(deck),
      tags: splitTags(tags as string),
      cardCount: count as number,
      withHistory: practised as number,
    }));
  }

  private async readDecks(): Promise<Omit<AnkiDeck, "cardCount">[]> {
    if (this.hasTables) {
      const options = new Map<string, AnkiDeckOptions>();
      for (const { id, name, config } of await this.database.all("SELECT id, name, config FROM deck_config")) {
        options.set(String(id), readDeckOptions(String(name), new ProtobufMessage(bytesOf(config))));
      }
      const rows = await this.database.all("SELECT id, name, kind FROM decks");
      return rows.map(({ id, name, kind }) => {
        // Part 1 of kind belongs to a usual deck and holds the id of its options. Where it is
        // absent, as for a filtered deck, the options with id 1 are taken.
        const [usual] = new ProtobufMessage(bytesOf(kind)).messages(1);
        return { id: String(id), name: deckName(name), options: options.get(String(usual?.number(1) || 1)) };
      });
    }
    const decks = Object.values<{ id: number; name: string; conf?: number }>(this.json("decks"));
    const options = this.json("dconf");
    return decks.map(({ id, name, conf }) => {
      const own = conf === undefined ? undefined : options[conf];
      return { id: String(id), name: deckName(name), options: own && readJsonDeckOptions(own) };
    });
  }

  private async readNoteTypes(): Promise<AnkiNoteType[]> {
    if (!this.hasTables) {
      const types = readNoteTypes(this.json("models"));
      // Joining has moved cloze notes to the type id one higher, so each type has to become two
      // here: 5 gives 5 and 6.
      return this.isOurs ? types.flatMap(typesOfJoined) : types;
    }
    // Sorted by ord, because a value in flds finds its field by position alone.
    const [types, fields, templates] = await Promise.all([
      this.database.all("SELECT id, name, config FROM notetypes"),
      this.database.all("SELECT ntid, name FROM fields ORDER BY ntid, ord"),
      this.database.all("SELECT ntid, config FROM templates ORDER BY ntid, ord"),
    ]);
    return types.map(({ id, name, config }) => {
      const settings = new ProtobufMessage(bytesOf(config));
      const texts = templates.filter(({ ntid }) => ntid === id).map((row) => new ProtobufMessage(bytesOf(row.config)));
      return {
        id: String(id),
        name: String(name),
        isClozeModel: settings.number(1) === 1,
        fieldNames: fields.filter(({ ntid }) => ntid === id).map((field) => String(field.name)),
        templateData: texts.map((template) => ({ front: template.text(1), back: template.text(2) })),
      };
    });
  }

  /**
   * Names pick the candidates, then a pass over all notes, 5000 at a time, strikes out each column
   * with a value other than digits or blanks. A field that is empty in all notes stays.
   */
  private async withCountingFields(types: AnkiNoteType[]): Promise<AnkiNoteType[]> {
    const columns = new Map(
      types.map(({ id, fieldNames }) => [
        id,
        new Set(fieldNames.flatMap((name, i) => (saysItCounts(name) ? [i] : []))),
      ]),
    );
    const hasColumns = [...columns.values()].some(({ size }) => size > 0);
    for (let after = 0; hasColumns; ) {
      const query = "SELECT id, mid, flds FROM notes WHERE id > ? ORDER BY id LIMIT 5000";
      const notes = await this.database.all(query, [after]);
      if (notes.length === 0) break;
      after = notes.at(-1)!.id as number;
      for (const { mid, flds } of notes) {
        const numbers = columns.get(String(mid));
        if (!numbers?.size) continue;
        const values = String(flds).split("\x1f");
        // Deleting from a set during its own loop is allowed in JavaScript. 3199 and an absent
        // value pass, while A1 strikes the column out for good.
        for (const column of numbers) if (!/^\s*\d*\s*$/.test(values[column] ?? "")) numbers.delete(column);
      }
    }
    return types.map((type) => {
      const countingFields = type.fieldNames.filter((_, i) => columns.get(type.id)!.has(i));
      return countingFields.length > 0 ? { ...type, countingFields } : type;
    });
  }

  /**
   * Both layouts hold JSON: one object with all settings, or a row of UTF-8 bytes for each. An
   * absent key gives undefined.
   */
  private async readSetting(key: string): Promise<unknown> {
    if (!this.hasTables) return this.json("conf")[key];
    const [row] = await this.database.all("SELECT val FROM config WHERE KEY = ?", [key]);
    return row && JSON.parse(new TextDecoder().decode(bytesOf(row.val)));
  }

  private json(column: "conf" | "decks" | "dconf" | "models"): Record<string, any> {
    return JSON.parse((this.collection[column] as string) || "{}");
  }
}

/**
 * A space first goes between a small and a capital letter, so WordRank is found by its Rank. The
 * words must stand free of other letters, so Grid does not match by its id.
 */
const saysItCounts = (name: string) =>
  /(?<!\p{L})(index|rank|freq(uency)?|order|id)(?!\p{L})/iu.test(name.replace(/(\p{Ll})(\p{Lu})/gu, "$1 $2"));

/** Where two types had one name, Anki has added a sign like "-02d89" to that of the second. It stays where both are here. */
function withOwnNames(types: AnkiNoteType[]): AnkiNoteType[] {
  // The sign is five hex digits with at least one numeral, so Basic-02d89 becomes Basic but
  // Two-faced stays. Something must stand before it, so no name ends up empty.
  const names = types.map(({ name }) => name.replace(/(?<=.)(-(?=[a-f]*\d)[\da-f]{5})+$/, ""));
  return types.map((type, i) =>
    names.indexOf(names[i]!) === names.lastIndexOf(names[i]!) ? { ...type, name: names[i]! } : type,
  );
}

interface StoredNoteType {
  id: number | string;
  name: string;
  type: number;
  flds: { name: string; ord?: number }[];
  tmpls: { qfmt: string; afmt: string; ord?: number }[];
}

/** As the older forms keep them, by id. */
function readNoteTypes(models: Record<string, StoredNoteType>): AnkiNoteType[] {
  const inOrder = <T extends { ord?: number }>(list: T[]) => list.toSorted((a, b) => (a.ord ?? 0) - (b.ord ?? 0));
  return Object.entries(models).map(([id, { name, type, flds, tmpls }]) => ({
    id,
    name,
    isClozeModel: type === 1,
    fieldNames: inOrder(flds).map((field) => field.name),
    templateData: inOrder(tmpls).map(({ qfmt, afmt }) => ({ front: qfmt, back: afmt })),
  }));
}

/** The first scheduler had three answers for cards in learning: Again, Good, Easy. */
function reviewOf({ id, ease, time, type }: SqlRow, usesFirstScheduler: boolean): AnkiReview {
  const isLearning = type === 0 || type === 2;
  const pressed = Math.min(4, ease as number);
  // With the first scheduler 2 meant Good and 3 Easy in these steps, so they become 3 and 4 on the
  // scale of Again, Hard, Good, Easy. Again stays 1.
  return {
    time: id as number,
    ease: usesFirstScheduler && isLearning && pressed > 1 ? Math.min(4, pressed + 1) : pressed,
    responseTime: time as number,
    isCram: type === 3,
  };
}

/** The column has blanks at both ends. */
const splitTags = (tags: string): string[] => tags.split(/\s+/).filter((tag) => tag !== "");

/**
 * Newer collections part the levels of a deck's name with \x1f; names that already have :: pass
 * unchanged.
 */
const deckName = (name: unknown) => String(name).replaceAll("\x1f", "::");
const byName = (a: { name: string }, b: { name: string }) => a.name.localeCompare(b.name);
const bytesOf = (value: unknown) => (value instanceof Uint8Array ? value : new Uint8Array());

/** Anki leaves its newer collections in a mode that wants a second file beside them. Two bytes of the file's head name it. */
const withoutWriteAhead = (content: Uint8Array<ArrayBuffer>) => content.fill(1, 18, 20);

/** Newer collections sort names in an order of their own, which the engine does not have. It is not needed for reading. */
function withKnownCollation(content: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  // Both texts are 15 bytes long, the second by its closing blank, so nothing else in the file
  // moves.
  const [name, known] = ["COLLATE unicase", "COLLATE nocase "].map((text) => new TextEncoder().encode(text));
  // The search goes by one byte, the c at index 11, and compares the whole text only where it is
  // found. A hit at 100 means a start at 89; a start below 0 matches nothing.
  const rare = name!.length - 1 - 3;
  for (let at = content.indexOf(name![rare]!); at >= 0; at = content.indexOf(name![rare]!, at + 1)) {
    const start = at - rare;
    if (name!.every((byte, i) => content[start + i] === byte)) content.set(known!, start);
  }
  return content;
}
