/*
 * Feeds keys and presses through `withKey` and `withPress` in one chain and compares the final
 * lines, covering how typing is merged and how an element is found.
 */
import { expect, test } from "vitest";
import { type PressedKey, withKey, withPress } from "./recorded_test.ts";

const key = (name: string, held: Partial<PressedKey> = {}): PressedKey => ({
  ...{ key: name, ctrlKey: false, metaKey: false, altKey: false, shiftKey: false },
  ...held,
});

test("what somebody does becomes lines of a test that does the same", () => {
  let lines = withKey([], key("n", { ctrlKey: true }));
  // Shift with a letter still counts as typing, so the three keys merge into one line.
  for (const letter of ['"', "A", " "]) lines = withKey(lines, key(letter, { shiftKey: letter === "A" }));
  // Shift alone adds nothing; held with Tab it becomes part of the key's name.
  lines = withKey(withKey(lines, key("Shift", { shiftKey: true })), key("Tab", { shiftKey: true }));
  lines = withKey(lines, key("b"));
  lines = withPress(lines, { role: "button", name: "New document", testId: "bar" });
  lines = withPress(lines, { role: "textbox", testId: "title" });
  lines = withPress(lines, { name: "Cells" });
  // A press of which nothing is known leaves the lines as they were.
  expect(withPress(lines, {})).toEqual([
    'await page.keyboard.press("Control+n");',
    'await page.keyboard.type("\\"A ");',
    'await page.keyboard.press("Shift+Tab");',
    'await page.keyboard.type("b");',
    'await page.getByRole("button", { name: "New document", exact: true }).click();',
    'await page.locator("[data-test=\\"title\\"]").click();',
    'await page.getByText("Cells", { exact: true }).click();',
  ]);
});
