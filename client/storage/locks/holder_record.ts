import { clientId } from "./client_id.ts";
import { isWorker, useHeavyWorker } from "./storage_mode.ts";

/** What the window that holds a lock leaves in local storage, for windows that wait. Workers have no local storage. */
export class HolderRecord {
  private readonly timeKey: string;
  private readonly clientKey: string;
  private readonly storage = useHeavyWorker && !isWorker ? localStorage : undefined;

  constructor(lockName: string) {
    this.timeKey = `${lockName}.time`;
    this.clientKey = `${lockName}.clientId`;
  }

  read(): { time?: number; client?: string } {
    const time = this.storage?.getItem(this.timeKey);
    return { time: time ? Number(time) : undefined, client: this.storage?.getItem(this.clientKey) ?? undefined };
  }

  write(): void {
    if (!this.storage) return;
    this.storage.setItem(this.timeKey, String(Date.now()));
    if (clientId) this.storage.setItem(this.clientKey, clientId);
    else console.error("Failed to set localStorageClientIdKey, clientId is undefined");
  }

  /** Leaves another holder's record alone. */
  clear(): void {
    if (!this.storage || this.storage.getItem(this.clientKey) !== clientId) return;
    this.storage.removeItem(this.timeKey);
    this.storage.removeItem(this.clientKey);
  }
}
