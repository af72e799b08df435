/*
 * Checks against the real gemoji data which sign `findEmojis` puts first.
 */
import { expect, test } from "vitest";
import { findEmojis } from "./emojis.ts";

test.each([
  ["heart", "❤️"],
  ["thumbs up", "👍"],
  ["+1", "👍"],
  ["brain", "🧠"],
])("%s finds %s first", (query, emoji) => {
  expect(findEmojis(query)[0].text).toBe(emoji);
});
