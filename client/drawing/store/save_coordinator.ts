import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import type { DrawingPageInfo } from "../items/pages.ts";
import type { DrawingCanvasStore } from "./canvas_store.ts";

export interface DrawingSaveRecord {
  changedItems: readonly DrawingItem[];
  deletedItemIds: readonly string[];
  /** Only when this canvas has changed them: another window may have other pages by now. */
  pagesInfo?: readonly DrawingPageInfo[];
}

export interface SaveOptions {
  store: DrawingCanvasStore;
  /** Resolves once it is in the notes. Getting the same record twice changes nothing. */
  write(record: DrawingSaveRecord): Promise<void>;
  /** While a pointer is down or the view moves: writing then would be felt. */
  mustWait(): boolean;
}

const IDLE_MS = 1200;
/** Whoever writes on without a pause loses little more than this. */
const LONGEST_UNSAVED_MS = 5000;
/** The system may never tell that a finger has left the glass. */
const LONGEST_WAIT_MS = 30_000;
const FIRST_RETRY_MS = 1000;
const LAST_RETRY_MS = 30_000;

/**
 * Brings what changes in the store to the notes: after a pause, at the next lift of the pen once the oldest change is five
 * seconds old, and at once when the canvas closes. What could not be written is tried again until it is.
 */
export class DrawingSaveCoordinator {
  private changed = new Set<string>();
  private deleted = new Set<string>();
  private hasOtherPages = false;
  private isWritingPages = false;
  private oldestChangeAt?: number;
  private writing?: Promise<void>;
  private retryMs = FIRST_RETRY_MS;
  private readonly idleTimer = new NamedTimer("drawing-idle-save", () => this.saveUnlessBusy(), IDLE_MS);
  private retryTimer?: ReturnType<typeof setTimeout>;

  /** It listens for as long as the store is there: what AI has found, or a pasted picture, may come once the canvas is closed. */
  constructor(private readonly options: SaveOptions) {
    options.store.subscribe(({ addedItemIds, updatedItemIds, removedItemIds, isFromStorage }) => {
      if (isFromStorage) return;
      // The last action decides: an item that was deleted and is back is no deleted one.
      for (const id of [...addedItemIds, ...updatedItemIds]) {
        this.changed.add(id);
        this.deleted.delete(id);
      }
      for (const id of removedItemIds) {
        this.deleted.add(id);
        this.changed.delete(id);
      }
      this.schedule();
    });
  }

  /** The user has added, removed or changed pages. */
  markPagesChanged(): void {
    this.hasOtherPages = true;
    this.schedule();
  }

  hasUnsavedPages(): boolean {
    return this.hasOtherPages || this.isWritingPages;
  }

  hasUnsavedWork(): boolean {
    return this.hasUnwritten() || this.writing !== undefined;
  }

  /** Whether this window has a newer form of the item than the notes. */
  isDirty(id: string): boolean {
    return this.changed.has(id) || this.deleted.has(id) || this.inFlight.has(id);
  }

  /** To be called when the pen lifts or the view comes to rest. */
  flushDeferredSave(): void {
    if (this.oldestChangeAt !== undefined && performance.now() - this.oldestChangeAt >= LONGEST_UNSAVED_MS) {
      this.saveUnlessBusy();
    }
  }

  /** Writes everything now. Fails when the notes can't take it; it is then tried again later. */
  async flushPendingSaveWork(): Promise<void> {
    this.idleTimer.cancel();
    // The window closes while the canvas does: each waits for what the other has begun.
    while (this.writing) await this.writing.catch(() => {});
    if (this.hasUnwritten()) await this.write();
  }

  private inFlight: ReadonlySet<string> = new Set();

  private hasUnwritten(): boolean {
    return this.changed.size + this.deleted.size > 0 || this.hasOtherPages;
  }

  private schedule(): void {
    this.oldestChangeAt ??= performance.now();
    // Whoever types makes no pause, and lifts no pen.
    if (performance.now() - this.oldestChangeAt >= LONGEST_UNSAVED_MS) this.idleTimer.startIfNotRunning();
    else this.idleTimer.startOrRestart();
  }

  private saveUnlessBusy(): void {
    if (!this.hasUnwritten()) return;
    const isOverdue = performance.now() - (this.oldestChangeAt ?? performance.now()) >= LONGEST_WAIT_MS;
    if (this.writing || (this.options.mustWait() && !isOverdue)) this.idleTimer.startOrRestart();
    // It is tried again, ever more seldom.
    else void this.write().catch(() => {});
  }

  private write(): Promise<void> {
    clearTimeout(this.retryTimer);
    const { store } = this.options;
    const [changed, deleted, hasOtherPages] = [this.changed, this.deleted, this.hasOtherPages];
    // What changes from here on belongs to the next one.
    this.changed = new Set();
    this.deleted = new Set();
    this.hasOtherPages = false;
    this.oldestChangeAt = undefined;
    this.inFlight = new Set([...changed, ...deleted]);
    this.isWritingPages = hasOtherPages;
    const record: DrawingSaveRecord = {
      changedItems: [...changed].flatMap((id) => store.getItem(id) ?? []),
      deletedItemIds: [...deleted],
      ...(hasOtherPages && { pagesInfo: store.getPagesInfo() }),
    };
    const writing = this.options.write(record).then(
      () => {
        this.retryMs = FIRST_RETRY_MS;
      },
      (error) => {
        this.takeBack(changed, deleted, hasOtherPages);
        throw error;
      },
    );
    this.writing = writing.finally(() => {
      this.writing = undefined;
      this.inFlight = new Set();
      this.isWritingPages = false;
    });
    return this.writing;
  }

  private takeBack(changed: ReadonlySet<string>, deleted: ReadonlySet<string>, hasOtherPages: boolean): void {
    for (const id of [...changed, ...deleted]) {
      if (this.changed.has(id) || this.deleted.has(id)) continue;
      if (this.options.store.getItem(id)) this.changed.add(id);
      else this.deleted.add(id);
    }
    this.hasOtherPages ||= hasOtherPages;
    this.oldestChangeAt ??= performance.now();
    this.retryTimer = setTimeout(() => this.saveUnlessBusy(), this.retryMs);
    this.retryMs = Math.min(this.retryMs * 2, LAST_RETRY_MS);
  }
}
