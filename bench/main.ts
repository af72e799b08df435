/*
 * Runs the benchmarks named on the command line, or all of them, and prints their figures as one
 * table with a description of the machine. Words are first split into names and options, and a
 * request that is not understood ends with the usage text before anything is measured. The
 * measurements then run one after another and share a single `BenchRun`; one that throws is noted
 * and the rest go on. The exit code sums up the outcome. Making a knowledge base to look at is a
 * separate path that measures nothing.
 */
import path from "node:path";
import { BenchRun } from "./bench_run.ts";
import { measureCanvas } from "./canvas/canvas.ts";
import { measureCardTable } from "./card_table/card_table.ts";
import { measureEverydayUse } from "./everyday_use/everyday_use.ts";
import { measureMemory } from "./everyday_use/memory.ts";
import { measureEverything } from "./everything/everything.ts";
import { measureExams } from "./exams/exams.ts";
import { measureFirstScript } from "./first_script/first_script.ts";
import { measureFlashcardsHome } from "./flashcards_home/flashcards_home.ts";
import { KnowledgeBaseCache } from "./generate/cache.ts";
import { measureGraphIndex } from "./graph_index/graph_index.ts";
import { measureGraphView } from "./graph_view/graph_view.ts";
import { measureHardPages, measureKeyPresses, measureManyLines } from "./key_presses/key_presses.ts";
import type { Measurement, Result } from "./measurement.ts";
import { measureNoteModel } from "./note_model/note_model.ts";
import { measurePackageImport } from "./package_import/package_import.ts";
import { measureQueries } from "./queries/queries.ts";
import { measureReader } from "./reader/reader.ts";
import { keepInReadme } from "./readme.ts";
import { measureRecording } from "./recording/recording.ts";
import { measureSearch } from "./search/search.ts";
import { measureChangedNotes } from "./storage/changed_notes.ts";
import { describeMachine, isMissed, toTable } from "./table.ts";
import { measureTables } from "./tables/tables.ts";
import { measureYear } from "./year/year.ts";

/**
 * The keys are the words accepted on the command line and the names in the usage text. Their order
 * here is the order of a run without names.
 */
const measurements: Record<string, Measurement> = {
  keys: measureKeyPresses,
  pages: measureHardPages,
  many: measureManyLines,
  use: measureEverydayUse,
  search: measureSearch,
  queries: measureQueries,
  memory: measureMemory,
  everything: measureEverything,
  notes: measureNoteModel,
  writing: measureChangedNotes,
  graph: measureGraphIndex,
  graph_view: measureGraphView,
  script: measureFirstScript,
  exams: measureExams,
  card_table: measureCardTable,
  home: measureFlashcardsHome,
  canvas: measureCanvas,
  reader: measureReader,
  tables: measureTables,
  recording: measureRecording,
  import: measurePackageImport,
  year: measureYear,
};

/**
 * Built from the keys above, so it has to come after them. The defaults it mentions are written
 * out by hand and must change together with those in `main`.
 */
const usage = `npm run bench                                measures everything: about 90 minutes
npm run bench -- keys use                    measures what is named, of ${Object.keys(measurements).join(", ")}
npm run bench -- keys --save                 and keeps the figures in bench/README.md
npm run bench -- use --notes=100000          in knowledge bases of at most so many notes instead of 1,000,000
npm run bench -- memory --minutes=2          after two minutes of use instead of ten
npm run bench -- generate 10000 FOLDER       makes a knowledge base to look at: KESSARO_HOME=FOLDER npm start`;

/** Answers the exit code: 1 when a budget is missed or something could not be measured. */
export async function main(words: string[]): Promise<number> {
  const names = words.filter((word) => !word.startsWith("--"));
  // An option given twice keeps its last value, as later entries of a Map replace earlier ones.
  const options = new Map(words.filter((word) => word.startsWith("--")).map(toOption));
  // Comes before the options are checked, so options play no part here. Without a folder or a
  // count above zero the word falls through to the usage text, because no measurement is called
  // "generate".
  if (names[0] === "generate" && Number(names[1]) > 0 && names[2]) {
    const { folder, noteCount, cardCount } = await new KnowledgeBaseCache().copyTo(
      path.resolve(names[2]),
      Number(names[1]),
    );
    console.log(`${noteCount} notes and ${cardCount} cards in ${folder}`);
    return 0;
  }
  // Whatever is not taken out by name lands in `unknown`, so a misspelt option stops the run
  // instead of being ignored. `save` is compared with undefined because its presence counts, not
  // its value.
  const { notes = "1000000", minutes = "10", save, ...unknown } = Object.fromEntries(options);
  const areUnderstood = names.every((name) => name in measurements) && Object.keys(unknown).length === 0;
  // A smaller or shorter run would take the place of a whole one.
  const maySave = save === undefined || options.size === 1;
  // Written as a negated comparison so that NaN is refused too: `--notes=many` gives NaN, and NaN
  // > 0 is false.
  if (!areUnderstood || !maySave || !(Number(notes) > 0 && Number(minutes) > 0)) {
    console.log(usage);
    return 1;
  }
  // What it says of the load must not include our own.
  const machine = describeMachine();
  // `keys --save` stores the rows of `keys` as soon as they exist, while `keys --save
  // --notes=1000` has two options and never gets this far.
  const { resultsByName, failures } = await measure(
    names.length > 0 ? names : Object.keys(measurements),
    new BenchRun(Number(notes), Number(minutes)),
    // At once: a run takes long, and may be ended.
    (name, rows) => save !== undefined && keepInReadme(name, `${toTable(rows)}\n\n${machine}`),
  );
  const results = [...resultsByName.values()].flat();
  console.log(`${toTable(results)}\n\n${machine}`);
  if (failures.length > 0) console.error(`\nNot measured: ${failures.join(", ")}`);
  return failures.length > 0 || results.some(isMissed) ? 1 : 0;
}

/**
 * Awaits each measurement before the next begins, so that they don't compete for the machine. An
 * error ends only the measurement it came from.
 */
async function measure(names: string[], run: BenchRun, onMeasured: (name: string, rows: Result[]) => void) {
  const resultsByName = new Map<string, Result[]>();
  const failures: string[] = [];
  for (const name of names) {
    try {
      const rows = await measurements[name]!(run);
      // Stored before the callback runs: if that throws, the name counts as failed but its rows
      // still appear in the table.
      resultsByName.set(name, rows);
      onMeasured(name, rows);
    } catch (error) {
      failures.push(name);
      // At once: the others may take an hour.
      console.error(`bench: "${name}" could not be measured:`, error);
    }
    // Reached after a failure as well, since the catch block does not throw again.
    run.removeCopies();
  }
  return { resultsByName, failures };
}

/**
 * `--notes=5000` becomes ["notes", "5000"]. Anything after a second equals sign is dropped.
 */
function toOption(word: string): [string, string] {
  const [name, value = ""] = word.slice(2).split("=");
  return [name!, value];
}
