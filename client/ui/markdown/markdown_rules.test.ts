/*
 * Checks isAllowedImageUrl with one address given by the user: that one passes, another on the web
 * does not.
 */
import { expect, test, vi } from "vitest";
import { isAllowedImageUrl } from "./markdown_rules.ts";

// A test of the prefix stands in for the backend's rule, so user-file-1 counts as a user's file.
vi.mock("#client/storage/backend/backend_request.ts", () => ({
  isUserFileUrl: (url: string) => url.startsWith("user-file"),
}));

test.each([
  ["DATA:IMAGE/png;base64,AA", true],
  ["blob:app://js/1", true],
  ["https://known.example/a.png", true],
  ["https://other.example/a.png?notes=secret", false],
  ["data:text/html,<script>", false],
  ["user-file-1", true],
])("a picture that a stranger's text names is shown only from known places: %s", (url, isAllowed) => {
  expect(isAllowedImageUrl(url, ["https://known.example/a.png"])).toBe(isAllowed);
});
