/*
 * Checks which days, times and priorities are read off the end of a text, and what the text keeps.
 * Most tests are tables whose rows go through read(), which flattens the result of
 * findTodoQuickEntry into plain values, so that a row can be compared with a short list. The clock
 * is fixed before each test, as every expected date is counted from it. The last tests run
 * addTaskFromTodoQuickEntry on Zibs of an outline and look at the text, status and dates that
 * these then have.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { RichText } from "#client/records/rich_text.ts";
import * as language from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { toDayText } from "./calendar_days.ts";
import { addTaskFromTodoQuickEntry, findTodoQuickEntry } from "./quick_entry.ts";
import { setTaskDueDate, type TaskDate, taskOfZib } from "./tasks.ts";

// A Sunday.
const setClock = (time: Date) => vi.spyOn(Date, "now").mockReturnValue(time.getTime());
// Months count from zero, so this is 27 December 2026 at 9:00, and it undoes a clock moved by the
// test before. Vitest would call a function returned from beforeEach as a cleanup, and the spy is
// a function, hence the void.
beforeEach(() => void setClock(new Date(2026, 11, 27, 9)));

/**
 * A day without a time gives "2026-12-28", one with a time "2026-12-28 17:00". A missing date
 * stays undefined, so a row can simply leave it out.
 */
const inWords = (when: TaskDate | undefined) => when && [toDayText(when.date), when.time].filter(Boolean).join(" ");

/**
 * The order is rest, due date, start date, priority, as in the rows below. If nothing is found,
 * the result is undefined and not a list.
 */
function read(text: RichText): unknown {
  const { rest, fields } = findTodoQuickEntry(text) ?? {};
  return rest && [rest, inWords(fields?.dueDate), inWords(fields?.startDate), fields?.priority];
}

// In "Pay  the rent, by Friday 5pm", the time goes first, then the day, then "by" and the comma,
// while the double space further in stays. "Revise from Monday until 12 January" takes two rounds:
// the due date from the end, then the start date from what is left. A weekday that is today means
// the one a week later: "sunday" is 3 January.
test.each<[string, string, string?, string?, number?]>([
  ["Pay the rent tomorrow", "Pay the rent", "2026-12-28"],
  ["Pay  the rent, by Friday 5pm", "Pay  the rent", "2027-01-01 17:00"],
  ["Call Anna at 9:30 today !1 ", "Call Anna", "2026-12-27 09:30", undefined, 1],
  ["Lunch sunday at 12 pm", "Lunch", "2027-01-03 12:00"],
  ["Revise from Monday until 12 January", "Revise", "2027-01-12", "2026-12-28"],
  ["Send it in 3 days", "Send it", "2026-12-30"],
  ["Renew the card next week", "Renew the card", "2027-01-03"],
  ["Feb 29th report Dec 28th", "Feb 29th report", "2026-12-28"],
  ["Party 2027-05-03", "Party", "2027-05-03"],
  ["Party 13 March 2027", "Party", "2027-03-13"],
  ["Pay 5/3/2027", "Pay", "2027-05-03"],
  ["Call the dentist the day after tomorrow", "Call the dentist", "2026-12-29"],
  ["Prepare slides for Friday", "Prepare slides", "2027-01-01"],
  ["Meet Tom next Tuesday", "Meet Tom", "2026-12-29"],
  ["Essay due on friday", "Essay", "2027-01-01"],
  ["Call Anna tomorrow 5 p.m.", "Call Anna", "2026-12-28 17:00"],
  ["Call Anna tomorrow 15h30", "Call Anna", "2026-12-28 15:30"],
  ["Meeting at 5pm on Friday", "Meeting", "2027-01-01 17:00"],
  ["Meeting from 5pm on Friday", "Meeting from 5pm", "2027-01-01"],
  ["Open from 9:00 until Friday", "Open from 9:00", "2027-01-01"],
  ["Take the 17:00 train on Friday", "Take the 17:00 train", "2027-01-01"],
  ["Study 2h tomorrow", "Study 2h", "2026-12-28"],
  ["Study 1h30 tomorrow", "Study 1h30", "2026-12-28"],
  ["Sleep 8h today", "Sleep 8h", "2026-12-27"],
  ["Talk Friday @3pm", "Talk", "2027-01-01 15:00"],
  ["Meeting 9am - 10am tomorrow", "Meeting 9am - 10am", "2026-12-28"],
])("“%s”", (text, ...expected) => {
  const [rest, ...fields] = expected;
  // Short rows are filled up to three fields with undefined, because toEqual compares the lengths
  // of lists.
  expect(read([text])).toEqual([[rest], ...[0, 1, 2].map((i) => fields[i])]);
});

