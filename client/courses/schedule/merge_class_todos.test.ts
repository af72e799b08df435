import { expect, test } from "vitest";
import type { ClassTodosRecord, ScheduleItem } from "./class_todos.ts";
import { mergeClassTodos } from "./merge_class_todos.ts";

const exam = (title: string, dueDate: string): ScheduleItem => ({
  title,
  dueDate,
  dueTime: null,
  endTime: null,
  evidence: title,
  kind: "exam",
});
const lecture = (title: string, dueDate: string, dueTime = "09:00"): ScheduleItem => ({
  ...exam(title, dueDate),
  dueTime,
  kind: "lecture",
});
const empty: ClassTodosRecord = { todos: [], processedSources: [] };
const read = (record: ClassTodosRecord, items: ScheduleItem[], replaces = false) =>
  mergeClassTodos(record, items, { sourceZibId: "source", sourceKey: replaces ? "schedule" : "file", replaces });
const listed = ({ todos }: ClassTodosRecord) =>
  todos.map(({ dueDate, dueTime, title }) => [title, dueDate, dueTime].filter(Boolean).join(" "));

// Each row has a first reading, a replacing second one and the expected list. A unique title may
// move by any distance, as Midterm does by two days. A changed title must be at most a day off,
// and the longer one must contain all words of the shorter, at least two: "Final exam" is enough,
// "Final" is not.
test.each<[string, ScheduleItem[], ScheduleItem[], string[]]>([
  [
    "an exam and its retake a day later are two",
    [exam("Anatomy practical", "2027-10-12")],
    [exam("Anatomy practical", "2027-10-12"), exam("Anatomy practical retake", "2027-10-13")],
    ["Anatomy practical 2027-10-12", "Anatomy practical retake 2027-10-13"],
  ],
  [
    "daily quizzes all stay",
    [exam("Lab quiz 1", "2027-10-11"), exam("Lab quiz 2", "2027-10-12")],
    [exam("Lab quiz 1", "2027-10-11"), exam("Lab quiz 2", "2027-10-12"), exam("Lab quiz 3", "2027-10-13")],
    ["Lab quiz 1 2027-10-11", "Lab quiz 2 2027-10-12", "Lab quiz 3 2027-10-13"],
  ],
  [
    "an exam that has moved by two days is the same one",
    [exam("Midterm", "2027-10-12")],
    [exam("Midterm", "2027-10-14")],
    ["Midterm 2027-10-14"],
  ],
  [
    "one with a longer name, a day later, is the same one",
    [exam("Final exam", "2027-12-12")],
    [exam("Final exam biology", "2027-12-13")],
    ["Final exam biology 2027-12-13"],
  ],
  [
    "one word that two titles share is not enough",
    [exam("Final", "2027-12-12")],
    [exam("Final biology", "2027-12-13")],
    ["Final 2027-12-12", "Final biology 2027-12-13"],
  ],
  [
    "a lecture at another hour is the same one",
    [lecture("Cells", "2027-09-06")],
    [lecture("Cells", "2027-09-06", "10:00")],
    ["Cells 2027-09-06 10:00"],
  ],
  [
    "which of several lectures of one title has moved, nobody knows",
    [lecture("Biology", "2027-09-06"), lecture("Biology", "2027-09-08")],
    [lecture("Biology", "2027-09-06"), lecture("Biology", "2027-09-09")],
    ["Biology 2027-09-06 09:00", "Biology 2027-09-08 09:00", "Biology 2027-09-09 09:00"],
  ],
])("%s", (_, before, after, expected) => {
  const merged = read(read(empty, before), after, true);
  expect(listed(merged)).toEqual(expected);
  // The same schedule once more changes nothing.
  expect(listed(read(merged, after, true))).toEqual(expected);
  expect(merged.processedSources).toEqual(["source:file", "source:schedule"]);
});

test("what a file says in passing changes nothing that is known", () => {
  const known = read(empty, [exam("Midterm", "2027-10-12")], true);
  // Without `replaces` no title is looked up on other days, and the one word "midterm" is too
  // little for isSameEvent.
  expect(listed(read(known, [exam("Midterm exam", "2027-10-13")]))).toHaveLength(2);
  expect(listed(read(known, [exam("Midterm", "2027-10-12")]))).toEqual(["Midterm 2027-10-12"]);
});

