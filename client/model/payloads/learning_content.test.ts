/*
 * Drives the learning content of a source through its methods and looks at the hidden children
 * that hold the records. It covers concurrent changes, how records spread over holders, the
 * tidying of older shapes, and the way through undo and trash. The first three tests work on a
 * small outline; the last opens a model on a test server and closes both again even when it fails.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { closeModels, openModel } from "../test_model.ts";
import { openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";

beforeEach(() => registerBuiltInPowerups([]));

const section = (sectionId: string, more = {}) => ({ sectionId, title: sectionId, ...more }) as LearnPdfSection;
const emptyExam = { questions: [] as unknown[] } as PracticeExam;
/**
 * Sorted, since the order of the map follows the ids of the holders and not the order of writing.
 */
const titlesOf = async (source: ZibObject) =>
  [...(await source.getLearningContent()).sections].map(([id, { title }]) => `${id}: ${title}`).sort();

test("two changes at once both stay, and a record that is written unchanged is no edit", async () => {
  const source = (await openOutline("pdf"))("pdf");
  await source.changeLearningContent(({ sections }) => sections.set("12.5-a", section("12.5-a")));
  const add = (term: string) =>
    source.changeLearningContent(({ sections }) => {
      const old = sections.get("12.5-a")!;
      sections.set("12.5-a", { ...old, keyTopics: [...(old.keyTopics ?? []), { term, definition: "" }] });
    });
  // Both calls read the old record inside their change, and changes of one source run one after
  // the other, so the second sees the topic of the first. Reading it outside could lose one.
  await Promise.all([add("a"), add("b")]);
  const { sections } = await source.getLearningContent();
  expect(sections.get("12.5-a")!.keyTopics).toHaveLength(2);

  const update = vi.spyOn(source.childrenZibLazy()[0]!, "update");
  // The copy is a new object, so identity does not settle it and the contents are compared,
  // without updatedAt.
  await source.changeLearningContent((draft) => draft.sections.set("12.5-a", { ...sections.get("12.5-a")! }));
  expect(update).not.toHaveBeenCalled();
});

test("each quiz has a holder of its own, which the next one takes over, and sections share theirs up to a size", async () => {
  const source = (await openOutline("pdf"))("pdf");
  const holders = () => source.childrenZibLazy();
  // Each section takes a little over 100,000 characters of JSON. Two stay below the limit of
  // 250,000, and the third would pass it and opens another holder. Quizzes are placed first, hence
  // 0, 0, 2, 1.
  const outlineText = ["x".repeat(100_000)];
  await source.changeLearningContent(({ sections, exams }) => {
    for (const id of ["1", "2", "3"]) sections.set(id, section(id, { outlineText }));
    for (const id of ["a", "b"]) exams.set(id, emptyExam);
  });
  expect(holders().map((holder) => Object.keys(holder.learn_pdf_sections ?? {}).length)).toEqual([0, 0, 2, 1]);
  // Deleting and adding are separate calls because free holders are sought before the changes of a
  // call are written: only the next call finds this one empty.
  await source.changeLearningContent(({ exams }) => exams.delete("a"));
  await source.changeLearningContent(({ exams }) => exams.set("c", emptyExam));
  expect(holders()).toHaveLength(4);
  expect([...(await source.getLearningContent()).exams.keys()].sort()).toEqual(["b", "c"]);
});

test("of copies the newest counts, and what lies on the source or under a wrong key is put right", async () => {
  const powerup = { applied_powerups: { lpc: { v: true } } };
  // The shapes to cope with are records on the source itself, two copies of a with stamps 5 and 4,
  // entries with nothing but storage notes, and sections nested under ch because a dot in an id
  // once split the key.
  const zib = await openOutline("pdf\n  h1\n  h2", {
    pdf: { learn_pdf_sections: { old: section("old") }, learn_pdf_exam_questions: { quiz: { examName: "Quiz" } } },
    h1: { ...powerup, learn_pdf_sections: { a: section("a", { updatedAt: 5 }), ",u": {}, gone: { ",u": 3 } } },
    h2: {
      ...powerup,
      learn_pdf_sections: {
        a: section("a", { title: "older", updatedAt: 4 }),
        ch: { 1: section("ch.1"), 2: section("ch.2") },
      },
    },
  } as Parameters<typeof openOutline>[1]);
  const expected = ["a: a", "ch.1: ch.1", "ch.2: ch.2", "old: old"];
  expect(await titlesOf(zib("pdf"))).toEqual(expected);
  for (let run = 0; run < 2; run++) await zib("pdf").ensureLearnPdfContentMigratedToChildren();
  expect(await titlesOf(zib("pdf"))).toEqual(expected);
  expect([...(await zib("pdf").getLearningContent()).exams.keys()]).toEqual(["quiz"]);
  const filledIn = (id: string) =>
    Object.entries(zib(id).learn_pdf_sections!).flatMap(([key, entry]) => (entry && "sectionId" in entry ? [key] : []));
  expect(filledIn("pdf")).toEqual([]);
  // Only one a is left, since all copies are cleared before the newest is written back. Escaped
  // dots keep an id in one key.
  expect([...filledIn("h1"), ...filledIn("h2")].sort()).toEqual(["a", "ch%2E1", "ch%2E2", "old"]);
});

test("undo passes by what is learnt, and a source comes back from the trash with all of it", async () => {
  const server = await TestServer.start();
  try {
    const { createZib, flush, undoHistory } = await openModel(server);
    const source = await createZib("userA", { key: ["old"] });
    await source.update({ key: ["new"] });
    await source.changeLearningContent(({ exams, sections }) => {
      sections.set("a", section("a"));
      exams.set("quiz", emptyExam);
    });
    // Learning changes stay out of the undo history, so a single undo reaches the key and leaves
    // the section.
    await undoHistory.undo();
    expect([source.key, await titlesOf(source)]).toEqual([["old"], ["a: a"]]);

    await source.remove(RemoveReason.TEST);
    await flush();
    const { fetchTrashPage } = await import("../trash/deleted_zibs.ts");
    const { restoreDeletedZibs } = await import("../trash/restoring.ts");
    const chosen = (await fetchTrashPage("userA")).deletedZib.filter(({ _id }) => _id === source._id);
    const [restored] = await restoreDeletedZibs(chosen, "userA");
    const { exams, sections } = await restored!.getLearningContent();
    expect([[...sections.keys()], [...exams.keys()]]).toEqual([["a"], ["quiz"]]);
  } finally {
    await closeModels();
    await server.stop();
  }
});
