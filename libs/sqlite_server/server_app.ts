import Database from "better-sqlite3";
import cors from "cors";
import express, { type Express, type NextFunction, type Request, type RequestHandler, type Response } from "express";
import { RefusedQueries } from "#libs/shared/query_runner.ts";
import {
  BACKUP_FAILED,
  type BackupRequest,
  type CommandReply,
  type ErrorReply,
  executionCount,
  type IExecQueriesCommand,
  type IQuery,
  type PaginatedQueriesDone,
  type QueryBatch,
  type QueryReply,
  type QueryResult,
  type ReplaceDatabaseRequest,
} from "#libs/shared/sqlite_wire.ts";
import type { DatabaseCommands } from "./database_commands.ts";
import type { SQLiteDatabaseDirectory } from "./database_directory.ts";
import type { ErrorReports } from "./error_reports.ts";
import { rebuildIndexes } from "./index_repair.ts";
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
  app: Express;
  /** Runs what a page sends, in whatever way it came. */
  answerQueries(command: IExecQueriesCommand): Promise<QueryReply>;
}

/** The server's HTTP interface. Its clients are on the same computer, so compressing replies would only cost time. */
export function createServerApp(options: ServerAppOptions): ServerApp {
  const { authToken, databases, commands, reports, showDiagnosticErrors } = options;
  const app = express().disable("etag").disable("x-powered-by");
  // A page whose connection breaks waits for the next server. An answer would tell it that its queries have failed.
  app.use((request, _response, next) => (databases.isClosed ? void request.socket.destroy() : next()));
  // Browsers ask for permission before each request, and without the token, unless they may remember the answer.
  // Pages ask with and without credentials, to have two sets of connections. Only the token counts, never a cookie.
  app.use(cors({ maxAge: 7200, origin: true, credentials: true }));
  app.use(requireToken(authToken));
  app.use(express.json({ limit: "10000mb" }), express.urlencoded({ limit: "10000mb" }));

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

  const answer = <Fields>(...how: Parameters<typeof replying<Fields, unknown>>): RequestHandler =>
    answerWith(replying(...how));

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

  app.get("/health", (_request, response) => {
    response.type("text").send("ok");
  });

  app.post("/sentry-tags", (request, response) => {
    // A signed-out user's tags come without a user.
    const tags: Record<string, string | undefined> = { userId: undefined, ...request.body };
    for (const [name, value] of Object.entries(tags)) reports.setTag(name, value);
    response.end();
  });

  const answerQueries = replying<IExecQueriesCommand, QueryResult>(
    "Database error (queries): ",
    (command) => commands.handleQueries(command),
    captureQueryError("queries"),
  );
  app.post("/queries", answerWith(answerQueries));

  // A batch that is too large for one request comes statement by statement, and is run by a last request.
  const paginatedUsualQueriesMap = new Map<string, IQuery[]>();

  app.post("/paginated_usual_queries_add", (request, response) => {
    const { query, randId } = request.body;
    const queries = paginatedUsualQueriesMap.get(randId);
    if (queries) queries.push(query);
    else paginatedUsualQueriesMap.set(randId, [query]);
    response.type("text").send("ACCEPT");
  });

  app.post(
    "/paginated_usual_queries_done",
    answer<PaginatedQueriesDone>(
      "Database error (query execution): ",
      async ({ randId, dbName, transactionOpts }) => {
        const values = paginatedUsualQueriesMap.get(randId);
        if (!values) throw new Error(`Failed to find values for randId=${randId}`);
        paginatedUsualQueriesMap.delete(randId);
        return commands.handleQueries({
          type: "runQueries",
          dbName,
          queries: { type: "usual", values },
          transactionOpts,
        });
      },
      captureQueryError("paginated-queries"),
    ),
  );

  app.post(
    "/load_chinese_fts_tokenizer",
    answer<{ dbName: string }>("Database error (Chinese FTS tokenizer): ", ({ dbName }) =>
      commands.loadChineseFTSTokenizer(dbName),
    ),
  );

  app.post(
    "/replace_database_from_url",
    answer<ReplaceDatabaseRequest>("Error replacing database: ", (request) =>
      commands.replaceAndLoadDBFromURL(request),
    ),
  );

  app.post(
    "/backups",
    answer<BackupRequest>(BACKUP_FAILED, (request) => commands.handleBackup(request)),
  );

  // Databases hold people's notes: none is deleted on request.
  app.delete("/dbs", (_request, response) => {
    response.json({ status: "success" });
  });

  app.get(
    "/debug",
    answer<{ dbName?: unknown }>(
      showDiagnosticErrors ? "Database debug info error: " : undefined,
      async ({ dbName }) => {
        if (typeof dbName !== "string" || !dbName) throw new Error("dbName query parameter is required");
        return { data: await commands.getDebugInfo(dbName) };
      },
    ),
  );

  app.get(
    "/open_transactions",
    answer<{ dbName: string }>(undefined, async ({ dbName }) => ({ transactions: databases.openTransactions(dbName) })),
  );

  app.get("/db-path", (request, response) => {
    response.type("text").send(databases.getDbFilePath(String(request.query.dbName ?? "")));
  });

  app.get("/db-close", (request, response) => {
    const dbName = String(request.query.dbName);
    console.log("Closing db", dbName);
    databases.closeDb(dbName);
    response.type("text").send("ok");
  });

  app.get("/db-move-aside", (request, response) => {
    response.type("text").send(databases.moveAside(String(request.query.dbName)));
  });

  app.get("/rebuild-indexes", async (request, response) => {
    const dbName = String(request.query.dbName);
    await databases.whileClosed(dbName, async () => rebuildIndexes(databases.getDbFilePath(dbName)));
    response.type("text").send("ok");
  });

  // Express knows a handler for failures by its four parameters.
  app.use((error: Error & { status?: number }, _request: Request, response: Response, _next: NextFunction) => {
    const status = error.status ?? 500;
    if (status >= 500) reports.capture(error);
    response.status(status).json({ status: "error", message: error.message });
  });
  return { app, answerQueries };
}

function answerWith<Fields>(reply: (fields: Fields) => Promise<CommandReply>): RequestHandler {
  return async (request, response) => {
    const answer = await reply(request.body ?? request.query);
    response.status(answer.status === "error" ? 500 : 200).json(answer);
  };
}

/** Only the application's own windows know the token. Asking whether the server lives needs none. */
function requireToken(authToken: string): RequestHandler {
  return (request, response, next) => {
    if (request.url === "/health" || request.headers.authorization === `Basic ${authToken}`) return next();
    console.warn("Not authed access to", request.url);
    response.status(401).end();
  };
}
