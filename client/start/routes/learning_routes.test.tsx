/*
 * Drives the learning and curriculum routes through a real Router with small fake screens, and
 * compares what was shown, where the window ended and which error was said. The mocks of
 * showScreen and of the switch between knowledge bases write into one array, shown; the fake
 * opener of email questions writes into opened. visit goes to an address, lets pending work run
 * and reads that record, which beforeEach empties. The curriculum is provided anew before each
 * test, because one of them takes it away.
 */
import { isValidElement, type ReactElement, type ReactNode } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { FastSession } from "#client/settings/fast_session.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { router } from "#client/window/routes/page_router.ts";
import { provide } from "#libs/shared/service.ts";
import { curriculumScreens, learningScreens } from "../needs.ts";
import { routes } from "./learning_routes.tsx";

// Router is imported inside the factory because vitest lifts vi.mock above the imports of the
// file.
vi.mock("#client/window/routes/page_router.ts", async () => {
  const { Router } = await import("#client/window/routes/router.ts");
  return { router: new Router({ startPath: "/notes" }) };
});
// A true answer would end the actions early, before they draw anything.
vi.mock("./required/check_redirects.ts", () => ({ checkRedirects: () => false }));
vi.mock("#client/window/screen/show_screen.tsx", () => ({ showScreen: (main: ReactNode) => shown.push(main) }));
vi.mock("./other_knowledge_base.tsx", () => ({
  switchKBOrShowMissingKBErrorWithLoader: async (id: string) => void shown.push(`switch to ${id}`),
}));
// Settings count as loaded at once, so no action waits for storage.
vi.spyOn(storesLoadState, "waitUntilLoaded").mockResolvedValue(undefined);
/**
 * vi.hoisted lifts the array above the imports as well, so it is there whenever a mock pushes into
 * it.
 */
const shown: ReactNode[] = vi.hoisted(() => []);

const screen = (name: string) => Object.assign(() => name, { displayName: name });
const opened: unknown[] = [];
const curriculum = {
  MCATScheduleConfigurePage: screen("Schedule"),
  scheduleSections: ["weeks"],
  MCATChapterQBankPage: screen("Questions"),
  MCATChapterPretestPage: screen("Pretest"),
  MCATAdminLesson: screen("Moderation"),
  MCATAdminPanelLessonEditor: screen("Editor"),
  MCATModeratorToolingOverride: screen("Override"),
  // Opening "cells" sets the tab to PDF. The rows below that expect MCATQBank therefore fail if a
  // route picks its tab before the lesson has opened.
  findLesson: async (id: string) =>
    id === "cells" ? { open: async () => void FastSession.openLearningPageTab.set("PDF") } : undefined,
};
provide(learningScreens, {
  NextCoursePage: screen("Course"),
  FeynmanPdfSectionPage: screen("Feynman"),
  OralExamPage: screen("Exam"),
  openStudyEmailQuestionFromEmail: async (...question) => void opened.push(question),
});
router.register({ name: "Root", path: "/", action() {} });
router.register({ name: "Notes", path: "/notes", action() {} });
// A route whose screen is not among the provided learningScreens, such as LearningExamPage, is
// left out here. That is why provide has to run before this loop.
for (const definition of routes.defsByPath.values()) if (!definition.disabled?.()) router.register(definition);

const toasted = vi.spyOn(toast, "error").mockReturnValue(undefined as never);
beforeEach(() => {
  provide(curriculumScreens, curriculum);
  router.goToPath("/notes");
  // Emptied in place, since the mocks keep writing into these same arrays.
  for (const list of [shown, opened]) list.length = 0;
  toasted.mockClear();
  SignInStore.set(undefined);
});

/** What the window shows after a visit, and where it is then. */
async function visit(path: string) {
  router.goToPath(path);
  // The actions are not awaited by goToPath. One turn of the timer lets chains of settled promises
  // finish before the record is read.
  await new Promise((resolve) => setTimeout(resolve));
  const { path: place } = router.current();
  return { screens: shown.map(describe), place, said: toasted.mock.calls.flat() };
}

/** The innermost element: its screen, key and properties. */
function describe(node: ReactNode): unknown {
  // Text comes from the mocked switch of knowledge bases and stays as it is.
  if (!isValidElement(node)) return node;
  const { type, key, props } = node as ReactElement<{ children?: ReactNode }>;
  // An element with children counts as a wrapper and the walk goes on inward, so a fake screen
  // must not get children itself.
  if (props.children) return describe(props.children);
  return [(type as { displayName?: string }).displayName, key ?? "", props];
}

