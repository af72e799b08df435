import { captureException } from "#client/diagnostics/error_reporter.ts";
import { Alarm } from "#client/runtime/waiting/alarm.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import { databaseErrorEvent, getFirstDatabaseErrorInfo, hasDatabaseErrorFlag } from "../jobs/database_error.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import { addToSyncHistoryGeneral } from "../sync/sync_history.ts";
import { clientId, findClientIdFlag, isLiveClient } from "./client_id.ts";
import { HolderRecord } from "./holder_record.ts";
import { isWorker, useHeavyWorker } from "./storage_mode.ts";

const LONGEST_HEARTBEAT_MS = 60_000;
const QUICK_CHECK_MS = 1000;
const RELEASED = "releaseLock";

export interface SharedLockOptions {
  /** Do not make the other windows reload before a steal. */
  dontRefreshOnSteal?: boolean;
  onlyAllowShared?: boolean;
  dontAllowSteal?: boolean;
  /** Do not call `warn` when a hold is lost. */
  dontShowWarnings?: boolean;
}

export interface SharedLockCallbacks {
  /** A hold or a request of this thread ended with an error. */
  onStolen?(): void;
  warn?(text: string): void;
  /** A first acquisition starts. */
  onTryToAcquire?(): void;
}

/**
 * A named lock across all windows and the heavy worker. All callers in one thread share one hold, and one `release` ends
 * it for all of them: who has several callers counts them, as write guarantees do. While held, a heartbeat tells waiting
 * windows that the holder lives; they steal the lock from one that fell silent. A closed window's locks fall free by
 * themselves.
 */
export class SharedLock {
  /** True while any caller here waits for the hold. */
  readonly hasAwaiters = new WaitableFlag("hasAwaiters");
  /** True while this thread holds the lock. */
  readonly lockFlag = new WaitableFlag("writeLockFlag");
  /** From the start of an acquisition until the release. */
  private isAcquiring = false;
  private awaiters = 0;
  /** Calls of `acquire` that have not finished. */
  private activeAcquires = 0;
  /** A grant that comes while this is set is given back at once. */
  private immediatelyRelease = false;
  private releasing?: Promise<void>;
  /** Requests at the lock service, from the call until the lock is given back. */
  private readonly requests = new Set<Promise<void>>();
  private abortOrdinaryRequest?: AbortController;
  private endGrant?: () => void;

  private stealTimer?: ReturnType<typeof setTimeout>;
  private quickCheckTimer?: ReturnType<typeof setTimeout>;
  private heartbeat?: ReturnType<typeof setInterval>;

  /** The lock of the bodies of `withLock`, and how many wait for it. */
  private readonly bodies: WaitableFlag;
  private queuedBodies = 0;
  private readonly exclusiveMoments = new WaitableFlag("waitToAcquireExclusiveLockAndImmediatelyRelease");
  private readonly noTabHolding: Alarm;
  private readonly holderRecord: HolderRecord;
  private readonly channel?: BroadcastChannel;

  constructor(
    readonly lockName: string,
    readonly stealTimeoutMS: number,
    readonly options: SharedLockOptions = {},
    private readonly callbacks: SharedLockCallbacks = {},
  ) {
    this.bodies = new WaitableFlag(`withLockLocalLockFlag_${lockName}`);
    this.noTabHolding = new Alarm(lockName);
    this.holderRecord = new HolderRecord(lockName);
    if (useHeavyWorker) {
      this.channel = new BroadcastChannel(`lock.${lockName}`);
      this.channel.addEventListener("message", ({ data }) => this.onMessage(data));
    }
    databaseErrorEvent.addListener(() => void this.release());
  }

