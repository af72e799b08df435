import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { type TabSyncedOptions, TabSyncedReactiveVar } from "./tab_synced_reactive_var.ts";

/** A value whose every change is written to a persisted log, with who made it. */
class LoggedTabSyncedReactiveVar<T> extends TabSyncedReactiveVar<T | undefined> {
  constructor(
    options: TabSyncedOptions<T | undefined>,
    private readonly logCategory: string,
  ) {
    super(options);
  }

  override set(value: T | undefined, debugSource?: string): void {
    if (!debugSource?.trim()) throw new Error(`${this.key}.set requires a debug source.`);
    const previousValue = this.getNonReactive();
    if (!Object.is(previousValue, value)) {
      const data = { previousValue: previousValue ?? null, value: value ?? null };
      addPersistedLog(this.logCategory, debugSource, data);
    }
    super.set(value);
  }
}

/** State that must be the same in every window and in the heavy worker. */
export const TabSyncedSession = {
  searchLoading: inWorker("searchLoading", false),
  searchLoadingProgress: inWorker<number | undefined>("searchLoadingProgress", undefined),
  /** While true, a database error leaves the window on its page. */
  preventShowingDatabaseErrorPage: anywhere("preventShowingDatabaseErrorPage", false),
  /** How many milliseconds the stored sync times lie ahead of the clock. */
  syncDataInMemoryTooBig: inWorker<number | undefined>("syncDataInMemoryTooBig", undefined),
  /** By "<owner>:<collection>": it refused a sync time from the future. */
  futureSyncTimestamps: family((id: string) => anywhere(`futureSyncTimestamps.${id}`, false)),
  importing: {
    showImportScreen: anywhere("importing.showImportScreen", false),
    importing: anywhere("importing.importing", false),
    importPercent: anywhere<number | undefined>("importing.importPercent", undefined),
    importStage: anywhere<string | undefined>("importing.importStage", undefined),
    importWarning: anywhere<string | undefined>("importing.importWarning", undefined),
  },
  /** The kind of the last change that a collection queued for the local store. */
  savingToDatabase: anywhere<false | "insert" | "update" | "remove">("savingToDatabase", false),
  migrationPageProgress: logged<number>("migrationPageProgress", "migration_page_progress"),
  powerupMigrationPageProgress: logged<number>("powerupMigrationPageProgress", "powerup_migration_page_progress"),
  loadedSearchCache: family((knowledgeBaseId: string) => inWorker(`loadedSearchCache.${knowledgeBaseId}`, false)),
  numUnsyncedChanges: family((owner: string, collection: string) =>
    inWorker(`numUnsyncedChanges.${owner}.${collection}`, 0),
  ),
  runningMigration: {
    progress: inWorker<number | undefined>("runningMigration.progress", undefined),
    numZibToUpgrade: inWorker("runningMigration.numZibToUpgrade", 0),
  },
  syncingStatus: family((collectionId: string) => inWorker<string>(`syncingStatus.${collectionId}`, "dl.Initializing")),
  /** How many documents the last exchange has brought, and how many of them are in. By "<collection>.<owner>". */
  lastTotalDocsToSyncReactiveVar: family((collection: string, owner: string) =>
    inWorker(`lastTotalDocsToSyncReactiveVar.${collection}.${owner}`, 0),
  ),
  docsSyncedInCurrentBatchForDisplay: family((collection: string, owner: string) =>
    inWorker(`docsSyncedInCurrentBatchForDisplay.${collection}.${owner}`, 0),
  ),
  lastSyncedTime: family((id: string) => inWorker<number | undefined>(`lastSyncedTime.${id}`, undefined)),
  lastServerTime: family((id: string) => inWorker<number | undefined>(`lastServerTime.${id}`, undefined)),
  haveUnsyncedInformation: family((id: string) => inWorker(`haveUnsyncedInformation.${id}`, false)),
  syncBackoffExponentTimeForDisplay: family((id: string) => inWorker(`syncBackoffExponentTimeForDisplay.${id}`, 0)),
  runningConsumers: {
    progress: inWorker<number | undefined>("runningConsumers.progress", undefined),
    numZibToConsume: inWorker("runningConsumers.numZibToConsume", 0),
  },
  /** Whether the backend can be reached. */
  isBackendConnected: inWorker("isBackendConnected", false),
  /** Whether it was ever reached since the heavy worker started. */
  hasBackendBeenConnected: inWorker("hasBackendBeenConnected", false),
  needToReAuthenticate: anywhere("needToReAuthenticate", false),
  cannotAccessKB: inWorker("cannotAccessKB", false),
  needToUpgradeSyncing: inWorker("needToUpgradeSyncing", false),
  loggingOut: anywhere("loggingOut", false),
  /** State of the first bulk download of a knowledge base. */
  initialLoginDownload: family((owner: string) => anywhere<unknown>(`initialLoginDownload.${owner}`, null)),
};

function anywhere<T>(key: string, defaultValue: T): TabSyncedReactiveVar<T> {
  return new TabSyncedReactiveVar({ key, defaultValue });
}

/** Only the heavy worker sets it: it owns the work that the value describes. */
function inWorker<T>(key: string, defaultValue: T): TabSyncedReactiveVar<T> {
  return new TabSyncedReactiveVar({ key, defaultValue, onlySetInHeavyWorker: true });
}

function logged<T>(key: string, logCategory: string): LoggedTabSyncedReactiveVar<T> {
  return new LoggedTabSyncedReactiveVar<T>({ key, defaultValue: undefined }, logCategory);
}

/** One value for each list of arguments, made on first use. */
function family<A extends string[], V>(make: (...args: A) => V): (...args: A) => V {
  const made = new Map<string, V>();
  return (...args) => {
    const id = args.join(".");
    let value = made.get(id);
    if (value === undefined) {
      value = make(...args);
      made.set(id, value);
    }
    return value;
  };
}
