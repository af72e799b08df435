/*
 * Checks the zstd round trip, and the UTF-8 byte count against the platform's TextEncoder.
 */
import { expect, test } from "vitest";
import { countUtf8Bytes } from "./utf8_length.ts";
import { getZSTDCodec } from "./zstd_codec.ts";

test("what is compressed comes back as it was, and is smaller", async () => {
  const bytes = new TextEncoder().encode("notes and cards ".repeat(1000));
  const { compress, decompress } = await getZSTDCodec();
  expect(compress(bytes).length).toBeLessThan(bytes.length / 10);
  expect(decompress(compress(bytes))).toEqual(bytes);
});

// Half a surrogate pair is encoded as U+FFFD, three bytes, so the last text has 4 + 3 + 1 = 8.
test.each(["abc", "é€", "a👋b", "\ud83d", "\udc4b\ud83d", "👋\ud83d!"])("the length of %j in UTF-8", (text) => {
  expect(countUtf8Bytes(text)).toBe(new TextEncoder().encode(text).length);
});
