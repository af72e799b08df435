/*
 * Cuts one sample reply off at chosen words and checks which steps the parser gives at each
 * length.
 */
import { expect, test } from "vitest";
import { parseExplanationSteps } from "./explanation_steps.ts";

const reply = JSON.stringify({
  kind: "explanation",
  steps: [{ title: "Ice", text: "It floats." }, { title: "Why", text: "It is lighter." }, { text: "Nameless" }],
  remember: "Density",
});

test("steps show when they are whole, and the one being written by its title", () => {
  const upTo = (words: string) => parseExplanationSteps(reply.slice(0, reply.indexOf(words) + words.length), false);
  // The last step of a growing reply counts as unfinished until another follows, even when its
  // text is all there.
  expect(upTo('"It floats."')).toEqual({ steps: [], writingTitle: "Ice" });
  expect(upTo('"It is')).toEqual({ steps: [{ title: "Ice", text: "It floats." }], writingTitle: "Why" });
  // Still two: the third step has no title and is dropped.
  expect(upTo('"Dens').steps).toHaveLength(2);
  expect(parseExplanationSteps(reply, true)).toMatchObject({
    steps: [{ title: "Ice" }, { title: "Why" }],
    remember: "Density",
  });
  expect(() => parseExplanationSteps("<html>", true)).toThrow();
});
