import { Env } from "#libs/shared/env.ts";
import { combinationsOf, type KeyPress } from "../keys/key_combinations.ts";

/**
 * The browser that shows the window has keys of its own: one closes the window at once, others print, or open tabs that
 * belong to nobody. Call it last, so that everybody else has seen the key.
 */
export function keepBrowserKeysAway(): void {
  addEventListener("keydown", (event) => {
    if (!event.defaultPrevented && isBrowserKey(event)) event.preventDefault();
  });
}

/** Text fields need these, and the zoom is the browser's. */
const allowed: ReadonlySet<string> = new Set(
  ["a", "c", "v", "x", "y", "z", "0", "=", "+", "-"].flatMap((key) => [`mod+${key}`, `mod+shift+${key}`]),
);

export function isBrowserKey(event: KeyPress): boolean {
  const [keys = ""] = combinationsOf(event);
  if (/(^|\+)f\d+$/.test(keys)) return !(Env.deploy.isDevelopment && keys.endsWith("f12"));
  return /^mod\+(opt\+)?(shift\+)?[^+]$/.test(keys) && !allowed.has(keys);
}
