import { captureException } from "#client/diagnostics/error_reporter.ts";
import { setDatabaseError } from "../jobs/database_error.ts";
import { surroundings } from "./needs.ts";
import { SharedLock } from "./shared_lock.ts";

const LOST = "onDatabaseStoreLockStolen";

const warn = (text: string) => console.warn(text);

/** Held during the one-time renumbering of a collection's number ids. Nobody may go on after losing it half-way. */
export const tinyGraphInitializeIdsSharedLock = new SharedLock(
  "tiny_graph_initialize_ids",
  300_000,
  {},
  {
    warn,
    onStolen() {
      setDatabaseError(LOST);
      surroundings().reloadPage(LOST, { force: true });
      captureException(new Error(LOST));
    },
  },
);

/** Held while a database is opened and migrated. */
export const openSQLiteDatabaseLock = new SharedLock("open_sqlite_database_lock", 60_000, {}, { warn });

/**
 * Every window holds it, shared, from the start of a write until the heavy worker has the changes. So when the heavy
 * worker finds it free, every change stamped before that moment has reached it. The heavy worker itself never takes it.
 */
export const tabWriteSharedLock = new SharedLock(
  "write_lock",
  60_000,
  { dontRefreshOnSteal: true, onlyAllowShared: true, dontAllowSteal: true },
  { warn },
);
export const hasTabWriteGuaranteeLockFlag = tabWriteSharedLock.lockFlag;

/** The worker that holds it is the one that serves. */
export const heavyWorkerLock = new SharedLock("heavy_worker_lock", 300_000, {}, { warn });
