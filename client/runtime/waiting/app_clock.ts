import { Env } from "#libs/shared/env.ts";
import { readLocalStorage } from "#libs/shared/local_storage.ts";

/** Makes dates of whatever class stands in the platform's place at that moment. */
export class ForwardingDate {
  constructor(...args: []) {
    // biome-ignore lint/correctness/noConstructorReturn: a date of the platform's present class is the purpose
    return new globalThis.Date(...args);
  }

  static now(): number {
    return new globalThis.Date().getTime();
  }

  static parse(text: string): number {
    return globalThis.Date.parse(text);
  }

  static UTC(...args: Parameters<typeof Date.UTC>): number {
    return globalThis.Date.UTC(...args);
  }

  static [Symbol.hasInstance](value: unknown): boolean {
    return value instanceof globalThis.Date;
  }
}

/**
 * The date class through which all code reads the current time. Where a test or the date tool may put another one in
 * the platform's place, it is `ForwardingDate`.
 */
export const appClock = mayDateBeReplaced() ? (ForwardingDate as unknown as DateConstructor) : Date;

export function currentTimeMs(): number {
  return appClock.now();
}

export function nowSeconds(): number {
  return appClock.now() / 1000;
}

/** What the date tool sets: `clear` takes its replacement of the date class away, `restore` puts it back. */
const globalDateOverride = { clear(): void {}, restore(): void {} };

/** For code that must compute with unshifted dates; both do nothing without the date tool. */
export function clearGlobalDateOverrides(): void {
  globalDateOverride.clear();
}

export function restoreGlobalDateOverride(): void {
  globalDateOverride.restore();
}

function mayDateBeReplaced(): boolean {
  return Env.app.isAutomatedRun || (!Env.isWorker && Boolean(readLocalStorage("overrideDate")));
}
