/*
 * Builds an Anki package of any size without going through the writer note by note. The writer
 * only supplies an empty collection with its tables and a note model; the notes, cards and answers
 * are then inserted with SQL, and the database is zipped into the package. The collection file
 * stays in the folder beside it.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { AnkiPackageWriter } from "#client/import_export/anki/package_writer.ts";
import { engineInNode, zipOf } from "#client/import_export/anki/test_packages.ts";

/**
 * Must equal the number of templates in the model, which gets its second one below. The import
 * benchmark also works out its expected counts from it.
 */
export const CARDS_OF_A_NOTE = 2;
export const ANSWERS_OF_A_CARD = 5;
const DAY_MS = 24 * 60 * 60 * 1000;

/** A package in `folder` with notes that are asked from both sides, each card answered some times. Answers its path. */
export async function writePackage(folder: string, deck: string, notes: number): Promise<string> {
  const now = Date.now();
  const collection = path.join(folder, "collection.anki2");
  const writer = await AnkiPackageWriter.open(deck, engineInNode(), now);
  writeFileSync(collection, await writer.finish());
  const database = new Database(collection);
  // The column holds JSON keyed by model id. Only the first model is kept and written back.
  const { models } = database.prepare("SELECT models FROM col").get() as { models: string };
  const [model] = Object.values(JSON.parse(models)) as [{ id: number; tmpls: object[] }];
  // Asks the note from its other side. Its `ord` of 1 is what the second card of each note refers
  // to.
  model.tmpls.push({ name: "Card 2", ord: 1, qfmt: "{{Back}}", afmt: "{{FrontSide}}<hr id=answer>{{Front}}" });
  database.prepare("UPDATE col SET models = ?").run(JSON.stringify({ [model.id]: model }));
  const addNote = database.prepare("INSERT INTO notes VALUES (?, ?, ?, 0, -1, ' bio ', ?, '', 0, 0, '')");
  const addCard = database.prepare(
    "INSERT INTO cards VALUES (?, ?, ?, ?, 0, -1, 2, 2, ?, 30, 2500, 5, 0, 0, 0, 0, 0, '')",
  );
  const addAnswer = database.prepare("INSERT INTO revlog VALUES (?, ?, -1, 3, 30, 10, 2500, 4000, 1)");
  // One transaction for what can be 390,000 inserts at 30,000 notes, instead of a commit for each.
  database.transaction(() => {
    let answers = 0;
    for (let note = 1; note <= notes; note++) {
      const fields = [`What does cell <b>${note}</b> do?`, `It makes protein ${note} &amp; more`];
      // Anki separates the fields of a note with the character 0x1f.
      addNote.run(note, `guid${note}`, model.id, fields.join("\x1f"));
      for (let ord = 0; ord < CARDS_OF_A_NOTE; ord++) {
        // Keeps ids unique across notes: note 1 gets cards 2 and 3, note 2 gets 4 and 5.
        const card = note * CARDS_OF_A_NOTE + ord;
        addCard.run(card, note, model.id, ord, 1 + (card % 60));
        // The id of an answer is its time in milliseconds and must be unique. Answers lie 50, 40,
        // 30, 20 and 10 days back, and the running count shifts each by one more millisecond;
        // 300,000 of them span only five minutes, so the groups never meet.
        for (let i = ANSWERS_OF_A_CARD; i > 0; i--) addAnswer.run(now - i * 10 * DAY_MS + ++answers, card);
      }
    }
  })();
  // Closed before the file is read back into the package.
  database.close();
  const file = path.join(folder, "notes.apkg");
  const members = { "collection.anki2": readFileSync(collection), media: new TextEncoder().encode("{}") };
  writeFileSync(file, new Uint8Array(await (await zipOf(members)).arrayBuffer()));
  return file;
}
