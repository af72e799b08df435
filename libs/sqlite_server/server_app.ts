import type { RequestListener } from "node:http";
import Database from "better-sqlite3";
import { RefusedQueries } from "#libs/shared/query_runner.ts";
import {
  BACKUP_FAILED,
  type BackupRequest,
  type ErrorReply,
  executionCount,
  type IExecQueriesCommand,
  type IQuery,
  type PaginatedQueriesDone,
  type PaginatedQueryAdd,
  type QueryBatch,
  type QueryReply,
  type QueryResult,
  type ReplaceDatabaseRequest,
} from "#libs/shared/sqlite_wire.ts";
import type { DatabaseCommands } from "./database_commands.ts";
import type { SQLiteDatabaseDirectory } from "./database_directory.ts";
import type { ErrorReports } from "./error_reports.ts";
import { answerByRoutes } from "./http_routes.ts";
import { repairDatabase } from "./index_repair.ts";
import { sendErrorToRenderer } from "./parent_process.ts";

interface ServerAppOptions {
  authToken: string;
  databases: SQLiteDatabaseDirectory;
  commands: DatabaseCommands;
  reports: ErrorReports;
  /** Failures that concern only diagnostics are shown to the user too. */
  showDiagnosticErrors: boolean;
}

interface ServerApp {
  app: RequestListener;
  /** Runs what a page sends, in whatever way it came. */
  answerQueries(command: IExecQueriesCommand): Promise<QueryReply>;
}

/** The server's HTTP interface. Its clients are on the same computer, so compressing replies would only cost time. */
export function createServerApp(options: ServerAppOptions): ServerApp {
  const { authToken, databases, commands, reports, showDiagnosticErrors } = options;

  /** Makes a reply of what `run` makes of the request's fields. A failure is reported, and shown to the user after the words of `toast`. */
  function replying<Fields, Result>(
    toast: string | undefined,
    run: (fields: Fields) => Promise<Result>,
    report = (error: unknown, _fields: Fields) => reports.capture(error),
  ): (fields: Fields) => Promise<({ status: "success" } & Result) | ErrorReply> {
    return async (fields) => {
      try {
        return Object.assign({ status: "success" as const }, await run(fields));
      } catch (error) {
        report(error, fields);
        const message = (error instanceof Error && error.message) || "Unknown error";
        // Nobody can do anything about the others.
        if (toast !== undefined && !(error instanceof RefusedQueries)) sendErrorToRenderer(toast + message);
        return { status: "error", message };
      }
    };
  }

  const captureQueryError =
    (sqliteOperation: string) =>
    (error: unknown, { dbName, queries }: { dbName: string; queries?: QueryBatch }) => {
      const sqliteErrorCode = error instanceof Database.SqliteError ? error.code : undefined;
      reports.capture(error, {
        tags: { sqliteOperation, sqliteErrorCode },
        extra: {
          ...databases.getQueryDiagnostics(dbName, sqliteErrorCode),
          sqliteQueryBatch: queries && { batchKind: queries.type, executionCount: executionCount(queries) },
        },
      });
    };

  const answerQueries = replying<IExecQueriesCommand, QueryResult>(
    "Database error (queries): ",
    (command) => commands.handleQueries(command),
    captureQueryError("queries"),
  );

  // A batch that is too large for one request comes statement by statement, and is run by a last request.
  const paginatedUsualQueriesMap = new Map<string, IQuery[]>();

  const routes = {
    "GET /health": () => "ok",

    "POST /sentry-tags": (tags: Record<string, string | undefined>) => {
      // A signed-out user's tags come without a user.
      for (const [name, value] of Object.entries({ userId: undefined, ...tags })) reports.setTag(name, value);
      return undefined;
    },

    "POST /queries": answerQueries,

    "POST /paginated_usual_queries_add": ({ query, randId }: PaginatedQueryAdd) => {
      const queries = paginatedUsualQueriesMap.get(randId);
      if (queries) queries.push(query);
      else paginatedUsualQueriesMap.set(randId, [query]);
      return "ACCEPT";
    },

    "POST /paginated_usual_queries_done": replying(
      "Database error (query execution): ",
      async ({ randId, ...command }: PaginatedQueriesDone) => {
        const values = paginatedUsualQueriesMap.get(randId);
        if (!values) throw new Error(`Failed to find values for randId=${randId}`);
        paginatedUsualQueriesMap.delete(randId);
        return commands.handleQueries({ ...command, type: "runQueries", queries: { type: "usual", values } });
      },
      captureQueryError("paginated-queries"),
    ),

    "POST /load_chinese_fts_tokenizer": replying(
      "Database error (Chinese FTS tokenizer): ",
      ({ dbName }: { dbName: string }) => commands.loadChineseFTSTokenizer(dbName),
    ),

    "POST /replace_database_from_url": replying("Error replacing database: ", (request: ReplaceDatabaseRequest) =>
      commands.replaceAndLoadDBFromURL(request),
    ),

    "POST /backups": replying(BACKUP_FAILED, (request: BackupRequest) => commands.handleBackup(request)),

    // Databases hold people's notes: none is deleted on request.
    "DELETE /dbs": () => ({ status: "success" as const }),

    "GET /debug": replying(
      showDiagnosticErrors ? "Database debug info error: " : undefined,
      async ({ dbName }: { dbName?: unknown }) => {
        if (typeof dbName !== "string" || !dbName) throw new Error("dbName query parameter is required");
        return { data: await commands.getDebugInfo(dbName) };
      },
    ),

    "GET /open_transactions": replying(undefined, async ({ dbName }: { dbName: string }) => ({
      transactions: databases.openTransactions(dbName),
    })),

    "GET /db-path": ({ dbName }: DatabaseName) => databases.getDbFilePath(String(dbName ?? "")),

    "GET /db-close": ({ dbName }: DatabaseName) => {
      console.log("Closing db", dbName);
      databases.closeDb(String(dbName));
      return "ok";
    },

    "GET /db-move-aside": ({ dbName }: DatabaseName) => databases.moveAside(String(dbName)),

    "GET /db-repair": async ({ dbName, mayMissRows }: DatabaseName & { mayMissRows?: string }) => {
      const name = String(dbName);
      const file = databases.getDbFilePath(name);
      const damagedFile = await databases.whileClosed(name, async () =>
        repairDatabase(file, { mayMissRows: mayMissRows === "true" }),
      );
      // The heavy worker outlives the windows that load anew, and would never fill a search that has to begin anew.
      databases.readers.noteChange(name);
      return damagedFile ?? "";
    },
  };

  const app = answerByRoutes(routes, {
    authToken,
    isClosed: () => databases.isClosed,
    reportFailure: (error) => reports.capture(error),
  });
  return { app, answerQueries };
}

/** As an address has it: missing, or there several times. */
interface DatabaseName {
  dbName?: string | string[];
}