test("a second schedule has exams of its own, and the first one, uploaded again, moves those that it has named", () => {
  const upload = (record: ClassTodosRecord, sourceZibId: string, items: ScheduleItem[]) =>
    mergeClassTodos(record, items, { sourceZibId, sourceKey: "schedule", replaces: true });
  const ofLecture = (day: string) => [exam("Quiz 1", day), exam("Midterm", "2027-10-20"), exam("Final", "2027-12-12")];
  const ofLab = [exam("Quiz 1", "2027-10-16"), exam("Lab report", "2027-10-23"), exam("Practical", "2027-11-02")];
  // The lab names one of the lecture's three exams, Quiz 1. That is less than half, 1 against 1.5,
  // so the lecture schedule does not count as read again and its quiz stays put.
  const both = upload(upload(empty, "lecture", ofLecture("2027-10-10")), "lab", ofLab);
  const quizzes = (record: ClassTodosRecord) => listed(record).filter((title) => title.startsWith("Quiz"));
  expect(quizzes(both)).toEqual(["Quiz 1 2027-10-10", "Quiz 1 2027-10-16"]);
  // Now all three of the lecture's exams are named, but again only one of the lab's, so the quiz
  // of the 10th moves to the 12th and the lab's stays.
  const again = upload(both, "lecture again", ofLecture("2027-10-12"));
  expect(quizzes(again)).toEqual(["Quiz 1 2027-10-12", "Quiz 1 2027-10-16"]);

  // By then topics are known, the exam has a longer name, and the class another hour.
  const term = ["2027-09-06", "2027-09-13", "2027-09-20"];
  const first = upload(empty, "first", [
    ...term.map((day) => lecture("Biology", day)),
    exam("Midterm exam", "2027-10-12"),
  ]);
  // Biology is matched by title and day, the guest lecture by the day and hour of the third
  // Biology, and the midterm because both words of its old title are in the new one.
  const second = upload(first, "second", [
    ...term.slice(0, 2).map((day) => lecture("Biology", day, "10:00")),
    lecture("Guest lecture", term[2]!),
    exam("Midterm exam (chapters 1 to 5)", "2027-10-12"),
  ]);
  expect(listed(second)).toEqual([
    "Biology 2027-09-06 10:00",
    "Biology 2027-09-13 10:00",
    "Guest lecture 2027-09-20 09:00",
    "Midterm exam (chapters 1 to 5) 2027-10-12",
  ]);
});

test("lecture and lab have the same topics, and each moves by its own schedule", () => {
  const upload = (record: ClassTodosRecord, sourceZibId: string, items: ScheduleItem[]) =>
    mergeClassTodos(record, items, { sourceZibId, sourceKey: "schedule", replaces: true });
  const topics = ["Cells", "Membranes", "Enzymes"];
  // Three weekly lectures span 14 days, just enough for the merge to take `name` as that of a
  // weekly class. `first` has to be a single digit, or the quiz day is no valid day text.
  const weekly = (name: string, first: number, time: string): ScheduleItem[] => [
    ...topics.map((topic, week) => ({
      ...lecture(topic, `2027-09-${String(first + 7 * week).padStart(2, "0")}`, time),
      evidence: name,
    })),
    exam("Quiz 1", `2027-10-0${first}`),
  ];
  const mondays = ["Cells 2027-09-06 09:00", "Membranes 2027-09-13 09:00", "Enzymes 2027-09-20 09:00"];
  const labs = [
    ...["Cells 2027-09-08 14:00", "Membranes 2027-09-15 14:00", "Enzymes 2027-09-22 14:00"],
    "Quiz 1 2027-10-08",
  ];
  // The topics are kept apart by class name and hour. Quiz 1 alone is one in four, too few for the
  // lecture schedule to count as read again.
  const both = upload(
    upload(empty, "lecture", weekly("Biology", 6, "09:00")),
    "lab",
    weekly("Biology lab", 8, "14:00"),
  );
  expect(listed(both)).toEqual([...mondays, "Quiz 1 2027-10-06", ...labs]);
  const tuesdays = ["Cells 2027-09-07 09:00", "Membranes 2027-09-14 09:00", "Enzymes 2027-09-21 09:00"];
  const moved = upload(both, "lecture again", weekly("Biology", 7, "09:00"));
  expect(listed(moved)).toEqual([...tuesdays, "Quiz 1 2027-10-07", ...labs]);
  // With both classes in one upload each topic stands twice; the merge counts titles within a
  // class, so each still finds its one counterpart.
  const bothAgain = [...weekly("Biology", 7, "09:00"), ...weekly("Biology lab", 8, "14:00")];
  expect(listed(upload(both, "one for both", bothAgain))).toEqual(expect.arrayContaining([...tuesdays, ...labs]));
  // The check before this allows extra entries, so this one makes sure that the Monday lecture was
  // moved and not kept beside its new day.
  expect(listed(upload(both, "one for both", bothAgain))).not.toContain(mondays[0]);
  // Another name for the class is no other class while it has the same hours.
  expect(listed(upload(moved, "third", weekly("BIO 101", 7, "09:00")))).toEqual(listed(moved));
});