  /** Resolves when this thread holds the lock, and never after a database error. */
  async acquire(request: LockOptions = {}): Promise<void> {
    await findClientIdFlag.waitUntilTrue();
    if (hasDatabaseErrorFlag.triggered) reportAcquiringAfterError();
    await hasDatabaseErrorFlag.waitUntilFalse();
    // The lock service ends a grant a little later than we give it back. Until then `lockFlag` still reads true.
    while (this.releasing) await this.releasing;
    if (this.activeAcquires === 0 && !this.isAcquiring) this.callbacks.onTryToAcquire?.();
    this.activeAcquires++;
    this.immediatelyRelease = false;
    if (!this.isAcquiring) this.startAcquiring(request);
    await this.waitForHold();
    this.activeAcquires--;
  }

  /** Resolves when this thread no longer holds the lock. */
  async release(): Promise<void> {
    if (!this.lockFlag.triggered && this.activeAcquires === 0) return;
    this.releasing ??= this.giveBack();
    await this.releasing;
  }

  /** Runs `fn` while this thread holds the lock. Bodies that queue up here run one after another under one hold. */
  async withLock<T>(fn: () => T | Promise<T>): Promise<T> {
    this.queuedBodies++;
    await this.bodies.waitUntilFalseThenSetTrue();
    this.queuedBodies--;
    try {
      await this.acquire();
      return await fn();
    } finally {
      if (this.queuedBodies === 0) await this.release();
      this.bodies.set(false);
    }
  }

  /** Takes the lock from whoever holds it. */
  async steal(): Promise<void> {
    await findClientIdFlag.waitUntilTrue();
    if (this.lockFlag.triggered) return;
    this.immediatelyRelease = false;
    this.request({ steal: true, ...(this.options.onlyAllowShared && { mode: "shared" as const }) });
    await this.waitForHold();
  }

  /** Ends every hold of the lock, of this thread or another. */
  async stealAndForceRelease(reason: string): Promise<void> {
    await runJob(
      JobCategory.WINDOW_SYNCING,
      `stealAndForceRelease.${this.lockName}.${reason}`,
      async (setDebugState) => {
        setDebugState("1 - steal");
        if (!this.lockFlag.triggered) await this.steal();
        setDebugState("2 - release");
        await this.release();
      },
    );
  }

  /**
   * Answers what `fn` gives at a moment when nobody held the lock. It asks again and again rather than queueing: a waiting
   * exclusive request would keep everybody else from the lock.
   */
  async waitToAcquireExclusiveLockAndImmediatelyRelease<T>(fn: () => T): Promise<T> {
    if (!useHeavyWorker) return fn();
    return runJob(JobCategory.LOCK, "waitToAcquireExclusiveLockAndImmediatelyRelease", (setDebugState) => {
      setDebugState("Wait for lock");
      return this.exclusiveMoments.withLock(async () => {
        for (let attempt = 0; ; attempt++) {
          const answer = await navigator.locks.request(this.lockName, { ifAvailable: true }, (lock) => lock && [fn()]);
          if (answer) return answer[0]!;
          await sleep(100 + 10 * attempt);
          setDebugState(`Wait${attempt}`);
        }
      });
    });
  }

  async waitUntilNoTabHolding(): Promise<void> {
    while (this.heldByThisTab() || (await this.anyTabHoldingLock()) || (await this.anyTabWaitingToAcquire())) {
      await this.noTabHolding.waitUntilAlarm();
    }
  }

  heldByThisTab(): boolean {
    return this.lockFlag.triggered;
  }

  async anyTabHoldingLock(): Promise<boolean> {
    if (this.heldByThisTab()) return true;
    return (await this.currentHolderClientId()) !== undefined && !(await this.currentHolderIsInvalid());
  }

  async anyTabWaitingToAcquire(): Promise<boolean> {
    if (this.activeAcquires > 0) return true;
    const { pending = [] } = useHeavyWorker ? await navigator.locks.query() : {};
    return pending.some((lock) => lock.name === this.lockName);
  }

  async currentHolderClientId(): Promise<string | undefined> {
    const { held = [] } = useHeavyWorker ? await navigator.locks.query() : {};
    return held.find((lock) => lock.name === this.lockName)?.clientId;
  }

