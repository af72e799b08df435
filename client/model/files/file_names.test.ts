import { expect, test } from "vitest";
import { fileNameOf } from "./file_names.ts";

test("any title becomes a name that every system takes", () => {
  const titles = ["../../x", "a: b?", "  ..", "half \ud83d", "Dr. ", `${"a".repeat(99)}😀`, "語".repeat(90)];
  const names = titles.map(fileNameOf);
  expect(names.slice(0, 5)).toEqual(["x", "a b", "Untitled", "half", "Dr"]);
  // Else a link to such a file could not be written.
  expect(() => names.map(encodeURIComponent)).not.toThrow();
  expect(Math.max(...names.map((name) => Buffer.byteLength(name)))).toBeLessThanOrEqual(200);
});
