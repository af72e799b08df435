/*
 * Checks how a quiz made from part of a section is matched back to that section. The quiz outlines
 * come from the real restriction step, which drops headings left without bullets and so renumbers
 * topics; matching therefore goes by bullet keys, not by paths.
 */
import { expect, test } from "vitest";
import { type LearnPdfSection, notBegun } from "#client/records/learning_source.ts";
import { bulletKeyOf } from "../../plan/state/topic_tree.ts";
import {
  bulletKeysByNumber,
  hasSameBullets,
  pathsOfSameTopics,
  restrictSectionToFocusBullets,
} from "./quiz_outline.ts";

const outlineText = ["# Cells", "- Small", "# Genes", "- DNA", "- RNA", "# Water", "- Wet"];
const section: LearnPdfSection = {
  ...{ sectionId: "1", title: "", includedH1Sections: [1], headers: [], progress: notBegun },
  ...{ outlineText, outlineTextWithPages: outlineText },
};
const quizOn = (...bullets: string[]) => restrictSectionToFocusBullets(section, bullets.map(bulletKeyOf)).outlineText;

// With DNA, RNA and Wet kept, Genes moves from path 2 to 1. With DNA alone, RNA still counts as
// foreign to Genes, so no path is answered.
test.each([
  ["all of it", outlineText, ["2"], ["2"]],
  ["two topics", quizOn("DNA", "RNA", "Wet"), ["1"], ["2"]],
  ["the last topic", quizOn("Wet"), ["1"], ["3"]],
  ["half a topic", quizOn("DNA"), ["1"], []],
])("topics of a quiz on %s are found in the section", (_, ofQuiz, paths, expected) => {
  expect(pathsOfSameTopics(outlineText, ofQuiz, paths)).toEqual(expected);
});

test("a quiz that was begun on other topics is another one", () => {
  const keys = bulletKeysByNumber(quizOn("Wet"));
  expect(hasSameBullets(quizOn("Wet"), keys)).toBe(true);
  expect(hasSameBullets(quizOn("DNA"), keys)).toBe(false);
  expect(hasSameBullets(outlineText, keys)).toBe(false);
});
