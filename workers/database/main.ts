import { startDatabaseWorker } from "#client/storage/browser/start_database_worker.ts";

// Windows are connecting already: this has to happen in the first task.
startDatabaseWorker();