  /** Whether the holder is dead or silent. Only windows can tell, and only of a holder that left its time. */
  async currentHolderIsInvalid(): Promise<boolean> {
    if (isWorker || !useHeavyWorker) return false;
    const { held = [] } = await navigator.locks.query();
    const holder = held.find((lock) => lock.name === this.lockName)?.clientId;
    if (!holder) return false;
    // The heavy worker leaves no time, and a crashed window leaves one for good: only the holder's own counts.
    const { time, client } = this.holderRecord.read();
    if (client === holder) return time !== undefined && Date.now() - time > this.stealTimeoutMS;
    return !isLiveClient(holder, held);
  }

  async getDebugInfo(): Promise<string> {
    const { time, client } = this.holderRecord.read();
    const unreadable = isWorker ? "cannot get" : undefined;
    const lines = [
      `thisTabHasLock: ${this.lockFlag.triggered}`,
      `isAcquiringFlag: ${this.isAcquiring}`,
      `acquireAndWaitForReleaseLock: ${this.abortOrdinaryRequest !== undefined}`,
      `awaiters: ${this.awaiters}`,
      `immediatelyRelease ${this.immediatelyRelease}`,
      `activeAcquires: ${this.activeAcquires}`,
      `localStorageTime (for steal): ${unreadable ?? time ?? ""}`,
      `timeUntilStealMS (for steal): ${time === undefined ? "" : time + this.stealTimeoutMS - Date.now()}`,
      `expectedHolderClientId: ${unreadable ?? client ?? ""}`,
      `currentHolderClientId: ${(await this.currentHolderClientId()) ?? ""}`,
      `withLockLocalLockFlag ${this.bodies.triggered}`,
    ];
    return `${this.lockName}: \n${lines.map((line) => `  - ${line}`).join("\n")}`;
  }

  private startAcquiring(request: LockOptions): void {
    this.isAcquiring = true;
    this.request(request);
    if (this.lockFlag.triggered || this.options.dontAllowSteal || !useHeavyWorker) return;
    this.stealTimer ??= setTimeout(() => this.stealFromSilentHolder(), this.stealTimeoutMS);
    this.stealAfterTimeoutIfInvalidHolder();
  }

  private async waitForHold(): Promise<void> {
    this.awaiters++;
    this.hasAwaiters.set(true);
    await this.lockFlag.waitUntilTrue();
    this.awaiters--;
    this.hasAwaiters.set(this.awaiters > 0);
  }

  private request(options: LockOptions): void {
    const run = this.runRequest(options).finally(() => this.requests.delete(run));
    this.requests.add(run);
  }

  private async runRequest(options: LockOptions): Promise<void> {
    try {
      if (this.options.onlyAllowShared && options.mode !== "shared") {
        throw new Error(`Tried to acquire without shared for ${this.lockName}`);
      }
      if (!useHeavyWorker) return await this.hold();
      // The lock service takes no signal together with `steal`.
      if (!options.steal) this.abortOrdinaryRequest = new AbortController();
      await navigator.locks.request(
        this.lockName,
        options.steal ? options : { ...options, signal: this.abortOrdinaryRequest!.signal },
        (lock) => (lock ? this.hold() : undefined),
      );
    } catch (error) {
      if (error === RELEASED) console.log("Lock Aborted", this.lockName);
      else this.onLost(error);
    } finally {
      if (!options.steal) this.abortOrdinaryRequest = undefined;
      this.lockFlag.set(false);
      this.stopHeartbeat();
    }
  }

  /** Runs inside the grant, which lasts as long as the answered promise. */
  private hold(): Promise<void> | undefined {
    this.cancelStealing();
    if (this.immediatelyRelease) return undefined;
    this.endGrant?.();
    const end = new Promise<void>((resolve) => {
      this.endGrant = resolve;
    });
    this.lockFlag.set(true);
    if (useHeavyWorker) this.startHeartbeat();
    return end;
  }

