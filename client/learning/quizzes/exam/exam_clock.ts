import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { getIndexedDBKeyValue, setIndexedDBKeyValue } from "#client/storage/local_store/device_key_value_store.ts";

const SAVE_EVERY_MS = 5000;

interface StoredTime {
  attempt: number;
  elapsedMs: number;
}

/**
 * How long an attempt has taken: the time in which its exam was open in a window. It goes on after a restart, and a system
 * clock that is set anew changes nothing.
 */
export class ExamClock {
  private attempt = 0;
  private elapsedBefore = 0;
  private runningSince?: number;
  private timer?: ReturnType<typeof setInterval>;
  private readonly key: string;

  constructor(examId: string) {
    this.key = `examClock:${examId}`;
  }

  /** Each attempt begins at zero. */
  async load(attempt: number): Promise<void> {
    if (attempt === this.attempt) return;
    clearInterval(this.timer);
    this.runningSince = undefined;
    this.attempt = attempt;
    this.elapsedBefore = 0;
    const stored = await getIndexedDBKeyValue<StoredTime>(this.key).catch(() => null);
    if (stored?.attempt === this.attempt) this.elapsedBefore += stored.elapsedMs;
  }

  start(): void {
    if (this.runningSince !== undefined) return;
    this.runningSince = performance.now();
    this.timer = setInterval(() => void this.save(), SAVE_EVERY_MS);
  }

  elapsedMs(): number {
    return this.elapsedBefore + (this.runningSince === undefined ? 0 : performance.now() - this.runningSince);
  }

  async save(): Promise<void> {
    if (this.runningSince === undefined) return;
    const value: StoredTime = { attempt: this.attempt, elapsedMs: this.elapsedMs() };
    await setIndexedDBKeyValue(this.key, value).catch((error) =>
      reportErrorToSentry("Exam clock save failed", { extra: { error } }),
    );
  }

  async stop(): Promise<void> {
    const saved = this.save();
    clearInterval(this.timer);
    this.elapsedBefore = this.elapsedMs();
    this.runningSince = undefined;
    await saved;
  }
}
