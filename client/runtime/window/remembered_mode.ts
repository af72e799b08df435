/*
 * Holds a single value in memory for less than five minutes. Whoever takes it first empties the
 * place, and remembering again replaces what was there.
 */
import { currentTimeMs } from "../waiting/app_clock.ts";

const LONGEST_MS = 5 * 60_000;

let remembered: { mode: unknown; at: number } | undefined;

/** For whoever takes it within five minutes. */
export function rememberModeBriefly(mode: unknown): void {
  remembered = { mode, at: currentTimeMs() };
}

/** Only once. */
export function takeRememberedMode(): unknown {
  const taken = remembered;
  remembered = undefined;
  return taken && currentTimeMs() - taken.at < LONGEST_MS ? taken.mode : undefined;
}
