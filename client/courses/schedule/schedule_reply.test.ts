/*
 * Tests how a raw reply becomes schedule items: `parseClassTodoReply` reads the JSON and
 * `cleanItems` then sorts out days, times and blank entries. The helpers build replies from one
 * complete exam, so that each test states only what differs from it. The last table tries
 * `normalizeTime` alone.
 */
import { expect, test } from "vitest";
import { cleanItems, parseClassTodoReply } from "./schedule_reply.ts";
import { normalizeTime } from "./times.ts";

const item = (title: string, more: object = {}) => ({
  title,
  evidence: "as it says",
  dueDate: "2027-10-12",
  dueTime: "9:00",
  endTime: "10:30",
  kind: "exam",
  ...more,
});
const reply = (...todos: object[]) => JSON.stringify({ todos, weeklyClasses: [], termStartDate: "2027-09-06" });
const titlesOf = (text: string) => {
  const { truncated, value } = parseClassTodoReply(text);
  return { titles: cleanItems(value).map(({ title }) => title), truncated };
};

test("a reply that was cut off keeps what is whole of it", () => {
  const whole = reply(...["one", "two", "three {[", 'four "]"', "five"].map((title) => item(title)));
  // The cut falls inside the evidence of "five", so four items are whole. Brackets and escaped
  // quotes in the titles must count as text, or the repair would end at the wrong place.
  const cut = whole.slice(0, whole.indexOf("five") + 20);
  expect(titlesOf(cut)).toEqual({ titles: ["one", "two", "three {[", 'four "]"'], truncated: true });
  expect(titlesOf(`\`\`\`json\n${whole}\n\`\`\``)).toMatchObject({ truncated: false, titles: { length: 5 } });
});

test("more than 500 items are too many", () => {
  const many = titlesOf(reply(...Array.from({ length: 600 }, (_, index) => item(`${index}`))));
  expect([many.titles.length, many.truncated]).toEqual([500, true]);
});

test.each(['{"todos":"none"}', "Here are your dates", "null"])("%s is no schedule", (text) => {
  // The first and the last are valid JSON of a wrong shape, while the sentence is no JSON at all.
  // Both ways of failing must carry the diagnostics.
  expect(() => parseClassTodoReply(text)).toThrow(
    expect.objectContaining({ diagnostics: expect.objectContaining({ replyLength: text.length }) }),
  );
});

test("only real days and times are taken over, and items that the source names", () => {
  const { value } = parseClassTodoReply(
    reply(
      item(" Midterm ", { dueDate: "2027-02-30", endTime: "9:00" }),
      item("Without evidence", { evidence: " " }),
      item("Of no kind", { kind: "party" }),
      item("Long ago", { dueDate: "2020-01-01" }),
    ),
  );
  // The impossible day becomes null, so `today` cannot rule Midterm out. Its end goes too, as
  // 09:00 is not after 09:00.
  const found = cleanItems(value, { today: "2027-01-01" });
  expect(found).toEqual([
    expect.objectContaining({ title: "Midterm", dueDate: null, dueTime: "09:00", endTime: null }),
  ]);
});

test.each([
  ["9:00", "09:00"],
  ["12:15 am", "00:15"],
  ["2 p.m.", "14:00"],
  ["14h30", "14:30"],
  ["09:30:00", "09:30"],
  ["25:00", null],
  ["noon", null],
  ["", null],
])("%s is the time %s", (text, time) => expect(normalizeTime(text)).toBe(time));
