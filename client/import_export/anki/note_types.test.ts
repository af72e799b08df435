/*
 * Checks how fields and cards of a note type are sorted into question, answer, details and the
 * rest, and how readings in square brackets become small raised text. Most cases build a type with
 * `typeOf`, hand it to `planNote` with callbacks that say which fields are filled, and compare
 * places of fields, counted from 0, and card types by template number.
 */
import { expect, test } from "vitest";
import { withRaisedReadings } from "./field_text.ts";
import { planNote } from "./note_types.ts";

const typeOf = (front: string, back: string, fields: string[]) => ({
  id: "1",
  name: "Type",
  isClozeModel: false,
  fieldNames: fields,
  templateData: [{ front, back }],
});

// In the first case the typed box is taken out of the question, so Back still counts as added by
// the answer. In the second, Rank and Back are both added, but Rank is a counting field and gives
// way to Back.
test.each([
  ["is typed", "{{Front}}\n\n{{type:Back}}", "{{Front}}\n<hr id=answer>\n{{type:Back}}", ["Front", "Back"]],
  ["follows the rank of a word", "{{Front}}", "{{FrontSide}}{{Rank}}{{Back}}", ["Front", "Rank", "Back"]],
])("the answer that %s is the back", (_, front, back, fields) => {
  const plan = planNote({ ...typeOf(front, back, fields), countingFields: ["Rank"] }, () => true);
  expect([fields[plan.key!], fields[plan.value!], plan.cardTypeOf(0)]).toEqual(["Front", "Back", "f"]);
});

test("readings stand small beside their words", () => {
  // The space that only marks where the word begins goes away, while the sound keeps its brackets.
  expect(withRaisedReadings("これは 私[わたし]の <b>本[ほん]</b>[sound:a.mp3]")).toBe(
    "これは私<sup>わたし</sup>の <b>本<sup>ほん</sup></b>[sound:a.mp3]",
  );
});

test("a picture within the text with readings holds nothing up", () => {
  // An unbroken run of 200,000 characters makes a pattern that rescans from each position costly
  // enough to notice.
  const picture = `<img src="data:image/png;base64,${"a".repeat(200_000)}">`;
  expect(withRaisedReadings(`${picture}本[ほん]`)).toBe(`${picture}本<sup>ほん</sup>`);
});

test("a number is the answer where no other field has words", () => {
  const type = typeOf("{{Front}}", "{{Order}}{{Picture}}", ["Front", "Order", "Picture"]);
  // Order is a counting field and Picture has no words, so the choice falls back to all added
  // fields, and the first of them, 1, wins.
  const plan = planNote(
    { ...type, countingFields: ["Order"] },
    () => true,
    (field) => field === 0,
  );
  expect(plan.value).toBe(1);
});

test("further cards ask for a detail, or by one", () => {
  const type = typeOf("{{Word}}", "{{Meaning}}", ["Word", "Meaning", "Reading", "Sound"]);
  const further = [
    { front: "{{Word}}", back: "{{FrontSide}}{{Reading}}" },
    { front: "{{Sound}}", back: "{{FrontSide}}{{Word}}{{Meaning}}" },
    { front: "{{Sound}}", back: "{{Word}}" },
    { front: "{{Sound}}", back: "{{Meaning}}" },
  ];
  const plan = planNote({ ...type, templateData: [...type.templateData, ...further] }, () => true);
  // Card 3 asks by Sound for the line just as card 2 does, so only card 2 stays. Card 4 shows
  // neither Word nor a field with readings.
  expect([1, 2, 3, 4].map((ord) => plan.detailCardOf(ord))).toEqual([
    { field: 2, cardType: "f" },
    { field: 3, cardType: "b" },
    undefined,
    undefined,
  ]);
});

// Here Reading is the value and Meaning a detail. An answer without Word counts only if it shows
// Reading, the question doesn't, and some template gives Reading a filter for readings.
test.each([
  ["how it is read", "{{Meaning}}", "{{FrontSide}}{{furigana:Reading}}", { field: 2, cardType: "b" }],
  ["nothing but what the question shows", "{{Meaning}}{{kana:Reading}}", "{{furigana:Reading}}", undefined],
  ["another field", "{{Meaning}}", "{{Reading}}", undefined],
])("a card that asks by the meaning and answers with %s", (_, front, back, expected) => {
  const type = typeOf("{{Word}}", "{{Reading}}{{Meaning}}", ["Word", "Reading", "Meaning"]);
  const plan = planNote({ ...type, templateData: [...type.templateData, { front, back }] }, () => true);
  expect(plan.detailCardOf(1)).toEqual(expected);
});

test("a sound that only a comment names is heard with the answer", () => {
  const type = typeOf("{{Word}}", "{{Meaning}}<!-- {{Sound}}-->", ["Word", "Meaning", "Sound"]);
  const further = { front: "{{Word}}", back: "<!--{{Sound}}-->" };
  const plan = planNote(
    { ...type, templateData: [...type.templateData, further] },
    () => true,
    () => true,
    (field) => field === 2,
  );
  // Sound is in no visible part, yet it lands among the details. The second card adds no visible
  // field, so it is no card of a detail.
  expect([plan.details, plan.others, plan.detailCardOf(1)]).toEqual([[2], [], undefined]);
});

test("a card without an answer is none here", () => {
  const plan = planNote(typeOf("{{Front}}", "{{Back}}", ["Front", "Back"]), (field) => field === 0);
  // Back is empty, so there is no value, and even the first card has no type.
  expect([plan.key, plan.cardTypeOf(0)]).toEqual([0, undefined]);
});
