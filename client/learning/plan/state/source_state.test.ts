/*
 * Checks how a source's plan and the person's own state are stored, merged and changed, and how
 * outline bullets map to topics. Most tests open an outline with one source, "pdf", store a plan
 * for it, change something and read the sections or the state back. The merge and the topic
 * mapping are tested on plain values, with no source.
 */
import { beforeEach, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import {
  buildWholeScopeSection,
  changeSection,
  learnPdfPageGetSectionsInOrder,
  learnPdfPageStoreSectionInteractiveTutorAnswer,
} from "./plan_sections.ts";
import {
  learnPdfPageGetState,
  learnPdfPageSetContentFamiliarity,
  learnPdfPageSetGeneratedContent,
  leaveOutChapter,
  leaveOutSection,
  mergeLearnPdfState,
} from "./source_state.ts";
import {
  changeTopics,
  listTopics,
  mapOutlineBulletsToTopicNodes,
  skippedBulletsOf,
  topicTreeOf,
} from "./topic_tree.ts";

beforeEach(() => registerBuiltInPowerups([]));

/**
 * Bullets are numbered from 1 through the whole outline, and the PAGES line takes no number: One
 * is 1, Two 2, Three 3, Four 4. The leaves are Parts, Kinds and Rest.
 */
const outlineText = ["# Cells", "- One", "## Parts", "- Two", "- PAGES 3", "## Kinds", "- Three", "# Rest", "- Four"];
const section = (sectionId: string): LearnPdfSection => ({
  sectionId,
  title: sectionId,
  includedH1Sections: [1],
  outlineText,
  outlineTextWithPages: outlineText,
  headers: [],
  progress: { hasLearned: false, didQuiz: false, didFlashcards: false, didOpenRead: false },
});

async function openSource(fields: object = {}): Promise<ZibObject> {
  const source = (await openOutline("pdf", { pdf: fields }))("pdf");
  // The functions under test get only an id and look it up in the current knowledge base, so that
  // has to be the source's owner.
  setCurrentKnowledgeBaseId(source.owner);
  return source;
}

const idsInOrder = async () => (await learnPdfPageGetSectionsInOrder("pdf"))?.map(({ sectionId }) => sectionId);
/**
 * Adds to what is there. Tests that want the old plan replaced override `replacesOld`.
 */
const plan = (...ids: string[]) => ({ sections: ids.map(section), plan: { generatedAt: 1 }, replacesOld: false });

test("a bullet counts for a leaf, and one above subheadings for the first of them", () => {
  const tree = topicTreeOf({ outlineText });
  const titles = [...mapOutlineBulletsToTopicNodes(outlineText, tree)].map(([number, { title }]) => [number, title]);
  expect(titles).toEqual([
    [1, "Parts"],
    [2, "Parts"],
    [3, "Kinds"],
    [4, "Rest"],
  ]);
  // Path "1" is Cells. Skipping it takes both its leaves along, hence bullets 1 to 3, and leaves
  // only Rest at path "2".
  const skipped = changeTopics(tree, (topic, path) => ({ ...topic, skipped: path === "1" }));
  expect([...skippedBulletsOf({ outlineText, topicProgressTree: skipped })]).toEqual([1, 2, 3]);
  expect(listTopics(skipped).map(({ path }) => path)).toEqual(["2"]);
});

test("more of a source adds sections and leaves those that are there", async () => {
  await openSource();
  await learnPdfPageSetGeneratedContent("pdf", plan("a", "b"));
  // The changed title is a mark: were the old section written anew by the second plan, it would
  // read "a" again.
  await changeSection("pdf", "a", (old) => ({ ...old, title: "read" }));
  await learnPdfPageSetGeneratedContent("pdf", plan("c"));
  expect(await idsInOrder()).toEqual(["a", "b", "c"]);
  expect((await learnPdfPageGetSectionsInOrder("pdf"))![0]!.title).toBe("read");
});

test("a section that is chosen in a chapter that is left out comes back alone", async () => {
  await openSource();
  const inChapter = (id: string, chapterIndex: number) => ({ ...section(id), chapterIndex });
  const chapters = [0, 1].map((index) => ({
    ...{ chapterIndex: index, title: `${index}`, startWordOffset: index, endWordOffset: index + 1 },
  }));
  await learnPdfPageSetGeneratedContent("pdf", {
    ...{ sections: [inChapter("a", 0), inChapter("b", 0), inChapter("c", 1)], plan: { chapters }, replacesOld: false },
  });
  const wanted = async () =>
    (await learnPdfPageGetSectionsInOrder("pdf"))!.flatMap((each) => (each.dontWantToLearn ? [] : each.sectionId));
  // This marks only the chapter. Sections a and b hold no mark of their own yet and count as left
  // out when they are read.
  await leaveOutChapter("pdf", 0, true);
  expect(await wanted()).toEqual(["c"]);
  // Chapter 0 loses its mark, which is first written into each of its sections and then taken off
  // b. Without that step a would come back too.
  await leaveOutSection("pdf", "b", false);
  expect(await wanted()).toEqual(["b", "c"]);
});

test("a new plan keeps what was mastered of the same bullets, and no old section or quiz", async () => {
  const source = await openSource();
  await learnPdfPageSetGeneratedContent("pdf", plan("a"));
  // Only the presence of an entry matters here, so an empty object will do.
  await source.changeLearningContent(({ exams }) => exams.set("quiz", {} as PracticeExam));
  await changeSection("pdf", "a", (old) => ({
    ...old,
    topicProgressTree: changeTopics(topicTreeOf(old), (topic) =>
      topic.title === "Rest" ? { ...topic, quiz_mastery: "got_right" } : topic,
    ),
  }));
  // Sections a and b share one outline, so the mastery collected from a fits the bullets of b. It
  // has to be collected before the old sections are deleted.
  await learnPdfPageSetGeneratedContent("pdf", { ...plan("b"), replacesOld: true });
  expect(await idsInOrder()).toEqual(["b"]);
  expect((await source.getLearningContent()).exams.size).toBe(0);
  const [made] = (await learnPdfPageGetSectionsInOrder("pdf"))!;
  expect(listTopics(topicTreeOf(made!)).map(({ topic }) => topic.quiz_mastery)).toEqual([
    "not_practiced",
    "not_practiced",
    "got_right",
  ]);
});

test("of two plans from two devices the one of the plan's record counts, whoever wrote last", () => {
  // The person's record is the later one, 9 against 5, and still loses the section order. Its
  // familiarity counts, since that is no part of the plan.
  const state = { sectionOrder: ["lost"], updatedAt: 9, contentFamiliarity: "know_well", lastOpenedSectionId: "" };
  const generation = { sectionOrder: ["won"], generatedAt: 5, updatedAt: 5 };
  const merged = mergeLearnPdfState("pdf", { learn_pdf_state: state, learn_pdf_generation: generation });
  expect(merged).toMatchObject({ sectionOrder: ["won"], generatedAt: 5, contentFamiliarity: "know_well" });
  expect(merged!.lastOpenedSectionId).toBeUndefined();
});

test("a plan in one record with the person's state survives a change of that state", async () => {
  const source = await openSource({
    learn_pdf_state: { sectionOrder: ["a"], generatedAt: 3, totalWordCount: 7, filteredOutline: "x" },
  });
  await learnPdfPageSetContentFamiliarity("pdf", "not_learned");
  expect(await learnPdfPageGetState("pdf")).toMatchObject({
    sectionOrder: ["a"],
    generatedAt: 3,
    totalWordCount: 7,
    contentFamiliarity: "not_learned",
  });
  // A field in neither list of known names is dropped on rewriting.
  expect(source.learn_pdf_state).not.toHaveProperty("filteredOutline");
});

test("what the person does leaves the plan's record alone: another device may have made a newer plan", async () => {
  const source = await openSource();
  await learnPdfPageSetGeneratedContent("pdf", plan("a"));
  const before = source.learn_pdf_generation;
  await learnPdfPageSetContentFamiliarity("pdf", "know_well");
  // Compares identity, not content: a rewritten record with the same plan would fail as well,
  // because its fresh `updatedAt` could beat a newer plan from elsewhere.
  expect(source.learn_pdf_generation).toBe(before);
});

test("answers beside a summary of the whole source are there again, also once their section is left out", async () => {
  await openSource();
  await learnPdfPageSetGeneratedContent("pdf", plan("a", "b"));
  const store = (question: string, key = "all") =>
    learnPdfPageStoreSectionInteractiveTutorAnswer("pdf", key, { question, typedAnswer: "So", isRight: true });
  // Gives one list of questions for each key under which answers are stored.
  const answered = async () => {
    const whole = buildWholeScopeSection("all", (await learnPdfPageGetSectionsInOrder("pdf"))!, []);
    return Object.values(whole?.interactiveTutorAnswers ?? {}).map((answers) => Object.keys(answers));
  };
  await store("How?", "a");
  // An answer stored for section a alone does not show beside the whole summary.
  expect(await answered()).toEqual([]);
  await store("Why?");
  await leaveOutSection("pdf", "a", true);
  await store("When?");
  // Both questions stand under one key, although a was left out between the two answers.
  expect(await answered()).toEqual([["Why?", "When?"]]);
});

test("answers beside a summary of some topics are stored with their section", async () => {
  await openSource();
  await learnPdfPageSetGeneratedContent("pdf", plan("a"));
  const answer = { question: "Why?", typedAnswer: "So", isRight: true };
  // The key starts with the id of section a, which is where the answer ends up, filed under the
  // whole key and then under its question.
  await learnPdfPageStoreSectionInteractiveTutorAnswer("pdf", "a:focused:1", answer);
  const [stored] = (await learnPdfPageGetSectionsInOrder("pdf"))!;
  expect(stored!.interactiveTutorAnswers).toMatchObject({ "a:focused:1": { "Why?": answer } });
});
