/*
 * Turns what the open databases tell of their jobs into lines of text for a report and into rows
 * for a flamegraph. Both ways start from the handles in databases.ts and ask all of them at the
 * same time, and a database that fails costs only its own part. For the report, jobs become text
 * from the inside out: values, then statements, then batches, then indented sections. Bound texts
 * are replaced by their length on that way, and the rows carry no bound values at all.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type {
  FinishedQueryJobInfo,
  QueryBatch,
  QueryJobInfo,
  QueryRunnerDebugInfo,
  RecentQueryEntry,
  SqlValue,
} from "#libs/shared/sqlite_wire.ts";
import { getOpenDatabases, type SqliteDatabaseHandle } from "./databases.ts";

/**
 * Limits the report only; the flamegraph gets all jobs that the database still remembers.
 */
const MAX_LAST_RUN_JOBS = 25;
const MEGABYTE = 1024 * 1024;
const MUCH_MEMORY_MB = 600;
/**
 * 17 letters and digits, at least one of them a digit. The lookahead keeps ordinary words out:
 * "conceptualization" has 17 letters too, but no digit, and is treated as text.
 */
const DOCUMENT_ID = /^(?=.*\d)[A-Za-z0-9]{17}$/;

/** What all open databases are doing and did lately, as lines of a debug report. */
export async function sqliteDebugInfo(): Promise<string[]> {
  const descriptions = [...getOpenDatabases()].map(async ([name, handle]) => {
    if (!handle.getDebugInfo) return [`Debug info for db=${name} is not supported`, ""];
    try {
      // memoryOf catches its own errors, so missing memory figures don't cost the description of
      // the jobs.
      return describeDatabase(name, await handle.getDebugInfo(), await memoryOf(handle));
    } catch {
      return [`Debug info for db=${name} is not available`, ""];
    }
  });
  // Promise.all keeps the order of the databases, whichever answers first.
  return (await Promise.all(descriptions)).flat();
}

export interface FlamegraphRow {
  /**
   * The index keeps jobs apart that began in the same millisecond. It is the place in the current
   * list, so the same job can have another id in a later answer.
   */
  _id: string;
  dbName: string;
  startedAt: number;
  finishedAt: number;
  hasWriteQueries: boolean;
  queryText: string;
}

/** The last jobs of all open databases. One that does not answer is reported and left out. */
export async function getSqlLastRunJobsForFlamegraph(): Promise<FlamegraphRow[]> {
  const failed: string[] = [];
  // Taking getDebugInfo off the handle works because databases.ts has bound it to its backend.
  const rows = await Promise.all(
    [...getOpenDatabases()].map(async ([name, { getDebugInfo }]) => {
      // A backend without this ability is no failure: it adds no rows and is not reported.
      if (!getDebugInfo) return [];
      try {
        return toFlamegraphRows(name, await getDebugInfo());
      } catch (error) {
        failed.push(name);
        captureException(error, { extra: { dbName: name } });
        return [];
      }
    }),
  );
  if (failed.length > 0) {
    // Comes on top of the single reports. With 12 failures the message says 12, while the names
    // stop at 10.
    const error = new Error(`getSqlLastRunJobsForFlamegraph: failed for ${failed.length} DBs`);
    captureException(error, { extra: { dbNames: failed.slice(0, 10) } });
  }
  return rows.flat();
}

function toFlamegraphRows(dbName: string, { lastRunJobs }: QueryRunnerDebugInfo): FlamegraphRow[] {
  return lastRunJobs.map(({ startedAt, runDuration, hasWriteQueries, queries }, index) => {
    // A prepared batch has one text however many lists of values it ran with, so it gives a single
    // entry.
    const texts =
      queries.type === "usual" ? queries.values.map(({ text }) => onOneLine(text, 200)) : [queries.query.text];
    // Limits the whole after each statement was cut to 200: 20 statements of that length would
    // make 4076 characters with their separators, of which 2000 stay.
    const queryText = onOneLine(texts.join(" <> "), 2000);
    const finishedAt = startedAt + runDuration;
    return { _id: `${dbName}-${startedAt}-${index}`, dbName, startedAt, finishedAt, hasWriteQueries, queryText };
  });
}

async function memoryOf(handle: SqliteDatabaseHandle): Promise<Record<string, number>> {
  try {
    // Without the ability, and after a failure too, the answer is an empty record, which
    // describeMemory shows as "not supported". The failure itself is only in the console.
    return (await handle.getMemUsage?.()) ?? {};
  } catch (error) {
    console.error("Failed to get mem usage", error);
    return {};
  }
}

/**
 * The heading is looked up word for word in databases.test.ts, so both have to change together.
 */
