import { expect, test } from "vitest";
import { getSafeShowMediaUrl, pickMediaFormatUrl } from "./media_preferences.ts";

const item = { url: "https://content.com/a/full.png", formats: { small: { url: "/small.png" } } };

test.each([
  [{ data: { attributes: item } }, "small", "at:/small.png"],
  [{ data: item }, "full", "at:a/full.png"],
  [item, "missing", "at:a/full.png"],
  [{ formats: {} }, "small", "none"],
  [{ url: "http://elsewhere.org/b.png" }, undefined, "http://elsewhere.org/b.png"],
])("the address of %j as %s is %s", (media, format, expected) => {
  expect(pickMediaFormatUrl(media, (path) => `at:${path}`, { format, fallback: "none" })).toBe(expected);
});

test.each([
  ["https://a.org/x y", "https://a.org/x%20y"],
  ["http://a.org", undefined],
  ["https://me:secret@a.org", undefined],
  ["nothing", undefined],
])("%s may be shown as %s", (address, expected) => {
  expect(getSafeShowMediaUrl(address)).toBe(expected);
});
