import { expect, test } from "vitest";
import { decodeText } from "./decode_text.ts";

test.each<[string, number[]]>([
  ["UTF-8", [0xef, 0xbb, 0xbf, 0xc3, 0xa9]],
  ["UTF-16", [0xff, 0xfe, 0xe9, 0]],
  ["an old form", [0xe9]],
])("letters with accents in %s", (_, bytes) => {
  expect(decodeText(new Uint8Array(bytes))).toBe("é");
});
