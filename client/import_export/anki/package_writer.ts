import { type DatabaseInMemory, type EngineSource, openDatabaseInMemory } from "../sqlite/sqlite_file.ts";

export interface AnkiNoteToWrite {
  /** Names it for good: the same card, exported again, is the same note there. */
  guid: string;
  front: string;
  back: string;
  tags: readonly string[];
  part?: PartOfNote;
}

/** Anki practises each card as a note of its own. Read back here, those of one note are one again: see `package_parts.ts`. */
export interface PartOfNote {
  of: string;
  /** Which of its cards. */
  ord: number;
  /** The whole text with the signs of all its clozes. */
  text?: string;
}

/** The same in each package: Anki changes a note that it knows only where it is still of the same type. The next number is taken, too. */
const NOTE_TYPE_ID = 1_600_000_000_000;
const CARD_STYLE =
  ".card {\n font-family: arial;\n font-size: 20px;\n text-align: left;\n color: black;\n background-color: white;\n}\n";

/** Writes the collection of a package in the form that every version reads. */
export class AnkiPackageWriter {
  private count = 0;

  private constructor(
    private readonly database: DatabaseInMemory,
    /** Also begins the ids, which are times in milliseconds. */
    private readonly now: number,
  ) {}

  static async open(deckName: string, engine: EngineSource, now = Date.now()): Promise<AnkiPackageWriter> {
    const database = await openDatabaseInMemory(engine);
    await database.run(SCHEMA);
    const seconds = Math.floor(now / 1000);
    const values = [seconds, now, now, ...settings(deckName, now).map((part) => JSON.stringify(part))];
    await database.all("INSERT INTO col VALUES (1, ?, ?, ?, 11, 0, 0, 0, ?, ?, ?, ?, '{}')", values);
    await database.run("BEGIN");
    return new AnkiPackageWriter(database, now);
  }

  async add({ guid, front, back, tags, part }: AnkiNoteToWrite): Promise<void> {
    const id = this.now + ++this.count;
    const seconds = Math.floor(this.now / 1000);
    const tagText = tags.length > 0 ? ` ${tags.join(" ")} ` : "";
    const plain = front.replace(/<[^>]*>/g, "").trim();
    await this.database.all("INSERT INTO notes VALUES (?, ?, ?, ?, -1, ?, ?, ?, ?, 0, ?)", [
      id,
      guid,
      NOTE_TYPE_ID,
      seconds,
      tagText,
      `${front}\x1f${back}`,
      plain,
      await checksum(plain),
      part ? JSON.stringify(part) : "",
    ]);
    await this.database.all("INSERT INTO cards VALUES (?, ?, ?, 0, ?, -1, 0, 0, ?, 0, 0, 0, 0, 0, 0, 0, 0, '')", [
      id,
      id,
      this.now,
      seconds,
      this.count,
    ]);
  }

  async finish(): Promise<Uint8Array<ArrayBuffer>> {
    await this.database.run("COMMIT");
    const content = this.database.bytes();
    await this.database.close();
    return content;
  }
}

/** Anki looks for notes that begin alike by it. */
async function checksum(text: string): Promise<number> {
  const hash = await crypto.subtle.digest("SHA-1", new TextEncoder().encode(text));
  return new DataView(hash).getUint32(0);
}

