/*
 * Checks what a failing job hands to its caller and what it leaves in the database-error state,
 * then how that state affects locks and writes, and last how stacks are cleaned. Each test takes
 * its functions from `modules`, which is filled anew before it. The imports follow a single reset,
 * so the job runner and the test see the same error state.
 */
import { beforeEach, expect, test, vi } from "vitest";

/** The database error cannot be taken back, so each case gets modules of its own. */
let modules: typeof import("./run_job.ts") &
  typeof import("./database_error.ts") &
  typeof import("./query_run_error.ts") &
  typeof import("./message_error.ts") &
  typeof import("../locks/storage_locks.ts") &
  typeof import("../locks/write_guarantee.ts");
beforeEach(async () => {
  vi.resetModules();
  vi.spyOn(console, "error").mockImplementation(() => {});
  modules = {
    ...(await import("./run_job.ts")),
    ...(await import("./database_error.ts")),
    ...(await import("./query_run_error.ts")),
    ...(await import("./message_error.ts")),
    ...(await import("../locks/storage_locks.ts")),
    ...(await import("../locks/write_guarantee.ts")),
  };
});

const prefix = "Transaction failed: save. ";

// The failures are made by functions because this table is built before `modules` has been filled.
test.each<[string, () => unknown, object, string, boolean, string]>([
  ["a text", () => "full", {}, `${prefix}full`, true, ""],
  ["an error", () => new Error("full"), {}, `${prefix}full`, true, ""],
  ["a failed query", () => new modules.QueryRunError(new Error("full"), "kb", []), {}, `${prefix}full`, true, "kb"],
  ["a message for the user", () => new modules.MessageError("Too long"), {}, "Too long", false, ""],
  ["harmless work", () => new Error("offline"), { dontSetDatabaseErrors: true }, "offline", false, ""],
  ["a caller that copes", () => new Error("no"), { errorHandling: "propagate" }, "no", false, ""],
])("a job that fails with %s", async (_, makeFailure, options, message, setsDatabaseError, databaseName) => {
  const failure = makeFailure();
  const caught = await modules
    .runJob("Test", "save", options, () => {
      throw failure;
    })
    .catch((error) => error);
  expect(caught.message).toBe(message);
  // An Error comes back as the same object, with at most its message changed in place; a thrown
  // text has to be wrapped in a new Error.
  if (typeof failure === "object") expect(caught).toBe(failure);
  expect(modules.hasDatabaseError()).toBe(setsDatabaseError);
  expect(modules.getDatabaseErrorDatabaseName()).toBe(databaseName);
});

test("only the first database error is described; locks are released for good", async () => {
  const { tabWriteSharedLock, setDatabaseError, getFirstDatabaseErrorInfo } = modules;
  await tabWriteSharedLock.acquire({ mode: "shared" });
  setDatabaseError("Need to restart tab. Because", undefined, new TypeError("x"), { workerRestartSource: "lock" });
  // Alone this would be of the kind "disk_full", but the first description stays and only the
  // database name is taken over.
  setDatabaseError("FILE_ERROR_NO_SPACE", "kb");
  expect(getFirstDatabaseErrorInfo()).toMatchObject({
    firstDatabaseErrorKind: "worker_restart",
    firstDatabaseErrorWorkerRestartSource: "lock",
    firstDatabaseErrorOriginName: "TypeError",
  });
  expect(modules.getDatabaseErrorText()).toMatch(/^Need to restart tab\. Because \d+:\d\d:\d\d/);
  await vi.waitFor(() => expect(tabWriteSharedLock.heldByThisTab()).toBe(false));
  const isGranted = tabWriteSharedLock.acquire({ mode: "shared" }).then(() => true);
  // A lock that is not granted shows as a promise that stays pending, so the timer, which yields
  // false after 50 ms, has to win the race.
  expect(await Promise.race([isGranted, new Promise((resolve) => setTimeout(resolve, 50, false))])).toBe(false);
});

test("a write that waits for its lock when the database fails is still made: the next page stores it", async () => {
  const { tabWriteSharedLock, setDatabaseError, writeGuarantee } = modules;
  // Bound before the spy takes its place; otherwise the mock would call itself.
  const acquire = tabWriteSharedLock.acquire.bind(tabWriteSharedLock);
  vi.spyOn(tabWriteSharedLock, "acquire").mockImplementation((request) => {
    // The microtask runs only after the real acquire has been called, so the error arrives once
    // the request has been made.
    queueMicrotask(() => setDatabaseError("test"));
    return acquire(request);
  });
  expect(await writeGuarantee("edit", { skipTinyGraphLoad: true }, () => "written")).toBe("written");
});

test("stacks in reports do not name folders", () => {
  const stack =
    "Error: x\n    at run (/home/ann/app/main.js:1:2)\n    at C:\\Users\\ann\\main.js:3:4\nsave@file:///home/ann/a.js:5:6";
  // The match runs to the last slash or backslash it can reach in a line, so the file name and
  // position stay: "(/home/ann/app/main.js:1:2)" becomes "([Filtered]/main.js:1:2)".
  expect(modules.hideFolders(stack)).toBe(
    "Error: x\n    at run ([Filtered]/main.js:1:2)\n    at [Filtered]/main.js:3:4\nsave@[Filtered]/a.js:5:6",
  );
});