// Each row fails for its own reason. "tomorrow" alone would leave no text for the to-do, "at
// 17:00" has no day, and "Black Friday" is the name of a day. In "tomorrow or on Friday" a second
// day stands before the last one, so both belong to the sentence.
test.each([
  "tomorrow",
  "Tomorrow is another day",
  "See you tomorrow.",
  "The train leaves at 17:00",
  "Meet on 31 April",
  "Version 3 of May",
  "Weekly review every friday",
  "Weekly review every 2nd friday",
  "Trains from Monday to Friday",
  "Gym Monday, Friday",
  "Ask whether Anna comes tomorrow or on Friday",
  "Ask about last friday",
  "Report of 20 December",
  "Score 5/3",
  "Get some sun",
  "Plan Black Friday",
  "Read page 5 tomorrow 7 a",
  "The cat sat",
])("“%s” is a text as it stands", (text) => {
  expect(read([text])).toBeUndefined();
});

// A row without a third column must stay as it stands. "Chương thứ sáu" is a chapter although it
// starts with a capital, since the first letter is lowered before the check. In "Kapitel 3 am
// Freitag", "am" is dropped before a time is looked for, or "3 am" would be three in the morning.
test.each<[string, string, string?]>([
  ["de", "Folien bis Freitag", "Folien"],
  ["de", "Kapitel 3 am Freitag", "Kapitel 3"],
  ["de", "Geöffnet von 9 bis 17 Uhr am Freitag", "Geöffnet von 9 bis 17 Uhr"],
  ["de", "Rückblick jeden Freitag"],
  ["de", "Züge von Montag bis Freitag"],
  ["de", "Joggen am Morgen"],
  ["es", "Reunión esta mañana"],
  ["fr", "Appeler Anna vendredi", "Appeler Anna"],
  ["fr", "Revue chaque vendredi"],
  ["fr", "Trains du vendredi"],
  ["es", "Tarea para el viernes", "Tarea"],
  ["es", "Revisión cada viernes"],
  ["da", "Ring til mor på fredag", "Ring til mor"],
  ["da", "Tog fra mandag til fredag"],
  ["pl", "Kupić ser w piątek", "Kupić ser"],
  ["ru", "Купить сыр в пятницу", "Купить сыр"],
  ["ru", "Уборка каждую пятницу"],
  ["ru", "Окружающая среда"],
  ["fi", "Soita Annalle perjantaina", "Soita Annalle"],
  ["tr", "Anna'yı ara cuma günü", "Anna'yı ara"],
  ["he", "לקנות לחם ביום שישי", "לקנות לחם"],
  ["vi", "Đọc bài thứ sáu"],
  ["vi", "Chương thứ sáu"],
  ["vi", "Gọi hỏi thứ sáu", "Gọi hỏi"],
  ["id", "Cuti 2 minggu"],
])("in the language %s, “%s”", (code, text, rest) => {
  vi.spyOn(language, "getInterfaceLanguageCode").mockReturnValue(code);
  vi.spyOn(language, "getInterfaceLocale").mockReturnValue(code);
  // The day is Friday in every row that has one, so the date can stand here: the first Friday
  // after the clock's Sunday.
  expect(read([text])).toEqual(rest && [[rest], "2027-01-01", undefined, undefined]);
  // Without this, the tests that follow would go on in the language of this row.
  vi.mocked(language.getInterfaceLanguageCode).mockRestore();
  vi.mocked(language.getInterfaceLocale).mockRestore();
});

// "Turn the heating on tomorrow" keeps its "on": before "today" and "tomorrow" that word is part
// of the sentence, whereas before "Friday" it is cut off.
test.each([
  ["es", "Comprar pan mañana", "Comprar pan"],
  ["es", "Tarea para mañana", "Tarea"],
  ["pl", "Kupić ser jutro", "Kupić ser"],
  ["fr", "Acheter du riz demain", "Acheter du riz"],
  ["ru", "Купить сыр завтра", "Купить сыр"],
  ["no", "Ring til mor i morgen", "Ring til mor"],
  ["en", "Turn the heating on tomorrow", "Turn the heating on"],
])("in the language %s, “%s” is for tomorrow", (code, text, rest) => {
  vi.spyOn(language, "getInterfaceLanguageCode").mockReturnValue(code);
  vi.spyOn(language, "getInterfaceLocale").mockReturnValue(code);
  expect(read([text])).toEqual([[rest], "2026-12-28", undefined, undefined]);
  vi.mocked(language.getInterfaceLanguageCode).mockRestore();
  vi.mocked(language.getInterfaceLocale).mockRestore();
});