function describeDatabase(name: string, info: QueryRunnerDebugInfo, memory: Record<string, number>): string[] {
  const { currentlyRunningJobs: running, jobsList: waiting, recentQueries } = info;
  const lastRun = info.lastRunJobs.slice(0, MAX_LAST_RUN_JOBS);
  return [
    `========== SQLite DB: ${name} (running) ==========`,
    "",
    ...section("Mem usage", describeMemory(memory)),
    ...section(`Running jobs (${running.length})`, running.map(describeJob)),
    ...section(`Jobs waiting in queue (${waiting.length})`, waiting.map(describeJob)),
    ...section(`Last run jobs (newest first, showing ${lastRun.length})`, lastRun.map(describeFinishedJob)),
    ...section(`Recent queries (newest first, ${recentQueries.length} entries)`, recentQueries.map(describeQuery)),
  ];
}

function describeMemory(memory: Record<string, number>): string[] {
  const figures = Object.entries(memory).map(([use, bytes]) => {
    const megabytes = bytes / MEGABYTE;
    // Whole megabytes are compared, so 600.9 MB gets no mark and 601.0 MB does.
    return `${use}: ${megabytes.toFixed(1)} MB${Math.floor(megabytes) > MUCH_MEMORY_MB ? ` 🚨 (>${MUCH_MEMORY_MB} MB)` : ""}`;
  });
  return figures.length > 0 ? figures : ["not supported"];
}

function section(title: string, entries: string[]): string[] {
  // An entry can have several lines, as a batch of several statements does. Splitting it first
  // indents each of them, not just the first.
  const lines = entries.flatMap((entry) => entry.split("\n").map((line) => `  ${line}`));
  return [`--- ${title} ---`, ...(lines.length > 0 ? lines : ["  (none)"]), ""];
}

/**
 * Durations come in milliseconds: 1500 is shown as 1.5s.
 */
function describeFinishedJob(job: FinishedQueryJobInfo): string {
  return `run=${job.runDuration / 1000}s block=${job.blockDuration / 1000}s ${describeJob(job)}`;
}

function describeJob({ startedAt, transactionOpts, queries }: QueryJobInfo): string {
  const transaction = transactionOpts ? ` tr_opts=${JSON.stringify(transactionOpts)}` : "";
  const ago = (Date.now() - startedAt) / 1000;
  return `in_tr=${transactionOpts !== undefined} started_ago=${ago}s${transaction} ${describeBatch(queries)}`;
}

/**
 * Only bound values pass through describeValue, while the SQL is printed as it stands. What a user
 * has written must therefore be bound and not be put into the statement's text.
 */
function describeBatch(queries: QueryBatch): string {
  if (queries.type === "usual") {
    return queries.values.map(({ text, values }) => `${onOneLine(text, 2000)} <> ${describeValues(values)}`).join("\n");
  }
  // Each list is already cut to 2000 characters by describeValues; the limit of 5000 below is for
  // all lists of the batch together.
  const lists = queries.preparedValues.map((values) => `[${describeValues(values)}]`).join(" ");
  return `${onOneLine(queries.query.text, 2000)} <> ${lists.slice(0, 5000)}`;
}

/**
 * Each value gets its own brackets, so "it's" and 1.5 become "[text of 4] [1.5]". The cut comes
 * after joining and can fall within a value.
 */
function describeValues(values: SqlValue[]): string {
  return values
    .map((value) => `[${describeValue(value)}]`)
    .join(" ")
    .slice(0, 2000);
}

/** Texts may be what the user has written: of them only the length is told, and ids as they are. */
function describeValue(value: SqlValue): string {
  // Undefined is shown as null, like a stored null. Numbers and whatever else is no string are cut
  // to 20 characters.
  if (typeof value !== "string") return String(value ?? null).slice(0, 20);
  return DOCUMENT_ID.test(value) ? value : `text of ${value.length}`;
}

function describeQuery(query: RecentQueryEntry): string {
  const times = { exec: query.execTimeMs, lockWait: query.lockWaitMs, nativeExec: query.nativeExecMs };
  // Leaves out what was not measured, but keeps a measured 0: it compares with undefined and not
  // by truthiness.
  const measured = Object.entries(times).flatMap(([name, time]) => (time === undefined ? [] : [` ${name}=${time}ms`]));
  const ago = ((Date.now() - query.startedAt) / 1000).toFixed(1);
  const failed = query.status === "failed" ? " 🚨failed" : "";
  return `ago=${ago}s took=${query.durationMs}ms${measured.join("")}${failed} ${query.text}`;
}

/**
 * Replacing line breaks keeps `section` from splitting one statement over several lines. It takes
 * one character for one, so the limit counts the same as in the original text.
 */
function onOneLine(text: string, maxLength: number): string {
  return text.replaceAll("\n", " ").slice(0, maxLength);
}
