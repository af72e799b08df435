import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { storedTexts } from "./stored_notes.ts";
import { indentedLines, writeDocument } from "./written_notes.ts";

declare const currentFocusedDocument: () => ZibObject;

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(() => application?.stop());

const stored = () => [...storedTexts(application.homeFolder).values()].filter(Boolean);

test("signs within a text mean themselves, and the next key is one like any other", async () => {
  const texts = [
    ...[
      "15 €/h",
      "(a+b)/2",
      "100 %/a",
      "Set/Reset",
      "/* comment */",
      "Tel: N/A",
      "Logs are in /logs",
      "cd /",
      "// note",
      "bed /e/",
      "in /data/",
    ],
    ...[
      "Fall risk !!",
      'He said "No"!!',
      "यह सही है!!",
      "full 100 %%",
      "print((a, b))",
      "$((1 + 2))",
      "((a + b) * c) / 2",
    ],
    ...["if [[ -f x ]]; then", "m = [[1, 2], [3, 4]]", "v = [[1, 2]]", "x = [[]]", "y = x[[1]]", "### Heading"],
  ];
  const before = stored().length;
  await writeDocument(page, "Signs", "");
  for (const text of texts) {
    await page.keyboard.type(text);
    await press(page, "Enter", "next", "Enter");
  }
  await page.keyboard.type("[[Anna]]/[[Tom]]");
  const textsOnPage = () =>
    page.evaluate(async () =>
      (await currentFocusedDocument().descendantsInViewSortedAsync()).map((zib) => zib.getKeyAsString()),
    );
  const written = [...texts.flatMap((text) => [text, "next"]), "Anna/Tom"];
  await expect.poll(textsOnPage).toEqual(written);
  // Nothing but the two notes was made for them.
  await expect.poll(() => stored().length).toBe(before + written.length + 3);
  expect(stored()).toEqual(expect.arrayContaining(["Anna", "Tom"]));
});

test("a command behind text is asked for behind a blank, and undo brings back what was typed for it", async () => {
  await writeDocument(page, "Infusions", "Ringer 42 ml /h");
  const headings = page.locator(".outline-line[data-heading]");
  await press(page, "Enter");
  await expect.poll(() => headings.count()).toBe(1);
  await press(page, "Control+z");
  await expect.poll(() => headings.count()).toBe(0);
  await press(page, "Control+z");
  await expect.poll(() => indentedLines(page)).toEqual(["Ringer 42 ml /h"]);
});

test("dollars stay where no formula was written, unless they are deleted", async () => {
  const popup = page.locator(".formula-field");
  await writeDocument(page, "Shell", "echo $$");
  for (const key of ["Enter", "Backspace"]) {
    await popup.waitFor();
    await press(page, key);
    await popup.waitFor({ state: "detached" });
    await press(page, ", and $$");
  }
  await popup.waitFor();
  await press(page, "Escape");
  await expect.poll(() => indentedLines(page)).toEqual(["echo $$, and , and $$"]);
});

test("what was typed behind the sign of commands is whole after a crash, and when the window closes at once", async () => {
  await writeDocument(page, "Speeds", "Logs are in /logs", "/grid");
  await press(page, "Enter", "m/s");
  await expect.poll(stored).toEqual(expect.arrayContaining(["m/s"]));
  await writeDocument(page, "Places", "See /var");
  await expect.poll(stored).toEqual(expect.arrayContaining(["See /var"]));
  await press(page, "Escape", "Enter", "/logs");
  page.on("dialog", () => {});
  await page.close({ runBeforeUnload: true });
  await expect.poll(() => application.processes()).toEqual([]);
  expect(stored()).toEqual(expect.arrayContaining(["/logs"]));
});
