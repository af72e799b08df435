/*
 * Checks `keysToText` with both values of `isMac`, so the outcome doesn't depend on the computer
 * that runs it.
 */
import { expect, test } from "vitest";
import { keysToText } from "./key_hint.tsx";

test.each([
  ["Mod+Shift+p", "Ctrl Shift P", "⌘⇧P"],
  ["Mod++", "Ctrl +", "⌘+"],
  ["ArrowUp", "↑", "↑"],
  ["Escape", "Esc", "Esc"],
  ["Shift+Enter", "Shift ↵", "⇧↵"],
])("%s is written as the keyboard names it", (keys, elsewhere, onMac) => {
  expect([keysToText(keys, false), keysToText(keys, true)]).toEqual([elsewhere, onMac]);
});
