/*
 * Checks how cards are split into rounds, how a place is kept as text and read back, and which
 * answers are offered.
 */
import { expect, test } from "vitest";
import { canChoose, choicesFor, placeFromText, placeToText, roundsOf } from "./rounds.ts";

const cards = (...answers: string[]) => answers.map((answerText, n) => ({ id: String(n), answerText }));

test("no round is much shorter than the others", () => {
  // Eleven cards need three rounds; the cuts fall at 3.67 and 7.33, rounded to 4 and 7, hence 4, 3
  // and 4.
  expect([0, 4, 5, 6, 11].map((count) => roundsOf(Array(count).fill(0)).map(({ length }) => length))).toEqual([
    [],
    [4],
    [5],
    [3, 3],
    [4, 3, 4],
  ]);
});

test("who comes back goes on with the cards that were left, unless the rounds are others", () => {
  const rounds = roundsOf(cards("a", "b", "c", "d", "e", "f"));
  // Left in another order than the round has, so the test also holds the order fast.
  const place = { round: 1, left: [rounds[1]![2]!, rounds[1]![0]!] };
  expect(placeFromText(placeToText(place), rounds)).toEqual(place);
  expect(placeFromText(placeToText({ round: 1, left: [] }), rounds)).toEqual({ round: 1, left: [] });
  const beginning = { round: 0, left: rounds[0] };
  expect(["", "1 gone", "7"].map((text) => placeFromText(text, rounds))).toEqual([beginning, beginning, beginning]);
});

test("the choices are different answers of like length, in one order, with the right one among them", () => {
  const all = cards("Paris", "paris", "Rome", "Oslo", "A city on the Danube", "Madrid");
  const texts = choicesFor(all[0]!, all).map(({ answerText }) => answerText);
  // "paris" is the right answer again, and the city on the Danube differs most in length.
  expect([...texts].sort()).toEqual(["Madrid", "Oslo", "Paris", "Rome"]);
  expect(choicesFor(all[0]!, all).map(({ answerText }) => answerText)).toEqual(texts);
  expect([canChoose(all), canChoose(cards("a", "A", "b"))]).toEqual([true, false]);
});
