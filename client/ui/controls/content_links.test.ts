/*
 * Checks which picture addresses pass: listed ones, user files, blobs and data that is an image,
 * also in capitals.
 */
import { expect, test } from "vitest";
import { isAllowedImageUrl } from "./content_links.ts";

test.each([
  ["DATA:IMAGE/png;base64,AA", true],
  ["blob:app://js/1", true],
  ["https://known.example/a.png", true],
  ["https://other.example/a.png?notes=secret", false],
  ["data:text/html,<script>", false],
  ["user-file-1", true],
])("a picture that a stranger's text names is shown only from known places: %s", (url, isAllowed) => {
  const isUserFile = (each: string) => each.startsWith("user-file");
  // Just one web address is listed here, so the other host is refused.
  expect(isAllowedImageUrl(url, ["https://known.example/a.png"], isUserFile)).toBe(isAllowed);
});
