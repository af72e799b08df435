import { reportedAccount } from "./needs.ts";

export interface LogEntry {
  /** Where it was logged ("app" or "worker"), a colon and the name that the caller gave. */
  namespace: string;
  message: string;
  /** The data as JSON text, cut; empty when there is none. */
  json: string;
  /** In milliseconds. */
  timestamp: number;
}

export function getLogCapacityPerNamespace(): number {
  return reportedAccount().isAdministrator() ? 1000 : 100;
}

/** The newest entries of one namespace. */
export class LogRing {
  dropped = 0;
  private entries: LogEntry[] = [];

  add(entry: LogEntry): void {
    this.entries.push(entry);
    this.fit();
  }

  /** Oldest first. */
  read(): readonly LogEntry[] {
    this.fit();
    return this.entries;
  }

  /** The capacity follows the account, so it may have changed since the last call. */
  private fit(): void {
    const excess = this.entries.length - getLogCapacityPerNamespace();
    if (excess <= 0) return;
    this.entries = this.entries.slice(excess);
    this.dropped += excess;
  }
}