  private async giveBack(): Promise<void> {
    this.immediatelyRelease = true;
    this.isAcquiring = false;
    this.cancelStealing();
    this.stopHeartbeat();
    this.holderRecord.clear();
    this.endGrant?.();
    this.endGrant = undefined;
    this.abortOrdinaryRequest?.abort(RELEASED);
    await Promise.all(this.requests);
    this.releasing = undefined;
    if (this.activeAcquires > 0 && !hasDatabaseErrorFlag.triggered) {
      this.immediatelyRelease = false;
      this.startAcquiring(this.options.onlyAllowShared ? { mode: "shared" } : {});
    }
    this.channel?.postMessage({ release: true });
    this.noTabHolding.triggerAlarm();
  }

  private onLost(error: unknown): void {
    const wasHeld = this.lockFlag.triggered;
    this.callbacks.onStolen?.();
    const text = error instanceof Error ? error.message : JSON.stringify(error);
    addToSyncHistoryGeneral("sharedLockStolen", { time: Date.now(), name: this.lockName, error: text });
    console.error(error);
    if (!this.options.dontShowWarnings) {
      this.callbacks.warn?.(`(Staging Warning) ${this.lockName} ${wasHeld ? "stolen by this tab" : "by another tab"}`);
    }
    void this.release();
  }

  private onMessage(message: { alive?: boolean; release?: boolean }): void {
    if (message.alive && this.stealTimer !== undefined) {
      clearTimeout(this.stealTimer);
      this.stealTimer = setTimeout(() => this.stealFromSilentHolder(), this.stealTimeoutMS);
    }
    if (message.release) this.noTabHolding.triggerAlarm();
  }

  private stealFromSilentHolder(): void {
    this.stealTimer = undefined;
    if (!this.immediatelyRelease) this.request({ steal: true });
  }

  /** At most one check a wait. */
  private stealAfterTimeoutIfInvalidHolder(): void {
    this.quickCheckTimer ??= setTimeout(async () => {
      if (this.lockFlag.triggered || !(await this.currentHolderIsInvalid())) return;
      if ((await this.currentHolderClientId()) === clientId) return;
      if (!this.options.dontRefreshOnSteal) {
        refreshOtherTabs(`stealAfterTimeout${this.lockName}`);
        await sleep(QUICK_CHECK_MS);
      }
      if (this.lockFlag.triggered || this.immediatelyRelease) return;
      this.callbacks.warn?.(`(Staging Warning)  Stealing lock from dead tab ${this.lockName}`);
      await this.steal();
    }, QUICK_CHECK_MS);
  }

  private cancelStealing(): void {
    clearTimeout(this.stealTimer);
    clearTimeout(this.quickCheckTimer);
    this.stealTimer = undefined;
    this.quickCheckTimer = undefined;
  }

  private startHeartbeat(): void {
    this.holderRecord.write();
    this.heartbeat ??= setInterval(
      () => {
        this.holderRecord.write();
        this.channel?.postMessage({ alive: true });
      },
      Math.min(LONGEST_HEARTBEAT_MS, this.stealTimeoutMS / 4),
    );
  }

  private stopHeartbeat(): void {
    clearInterval(this.heartbeat);
    this.heartbeat = undefined;
  }
}

function reportAcquiringAfterError(): void {
  const first = getFirstDatabaseErrorInfo();
  captureException(new Error("Tried to acquire while have a database error"), {
    tags: {
      diagnosticKind: "database-error-lock",
      firstDatabaseErrorKind: first.firstDatabaseErrorKind,
      firstDatabaseErrorOriginName: first.firstDatabaseErrorOriginName,
      ...(first.firstDatabaseErrorSource !== undefined && { firstDatabaseErrorSource: first.firstDatabaseErrorSource }),
      ...(first.firstDatabaseErrorWorkerRestartSource !== undefined && {
        firstDatabaseErrorWorkerRestartSource: first.firstDatabaseErrorWorkerRestartSource,
      }),
    },
    extra: first,
    fingerprint: ["database-error-lock", String(first.firstDatabaseErrorKind)],
  });
}
