/*
 * Pins down which typed texts become addresses, first for pages and mailboxes alone, then for
 * links, which may also lead to files and other programs.
 */
import { expect, test } from "vitest";
import { toLinkAddress, toWebAddress } from "./web_address.ts";

test.each([
  ["https://a.example/x?v=1#y", "https://a.example/x?v=1#y"],
  ["a.example/path", "https://a.example/path"],
  ["localhost:3000", "http://localhost:3000/"],
  ["mailto:ann@a.example", "mailto:ann@a.example"],
  ["ann@a.example", "mailto:ann@a.example"],
  ["https://ann@a.example/", "https://ann@a.example/"],
  ["javascript:alert(1)", undefined],
  ["file:///etc/passwd", undefined],
  ["two words", undefined],
  ["word", undefined],
  ["", undefined],
])("%s leads to %s", (typed, address) => {
  expect(toWebAddress(typed)).toBe(address);
});

// Addresses for other programs come back unchanged, escapes included, while a bare host gets a
// scheme and a final slash.
test.each([
  ["a.example", "https://a.example/"],
  ["zotero://select/items/1_A?x=%23", "zotero://select/items/1_A?x=%23"],
  ["file://localhost/a%25b.pdf", "file://localhost/a%25b.pdf"],
  ["javascript://%0aalert(1)", undefined],
  ["kessaro://new", undefined],
  ["note:that", undefined],
])("a link with %s leads to %s", (typed, address) => {
  expect(toLinkAddress(typed)).toBe(address);
});
