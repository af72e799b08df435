/*
 * Checks which class names are offered for the typed text “bio” under different decisions of the
 * server, in the order offered.
 */
import { expect, test } from "vitest";
import { suggestionsOf } from "./class_options.ts";

const existingClass = { _id: "c", institutionId: "i", className: "Biology", courseCode: " " };
const other = { className: "Botany", courseCode: "BOT 1" };

// An existing class counts only with “allow” and “use_existing”; with “refuse” it is passed over
// for the other suggestion.
test.each([
  ["allow", { existingClass }, ["Biology"]],
  ["use_existing", { existingClass }, ["Biology"]],
  ["allow", {}, ["bio", "Botany"]],
  ["use_canonical", { canonicalClass: { className: "Biology I" } }, ["Biology I", "Botany"]],
  ["use_canonical", {}, ["Botany"]],
  ["refuse", { existingClass }, ["Botany"]],
])("%s with %j offers %j", (decision, more, expected) => {
  const offered = suggestionsOf("bio", { decision, suggestedClasses: [other], ...more });
  expect(offered.map(({ className }) => className)).toEqual(expected);
});