/** conf, models, decks and dconf. */
function settings(name: string, id: number): object[] {
  const mod = Math.floor(id / 1000);
  const field = (fieldName: string, ord: number) => ({
    name: fieldName,
    ord,
    sticky: false,
    rtl: false,
    font: "Arial",
    size: 20,
    media: [],
  });
  const template = {
    name: "Card 1",
    ord: 0,
    qfmt: "{{Front}}",
    afmt: '{{FrontSide}}\n\n<hr id="answer">\n\n{{Back}}',
    did: null,
    bqfmt: "",
    bafmt: "",
  };
  const model = {
    id: NOTE_TYPE_ID,
    // All packages share it, and their notes have its name as a tag.
    name: "Kessaro",
    type: 0,
    mod,
    usn: -1,
    sortf: 0,
    did: id,
    tmpls: [template],
    flds: [field("Front", 0), field("Back", 1)],
    css: CARD_STYLE,
    latexPre:
      "\\documentclass[12pt]{article}\n\\special{papersize=3in,5in}\n\\usepackage{amssymb,amsmath}\n\\pagestyle{empty}\n\\setlength{\\parindent}{0in}\n\\begin{document}\n",
    latexPost: "\\end{document}",
    req: [[0, "all", [0]]],
    tags: [],
    vers: [],
  };
  const deck = (deckId: number, deckName: string) => ({
    id: deckId,
    name: deckName,
    conf: 1,
    mod,
    usn: -1,
    desc: "",
    dyn: 0,
    collapsed: false,
    extendNew: 10,
    extendRev: 50,
    newToday: [0, 0],
    revToday: [0, 0],
    lrnToday: [0, 0],
    timeToday: [0, 0],
  });
  const options = {
    id: 1,
    name: "Default",
    mod: 0,
    usn: 0,
    maxTaken: 60,
    timer: 0,
    autoplay: true,
    replayq: true,
    new: { bury: true, delays: [1, 10], initialFactor: 2500, ints: [1, 4, 7], order: 1, perDay: 20, separate: true },
    rev: { bury: true, ease4: 1.3, fuzz: 0.05, ivlFct: 1, maxIvl: 36500, minSpace: 1, perDay: 100 },
    lapse: { delays: [10], leechAction: 0, leechFails: 8, minInt: 1, mult: 0 },
  };
  const conf = { curDeck: id, activeDecks: [id], curModel: String(NOTE_TYPE_ID), nextPos: 1, schedVer: 2 };
  return [conf, { [NOTE_TYPE_ID]: model }, { 1: deck(1, "Default"), [id]: deck(id, name) }, { 1: options }];
}

const SCHEMA = `
  CREATE TABLE col (id integer PRIMARY KEY, crt integer NOT NULL, mod integer NOT NULL, scm integer NOT NULL, ver integer NOT NULL,
    dty integer NOT NULL, usn integer NOT NULL, ls integer NOT NULL, conf text NOT NULL, models text NOT NULL, decks text NOT NULL,
    dconf text NOT NULL, tags text NOT NULL);
  CREATE TABLE notes (id integer PRIMARY KEY, guid text NOT NULL, mid integer NOT NULL, mod integer NOT NULL, usn integer NOT NULL,
    tags text NOT NULL, flds text NOT NULL, sfld integer NOT NULL, csum integer NOT NULL, flags integer NOT NULL, data text NOT NULL);
  CREATE TABLE cards (id integer PRIMARY KEY, nid integer NOT NULL, did integer NOT NULL, ord integer NOT NULL, mod integer NOT NULL,
    usn integer NOT NULL, type integer NOT NULL, queue integer NOT NULL, due integer NOT NULL, ivl integer NOT NULL,
    factor integer NOT NULL, reps integer NOT NULL, lapses integer NOT NULL, left integer NOT NULL, odue integer NOT NULL,
    odid integer NOT NULL, flags integer NOT NULL, data text NOT NULL);
  CREATE TABLE revlog (id integer PRIMARY KEY, cid integer NOT NULL, usn integer NOT NULL, ease integer NOT NULL, ivl integer NOT NULL,
    lastIvl integer NOT NULL, factor integer NOT NULL, time integer NOT NULL, type integer NOT NULL);
  CREATE TABLE graves (usn integer NOT NULL, oid integer NOT NULL, type integer NOT NULL);
  CREATE INDEX ix_notes_usn ON notes (usn);
  CREATE INDEX ix_cards_usn ON cards (usn);
  CREATE INDEX ix_revlog_usn ON revlog (usn);
  CREATE INDEX ix_cards_nid ON cards (nid);
  CREATE INDEX ix_cards_sched ON cards (did, queue, due);
  CREATE INDEX ix_revlog_cid ON revlog (cid);
  CREATE INDEX ix_notes_csum ON notes (csum);
`;
