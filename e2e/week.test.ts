import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { moveToDay } from "./shifted_clock.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

/** Line by line; an indented line is a level deeper. What follows "[[" or "##" is chosen from the list with Enter. */
const lecture = `
/h1 The cell
  Every living thing is made of cells
  Robert Hooke saw them first, in cork
  Which instrument did Hooke use?>>A microscope
  Smallest cells::Bacteria
  see [[History of biology]] for more
/h1 Parts
  Nucleus
    Keeps the DNA
    What surrounds the nucleus?>>Two membranes
  Mitochondria
    Powerhouse of the cell>>Mitochondria
    They have {{DNA of their own}}
    inherited from the mother
  Ribosomes
    build proteins
    read the messenger RNA
  Membrane
    lets water through
    What is it made of?>>Lipids
/h1 Energy
  Sugar and oxygen become water and carbon dioxide
  The currency is called {{ATP}}
  Plants also make sugar
    in chloroplasts
    from light
/h1 Division
  Phases of mitosis>>
    Prophase
    Metaphase
    Anaphase
    Telophase
  Cells that do not divide
    nerve cells
    muscle cells
  How many cells come out of meiosis?>>Four
/h1 For next week
  Read chapter 3 ##school
  /todo Buy a microscope
  /todo Ask about viruses
  Bring the drawings
`;

const lines = (window = page) =>
  window.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>("main .outline-line")].map((row) => {
      const text = row.querySelector(".outline-text")!.textContent.replace(/[\u200B\u2060\uFEFF]/g, "");
      return "  ".repeat(Number(row.style.getPropertyValue("--indent"))) + text;
    }),
  );

test("day 1: forty lines", async () => {
  await page.getByText("Write your first note").waitFor();
  await press(page, "Control+n");
  await page.getByText("and write").waitFor();
  await press(page, "Biology of the cell", "Enter");
  await writeOutline(lecture);
  console.log((await lines()).join("\n"));
  await page.screenshot({ path: "/tmp/try/week/w1.png" });
  await page.getByRole("button", { name: "Practise 10" }).waitFor();
});

async function writeOutline(text: string): Promise<void> {
  const { keyboard } = page;
  let level = 0;
  for (const [number, line] of text.trim().split("\n").entries()) {
    const [, spaces, command, written, end] = /^( *)(\/\S+ )?(.*?)(##\S+)?$/.exec(line)!;
    if (number > 0) await keyboard.press("Enter");
    for (; level < spaces.length / 2; level++) await keyboard.press("Tab");
    for (; level > spaces.length / 2; level--) await keyboard.press("Shift+Tab");
    if (command) await press(page, command.trim(), "Enter");
    await keyboard.type(written);
    if (end) await press(page, end, "Enter");
    // The next line is the first part of the answer.
    if (written.endsWith(">>")) level++;
  }
}
