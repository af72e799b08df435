/*
 * Checks which source a link's host or a campaign's words lead to.
 */
import { expect, test } from "vitest";
import { matchAcquisitionSource } from "./acquisition_source.ts";

// Words match whole: "spring_yt-ad" splits into spring, yt and ad, while "bytes" stays one word.
test.each([
  [" HTTPS://www.YouTube.com/watch ", false, "youtube"],
  ["old.reddit.com", false, "reddit"],
  ["notreddit.com", true, null],
  ["reddit.example.org", false, null],
  ["spring_yt-ad", true, "youtube"],
  ["bytes", true, null],
  ["m.", true, null],
  [undefined, true, null],
])("%j, with words of campaigns: %s", (value, matchTokens, source) => {
  expect(matchAcquisitionSource(value, matchTokens)).toBe(source);
});
