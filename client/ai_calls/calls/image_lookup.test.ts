/*
 * Checks which reason `whyNoImage` gives for a reply. `selectionDeclined` counts only with an
 * empty address and status 200, and null is invalid, not missing.
 */
import { expect, test } from "vitest";
import { whyNoImage } from "./image_lookup.ts";

test.each([
  [200, undefined, "missing-body"],
  [200, {}, "missing-url"],
  [200, { url: "", selectionDeclined: true }, "no-suitable-image"],
  [202, { url: "", selectionDeclined: true }, "empty-url"],
  [200, { url: null }, "invalid-url"],
  [200, { url: "javascript:alert(1)" }, "invalid-url"],
  [200, { url: "https://a.example/a.png" }, undefined],
])("%d with %j is %s", (status, data, reason) => {
  expect(whyNoImage({ status, data })?.imageLookupNoResult).toBe(reason);
});
