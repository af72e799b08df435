/*
 * Checks that codes and names of languages lead to one code, and unknown or absent ones to none.
 */
import { expect, test } from "vitest";
import { codeOfHeardLanguage } from "./heard_language.ts";

test.each([
  ["de", "de"],
  ["German", "de"],
  [" english ", "en"],
  ["Español", "es"],
  ["norwegian", "nb"],
  ["Klingon", undefined],
  [undefined, undefined],
])("a server that has heard %j means %j", (heard, code) => {
  expect(codeOfHeardLanguage(heard)).toBe(code);
});
