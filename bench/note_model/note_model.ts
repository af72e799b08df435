import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import { Application } from "../../e2e/application.ts";
import type { BenchRun, Result } from "../measurement.ts";
import { measureReading, removeDocument, tagLines } from "./in_window.ts";

const NOTES = 50_000;
const TAGGED = 5000;
/** The same work through the model may take so many times what a bare loop over the same rows takes. */
const WRITE_FACTOR = 100;

/** Operations on many notes in the window of a running application, which writes them to the disk behind it. */
export async function measureNoteModel(run: BenchRun): Promise<Result[]> {
  const { homeFolder, folder, longDocuments } = await run.knowledgeBase(Math.min(run.notes, NOTES));
  const [list, outline] = longDocuments;
  const database = new Database(path.join(folder, "kessaro.db"), { readonly: true });
  const rowsBelow = database.prepare(
    `WITH RECURSIVE below(id) AS (VALUES (?) UNION SELECT _id FROM quanta, below WHERE doc ->> 'parent' = below.id)
     SELECT _id, doc FROM quanta WHERE _id IN below`,
  );
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const page = await application.window();
    await page.waitForFunction(() => "Zib" in globalThis);
    run.say("operations on many notes");
    const bare = timeBareWrites(rowsBelow.all(outline!.id) as Row[]);
    const reading = await page.evaluate(measureReading, list!.id);
    const lines = reading.children.toLocaleString("en");
    const tagging = await page.evaluate(tagLines, { documentId: list!.id, count: TAGGED });
    const removal = await page.evaluate(removeDocument, outline!.id);
    const startedAt = Date.now();
    while (rowsBelow.all(outline!.id).length > 0) await sleep(50);
    const toDisk = removal + Date.now() - startedAt;
    return [
      { what: "a million reads of a field", unit: "ms", ours: reading.field, baseline: reading.plainField },
      { what: `${lines} children in order`, unit: "ms", ours: reading.again, baseline: reading.plainSort },
      { what: `${lines} children in order, from the disk`, unit: "ms", ours: reading.first },
      written(`tagging ${TAGGED.toLocaleString("en")} notes`, tagging, bare.update * TAGGED),
      written(`removing ${outline!.lines.length.toLocaleString("en")} lines with their cards`, removal, bare.remove),
      { what: "the same, to the disk", unit: "ms", ours: toDisk },
    ];
  } finally {
    database.close();
    await application.stop();
  }
}

const written = (what: string, ours: number, baseline: number): Result => {
  return { what, unit: "ms", ours, baseline, budget: baseline * WRITE_FACTOR };
};

interface Row {
  _id: string;
  doc: string;
}

/** What a loop over the rows takes that only writes: in milliseconds, for one change and for the removal of all. */
function timeBareWrites(rows: readonly Row[]): { update: number; remove: number } {
  const bare = new Database("");
  bare.exec(
    "CREATE TABLE live (_id TEXT PRIMARY KEY, doc TEXT); CREATE TABLE removed (_id TEXT PRIMARY KEY, doc TEXT)",
  );
  const time = (sql: string, valuesOf: (row: Row) => string[]) => {
    const statement = bare.prepare(sql);
    const startedAt = performance.now();
    bare.transaction(() => {
      for (const row of rows) statement.run(valuesOf(row));
    })();
    return performance.now() - startedAt;
  };
  const put = (table: string) => time(`INSERT INTO ${table} VALUES (?, ?)`, ({ _id, doc }) => [_id, doc]);
  put("live");
  const update = time("UPDATE live SET doc = ? WHERE _id = ?", ({ _id, doc }) => [doc, _id]) / rows.length;
  const remove = put("removed") + time("DELETE FROM live WHERE _id = ?", ({ _id }) => [_id]);
  bare.close();
  return { update, remove };
}
