/*
 * Pins down which typed answers count as the same by comparing text alone: other notation passes,
 * while another sign, operator, unit or bracket does not.
 */
import { expect, test } from "vitest";
import { isSameAnswer } from "./grade_answer.ts";

// For 10³, "10^3" passes but "103" fails, since losing the exponent's mark makes another number.
test.each<[right: string, given: string, isSame: boolean]>([
  ["−3", "-3", true],
  ["−3", "3", false],
  ["x ≤ 3", "x <= 3", true],
  ["x ≤ 3", "x ≥ 3", false],
  ["distance ÷ time", "distance/time", true],
  ["distance ÷ time", "distance × time", false],
  ["10³", "10^3", true],
  ["10³", "103", false],
  ["5 €", "5 $", false],
  ["$x^2$", "x^2", true],
  ["C#", "C", false],
  ["√2", "2", false],
  ["[0, 1)", "(0, 1]", false],
  ["a && b", "a || b", false],
  ["R&D", "R & D", true],
  ["x != 0", "x = 0", false],
  ["↑ heart rate", "heart rate", false],
  [";", ":", false],
  ["`;`", " ; ", true],
  ["¡Hola!", "hola", true],
  ["Cl⁻", "Cl", false],
  ["की", "का", false],
  ["שָׁלוֹם", "שלום", true],
  ["The nucleus.", "nucleus", true],
])("%s: %s", (right, given, isSame) => expect(isSameAnswer(right, given)).toBe(isSame));