test.each([
  ["/mcat/schedule?section=weeks", "Schedule", { immediatelyJumpToSection: "weeks" }],
  ["/mcat/schedule?section=elsewhere", "Schedule", {}],
  ["/mcat/chapter/c1/questions", "Questions", { chapterId: "c1" }],
  ["/mcat/chapter/c1/pretest", "Pretest", { chapterId: "c1" }],
])("%s opens a page of the curriculum, or says that there is none", async (path, name, props) => {
  expect(await visit(path)).toEqual({ screens: [[name, "", props]], place: path, said: [] });
  // The route stays registered while its screens are taken away, so the action has to look them up
  // at each visit.
  provide(curriculumScreens, {});
  shown.length = 0;
  router.goToPath("/notes");
  expect(await visit(path)).toEqual({
    screens: [],
    place: "/notes",
    said: ["The curriculum is not on this computer."],
  });
});

test.each([
  ["/mcat/admin/lesson/cells", "Moderation", { lessonId: "cells" }],
  ["/mcat/admin/lesson/cells/edit", "Editor", { lessonId: "cells" }],
  ["/mcat/admin/override/run", "Override", { pipelineCacheId: "run" }],
])("%s is for moderators", async (path, name, props) => {
  expect(await visit(path)).toEqual({ screens: [], place: "/notes", said: ["Not allowed"] });
  // The right arrives between two visits to one path: it has to be read at the visit, not when the
  // route is registered.
  SignInStore.set({ user: { _id: "me", rights: ["MCAT_ADMIN"] }, token: "t" });
  expect((await visit(path)).screens).toEqual([[name, "", props]]);
});

test.each([
  ["/mcat/daily_question/cells/q1/2", "MCATQBank", "q1", 2],
  ["/mcat/daily_question/cells/q1/0", "MCATQBank", "q1", undefined],
  ["/mcat/daily_question/cells/q1", "MCATQBank", "q1", undefined],
  ["/mcat/daily_question/gone/q1/2", "PDF", undefined, undefined],
])("%s: the question of the day", async (path, tab, question, answer) => {
  // beforeEach leaves FastSession alone, so values from the row before would otherwise remain.
  FastSession.openLearningPageTab.set("PDF");
  FastSession.forceOpenSpecificQBankQuestionId.set(undefined);
  FastSession.forceOpenSpecificQBankQuestionAnswerIndex.set(undefined);
  const { place, said } = await visit(path);
  expect([
    FastSession.openLearningPageTab.get(),
    FastSession.forceOpenSpecificQBankQuestionId.get(),
    FastSession.forceOpenSpecificQBankQuestionAnswerIndex.get(),
  ]).toEqual([tab, question, answer]);
  // A row without a question stands for the unknown lesson, which leads to "/" with an error.
  expect([place, said]).toEqual(question ? [path, []] : ["/", ["Lesson not found"]]);
});

// "abc" and a missing answer index both become 0 through readIndex, whereas a missing question
// index is refused.
test.each([
  ["/study_question/pdf/quiz/3/1", ["pdf", "quiz", 3, 1], []],
  ["/study_question/pdf/quiz/abc", ["pdf", "quiz", 0, 0], []],
  ["/study_question/pdf/quiz", undefined, ["Study email question not found."]],
  ["/study_question", undefined, ["Study email question not found."]],
])("%s: the question of a letter", async (path, question, said) => {
  expect(await visit(path)).toEqual({ screens: [], place: question ? path : "/notes", said });
  expect(opened).toEqual(question ? [question] : []);
});

test("a letter about another knowledge base leads there first", async () => {
  const { screens } = await visit("/study_question/pdf/quiz/3?knowledgeBaseId=other");
  // opened stays empty because the action returns with the switch, before it reaches the question.
  expect([screens, opened]).toEqual([["switch to other"], []]);
});

test("pages for learning get what their address says, and are made anew for something else", async () => {
  const { screens } = await visit("/next/course/biology");
  expect(screens).toMatchObject([["Course", "biology", { zibId: "biology" }]]);
  // shown grows over the visits of one test, so the second screen is at index 1 and the exam at 2.
  expect((await visit("/next/feynman?zibId=pdf&sectionId=s1")).screens[1]).toMatchObject([
    "Feynman",
    "pdf:s1",
    { zibId: "pdf", sectionId: "s1" },
  ]);
  const exam = await visit("/next/oral_exam?sources=a,b&mode=voice");
  const props = { sources: ["a", "b"], setupParams: { sources: "a,b", mode: "voice" } };
  // The key ends with a colon because no section is named.
  expect(exam.screens[2]).toMatchObject(["Exam", "a,b:", props]);
  // The empty id between the commas makes readOralExam refuse the whole list.
  expect(await visit("/next/oral_exam?sources=a,,b")).toMatchObject({ place: "/notes" });
});
