/*
 * Checks which modifiers and key parseAccelerator finds on either platform, and which texts it
 * refuses.
 */
import { expect, test } from "vitest";
import { parseAccelerator } from "./accelerator.ts";

const none = { control: false, alt: false, shift: false, meta: false };

test.each([
  [
    "CommandOrControl+Alt+Shift+`",
    false,
    { ...none, control: true, alt: true, shift: true, key: "`", code: "Backquote" },
  ],
  ["CommandOrControl+Alt+Shift+R", true, { ...none, meta: true, alt: true, shift: true, key: "r", code: "KeyR" }],
  ["ctrl++", false, { ...none, control: true, key: "+", code: "Equal" }],
  ["F5", false, { ...none, key: "f5", code: "F5" }],
])("%s", (text, isMac, accelerator) => {
  expect(parseAccelerator(text, isMac)).toEqual(accelerator);
});

// "Control+" leaves an empty key name, "Shift" alone is looked up as a key, and "constructor"
// finds nothing because a Map has no inherited names.
test.each(["", "Control+", "Hyper+A", "Control+Ü", "Shift", "constructor+a"])("%j is none", (text) => {
  expect(() => parseAccelerator(text)).toThrow(`"${text}" is no accelerator`);
});
