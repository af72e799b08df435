/*
 * Runs the check of a first PDF against a table of file choices, with a limit of 1 MB in place of
 * the default.
 */
import { expect, test } from "vitest";
import { validateOnboardingPdf } from "./first_pdf.ts";

const MEGABYTE = 1_000_000;
/**
 * The upper-case ending shows that the extension is matched without regard to case.
 */
const pdf = (size: number) => new File([new Uint8Array(size)], "Cells.PDF");

// One byte too many is told as 2 MB, since the size is rounded up: 1.000001 becomes 2.
test.each([
  ["as large as allowed", [pdf(MEGABYTE)], "Cells.PDF"],
  ["a byte more", [pdf(MEGABYTE + 1)], "This file is 2 MB. Choose a file up to 1 MB."],
  ["empty", [pdf(0)], "This file is empty. Choose another file."],
  ["two at once", [pdf(1), pdf(1)], "Choose one PDF file."],
  ["something else", [new File(["a"], "Cells.docx")], "Choose one PDF file."],
  ["nothing", [], undefined],
])("a first PDF may be %s", (_, files, outcome) => {
  // Turns a thrown refusal into its text, so one column can hold names and messages alike.
  const choose = () => {
    try {
      return validateOnboardingPdf(files, MEGABYTE)?.name;
    } catch (error) {
      return (error as Error).message;
    }
  };
  expect(choose()).toBe(outcome);
});