// An hour with a bare unit counts from 7 on, or after a word like "om": "15h" is a time and "2h" a
// length, but "om 3 uur" is 03:00. In "de 14h à 16h" a second time stands before the last, so
// neither is taken and both stay in the text.
test.each<[string, string, string, string?]>([
  ["fr", "Dentiste demain à 15h", "Dentiste", "15:00"],
  ["fr", "Dentiste à 15 heures demain", "Dentiste", "15:00"],
  ["fr", "Dentiste 15h demain", "Dentiste", "15:00"],
  ["fr", "Réviser 2h demain", "Réviser 2h"],
  ["fr", "Cours de 14h à 16h demain", "Cours de 14h à 16h"],
  ["es", "Dentista mañana a las 15:00", "Dentista", "15:00"],
  ["es", "Dentista mañana a las 3 de la tarde", "Dentista", "15:00"],
  ["es", "Invitar a 5 mañana", "Invitar a 5"],
  ["de", "Zahnarzt morgen um 15 Uhr", "Zahnarzt", "15:00"],
  ["de", "Zahnarzt morgen 15 Uhr 30", "Zahnarzt", "15:30"],
  ["de", "Zahnarzt um 15:00 am Montag", "Zahnarzt", "15:00"],
  ["nl", "Studeren 2 uur morgen", "Studeren 2 uur"],
  ["nl", "Tandarts om 3 uur morgen", "Tandarts", "03:00"],
  ["da", "Tandlæge i morgen kl. 15", "Tandlæge", "15:00"],
  ["pl", "Dentysta jutro o godz. 15.30", "Dentysta", "15:30"],
  ["ru", "Отпуск 3 дня завтра", "Отпуск 3 дня"],
  ["ru", "Врач завтра в 3 часа дня", "Врач", "15:00"],
  ["vi", "Nha sĩ ngày mai lúc 15 giờ", "Nha sĩ", "15:00"],
  ["ja", "歯医者 明日 15時30分", "歯医者", "15:30"],
  ["ko", "치과 내일 오후 3시", "치과", "15:00"],
])("in the language %s, “%s” has the time that it names", (code, text, rest, time) => {
  vi.spyOn(language, "getInterfaceLanguageCode").mockReturnValue(code);
  vi.spyOn(language, "getInterfaceLocale").mockReturnValue(code);
  const day = ["2026-12-28", time].filter(Boolean).join(" ");
  expect(read([text])).toEqual([[rest], day, undefined, undefined]);
  vi.mocked(language.getInterfaceLanguageCode).mockRestore();
  vi.mocked(language.getInterfaceLocale).mockRestore();
});

test("what stands before the last words stays as it is", () => {
  const reference = { i: "q", _id: "note" } as const;
  // Once "tomorrow" is taken, nothing is left of the last string, and it is dropped instead of
  // staying behind as an empty one.
  expect(read([reference, " tomorrow"])).toEqual([[reference], "2026-12-28", undefined, undefined]);
  // Only a plain string at the end is read, so a formatted piece is left alone whatever it says.
  expect(read([{ i: "m", text: "tomorrow", b: true }])).toBeUndefined();
});

// At 0:32 the learning day is still 31 December, so "today" is that day. "Today 9am" would then be
// over already, and the text is read again with the clock's own date, which gives 1 January. At
// 4:01 both days are the same.
test.each([
  [new Date(2027, 0, 1, 0, 32), "2026-12-31", "2027-01-01", "2027-01-01 09:00"],
  [new Date(2027, 0, 1, 4, 1), "2027-01-01", "2027-01-02", "2027-01-01 09:00"],
])("at %s, today is the day whose page is today's, and a morning the coming one", (clock, ...days) => {
  setClock(clock);
  const found = ["Pay today", "Pay tomorrow", "Pay today 9am"].map((text) => findTodoQuickEntry([text])!);
  expect(found.map(({ fields }) => inWords(fields.dueDate))).toEqual(days);
});

// It runs before the first test of the file, although it stands this far down.
beforeAll(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

test("only for who wants it, a line becomes a to-do; one that is done stays done", async () => {
  const zib = await openOutline("a\nb", { a: { key: ["Pay tomorrow"] }, b: { key: ["Call tomorrow"] } });
  // The false holds for one call only; the calls in the loop below get the real setting again.
  vi.spyOn(UserDataStore.enableTodoPage, "getNonReactive").mockReturnValueOnce(false);
  expect(await addTaskFromTodoQuickEntry(zib("a"))).toBe(false);
  // Finished before its text is read, to show that the new due date does not open it again.
  await zib("b").setTodoStatus("Finished");
  for (const id of ["a", "b"]) expect(await addTaskFromTodoQuickEntry(zib(id))).toBe(true);
  expect(["a", "b"].map((id) => [zib(id).key, zib(id).getTodoStatus()])).toEqual([
    [["Pay"], "Unfinished"],
    [["Call"], "Finished"],
  ]);
  expect(taskOfZib(zib("a")).dueDate).toBeDefined();
});

test("who puts a to-do off to another day keeps its time", async () => {
  const zib = (await openOutline("a", { a: { key: ["Dentist tomorrow"] } }))("a");
  // Gives the Zib a time that its text does not mention. The text then supplies the day, 28
  // December, and 09:30 is carried over.
  await setTaskDueDate(zib, { date: new Date(2027, 0, 1), time: "09:30" });
  await addTaskFromTodoQuickEntry(zib);
  expect(inWords(taskOfZib(zib).dueDate)).toBe("2026-12-28 09:30");
  // The first call has cut "tomorrow" out of the text, so it has to be written anew. This time it
  // names an hour, which wins over the stored 09:30.
  await zib.update({ key: ["Dentist tomorrow 11:00"] });
  await addTaskFromTodoQuickEntry(zib);
  expect(inWords(taskOfZib(zib).dueDate)).toBe("2026-12-28 11:00");
});
