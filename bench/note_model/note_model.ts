/*
 * Compares operations on many notes in the running application with the same amount of bare SQLite
 * writing. The functions from `in_window.ts` run in the page one after another, and a second,
 * read-only connection to the application's database supplies rows for the comparison and shows
 * when the removal has arrived on the disk. One long document is read and tagged, another is
 * removed, so the removal does not disturb the other figures.
 */
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import { Application } from "../../e2e/application.ts";
import type { BenchRun } from "../bench_run.ts";
import type { Result } from "../measurement.ts";
import { measureReading, removeDocument, tagLines } from "./in_window.ts";

/**
 * An upper limit: a run with fewer notes uses its own number.
 */
const NOTES = 50_000;
const TAGGED = 5000;

/** Operations on many notes in the window of a running application, which writes them to the disk behind it. */
export async function measureNoteModel(run: BenchRun): Promise<Result[]> {
  const { homeFolder, folder, longDocuments } = await run.knowledgeBase(Math.min(run.notes, NOTES));
  const [list, outline] = longDocuments;
  const database = new Database(path.join(folder, "kessaro.db"), { readonly: true });
  const someRows = database.prepare("SELECT _id, doc FROM quanta LIMIT ?");
  // `pluck` makes `get` answer the count itself instead of a row object.
  const removed = database.prepare("SELECT count(*) FROM deleted_quanta").pluck();
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const page = await application.window();
    // The functions sent to the page need `Zib`, which is not there from the first moment.
    await page.waitForFunction(() => "Zib" in globalThis);
    run.say("operations on many notes");
    // Takes as many rows as the outline has lines, whichever they are, and is done before the page
    // is given work.
    const bare = timeBareWrites(someRows.all(outline!.lines.length) as Row[]);
    const reading = await page.evaluate(measureReading, list!.id);
    const lines = reading.children.toLocaleString("en");
    const tagging = await page.evaluate(tagLines, { documentId: list!.id, count: TAGGED });
    const removal = await page.evaluate(removeDocument, outline!.id);
    const startedAt = Date.now();
    // Waits until more rows than lines have arrived, as the document itself goes too: with 300
    // lines it stops at 301 or above.
    while ((removed.get() as number) <= outline!.lines.length) await sleep(20);
    // The time in the page plus the wait after it: 400 ms and 150 ms give 550. Polling can add
    // about 20 ms.
    const toDisk = removal + Date.now() - startedAt;
    return [
      time("a million reads of a field", reading.field, reading.plainField),
      time(`${lines} children in order`, reading.again, reading.plainSort),
      time(`${lines} children in order, from the disk`, reading.first),
      time(`tagging ${TAGGED.toLocaleString("en")} notes`, tagging, bare.update * TAGGED),
      time(`removing ${outline!.lines.length.toLocaleString("en")} lines with their cards`, removal, bare.remove),
      time("the same, to the disk", toDisk),
    ];
  } finally {
    // In `finally`, so that a failed step leaves neither the connection open nor the application
    // running.
    database.close();
    await application.stop();
  }
}

const time = (what: string, ours: number, baseline?: number): Result => ({ what, unit: "ms", ours, baseline });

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
  // All rows share one transaction; otherwise each statement would commit by itself and the
  // commits would outweigh the writes. Preparing is not timed, the final commit is.
  const timeOf = (sql: string, valuesOf: (row: Row) => string[]) => {
    const statement = bare.prepare(sql);
    const startedAt = performance.now();
    bare.transaction(() => {
      for (const row of rows) statement.run(valuesOf(row));
    })();
    return performance.now() - startedAt;
  };
  const put = (table: string) => timeOf(`INSERT INTO ${table} VALUES (?, ?)`, ({ _id, doc }) => [_id, doc]);
  // Must come first: the update and the removal below work on these rows.
  put("live");
  // Per row, so the caller can scale it: 10 ms for 5000 rows is 0.002 ms each.
  const update = timeOf("UPDATE live SET doc = ? WHERE _id = ?", ({ _id, doc }) => [doc, _id]) / rows.length;
  // A removal is counted as two writes, a copy into `removed` and a delete from `live`, and stays
  // a total for all rows.
  const remove = put("removed") + timeOf("DELETE FROM live WHERE _id = ?", ({ _id }) => [_id]);
  bare.close();
  return { update, remove };
}
