import { expect, test } from "vitest";
import { canChoose, choicesFor, roundsOf } from "./rounds.ts";

const cards = (...answers: string[]) => answers.map((answerText, n) => ({ id: String(n), answerText }));

test("no round is much shorter than the others", () => {
  expect([0, 4, 5, 6, 11].map((count) => roundsOf(Array(count).fill(0)).map(({ length }) => length))).toEqual([
    [],
    [4],
    [5],
    [3, 3],
    [4, 3, 4],
  ]);
});

test("the choices are different answers of like length, in one order, with the right one among them", () => {
  const all = cards("Paris", "paris", "Rome", "Oslo", "A city on the Danube", "Madrid");
  const texts = choicesFor(all[0]!, all).map(({ answerText }) => answerText);
  expect([...texts].sort()).toEqual(["Madrid", "Oslo", "Paris", "Rome"]);
  expect(choicesFor(all[0]!, all).map(({ answerText }) => answerText)).toEqual(texts);
  expect([canChoose(all), canChoose(cards("a", "A", "b"))]).toEqual([true, false]);
});
