const SQLITE_IOERR = 10;

export interface IoFailure {
  /** The file operation that failed. */
  operation: string;
  /** What SQLite was told. */
  resultCode: number;
  /** One of a few known names: others could hold something of the user's. */
  errorName: string;
}

const storageErrorNames: readonly string[] = [
  "AbortError",
  "ConstraintError",
  "DataError",
  "InvalidStateError",
  "NotFoundError",
  "NotReadableError",
  "QuotaExceededError",
  "ReadOnlyError",
  "TimeoutError",
  "TransactionInactiveError",
  "UnknownError",
  "VersionError",
];

/** Tells the hook of the first failure only: those that follow have the same cause. */
export function reportIndexedDbIoFailure(
  hook?: (failure: IoFailure) => void,
): (operation: string, error: unknown, resultCode?: number) => void {
  let isReported = false;
  return (operation, error, resultCode = SQLITE_IOERR) => {
    if (isReported || !hook) return;
    isReported = true;
    try {
      hook({ operation, resultCode, errorName: nameOf(error) });
    } catch (failure) {
      console.error("IndexedDB I/O diagnostic callback failed", nameOf(failure));
    }
  };
}

function nameOf(error: unknown): string {
  const name = (error as { name?: unknown } | undefined | null)?.name;
  return typeof name === "string" && (name === "SQLiteError" || storageErrorNames.includes(name)) ? name : "OtherError";
}
