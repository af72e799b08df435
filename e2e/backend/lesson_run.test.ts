/*
 * Drives the client's lesson run and its storage against a local server and a backend with
 * scripted answers, without a browser window. openLesson makes a source with a section of its own;
 * its visit function opens storage and a run over that same section again, which stands for coming
 * back later. The tests compare the lesson's state with the requests the backend got, and so can
 * tell a stored lesson from one asked for again. The fake IndexedDB is imported first, so that
 * modules loaded after it find a database.
 */
import "fake-indexeddb/auto";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { LessonSource } from "#client/learning/lessons/run/lesson_source.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openDevice } from "./device.ts";
import { lessonSteps } from "./lesson_answers.ts";
import { TestBackend } from "./test_backend.ts";

let server: TestServer;
let backend: TestBackend;
let device: Awaited<ReturnType<typeof openDevice>>;
// The device comes last because it is given both the running server and the running backend.
beforeAll(async () => {
  [server, backend] = [await TestServer.start(), await TestBackend.start()];
  device = await openDevice(server, backend);
});
afterAll(async () => {
  device?.kill();
  await backend?.stop();
  await server?.stop();
});
// What one test disturbs or scripts would otherwise reach the next, so the plain writing of a
// lesson is put back.
afterEach(() => {
  backend.calm();
  backend.reply("interactive-learn", ({ body }: any) => lessonSteps(body.input));
});

const settings = { simpleEnglish: false, skippedLines: [] };
const titles = ["The cell", "The nucleus", "Check", "Done"];
let sections = 0;

/**
 * Takes a section id not used before (s1, then s2), so that a lesson saved by an earlier test
 * isn't found. The client's modules are imported in here and not at the top, so that this file
 * doesn't load them before openDevice has run.
 */
async function openLesson({ isPrivate = false } = {}) {
  const sectionId = `s${++sections}`;
  const { openOutline } = await import("#client/model/zib/test_zibs.ts");
  const { InteractiveLearnLessonRun } = await import("#client/learning/lessons/run/lesson_run.ts");
  const { InteractiveLearnLessonStorage } = await import("#client/learning/lessons/saved/lesson_storage.ts");
  const { ZibFieldKeys } = await import("#client/records/zib_fields.ts");
  const fields: Partial<ZibDocument> = isPrivate ? { [ZibFieldKeys.APPLIED_POWERUPS]: { k: { v: true } } } : {};
  const zib = (await openOutline("source", { source: fields }))("source");
  const section = { sectionId, title: "The cell", outlineText: ["- DNA"] } as LearnPdfSection;
  const source: LessonSource = { zib, section, sections: [section] };
  // It gives no pages, but its calls are counted: with a private source there must be none.
  const upload = vi.fn(async () => ({ pdfPages: [], occlusionPages: [] }));
  // Makes a new storage and run over the same zib and section. State is read anew at each call, so
  // a poll sees it change; titles gives undefined as long as there is no lesson.
  const visit = async () => {
    const storage = await InteractiveLearnLessonStorage.open(zib, sectionId);
    const run = new InteractiveLearnLessonRun({ source, storage, settings, lessonKey: "key", upload });
    await run.open();
    const state = () => run.state.getNonReactive();
    return { run, storage, state, titles: () => state().lesson?.slides.map(({ title }) => title) };
  };
  return { visit, upload, ...(await visit()) };
}

/**
 * Counts over all tests so far, so a test has to take the number before it starts its own run.
 */
const runsStarted = () => backend.calls("/prompt_pipelines/interactive-learn/runs").length;

test("a lesson comes whole over a bad line, is written once, and is there again without a request", async () => {
  backend.disturb("/prompt_pipelines/interactive-learn/runs", { kind: "loseAnswer", times: 1 });
  const before = runsStarted();
  const lesson = await openLesson();
  void lesson.run.generate(settings);
  await expect.poll(() => lesson.state().status).toBe("done");
  expect(lesson.titles()).toEqual(titles);
  const startIds = backend
    .calls("/prompt_pipelines/interactive-learn/runs")
    .slice(before)
    .map(({ body }) => body.startId);
  // Two requests arrived with one start id between them: the second try names the same start, and
  // doesn't order a second lesson.
  expect([startIds.length, new Set(startIds).size]).toEqual([2, 1]);
  await lesson.storage.close();

  const asked = backend.calls().length;
  const later = await lesson.visit();
  expect([later.state().status, later.titles()]).toEqual(["done", titles]);
  expect(backend.calls()).toHaveLength(asked);
});

test("an interrupted run goes on by itself once, and then when somebody asks for it", async () => {
  // The first two steps are the empty lesson and slide 1. After the first interruption the run
  // goes on by itself and brings slide 2; after the second it waits with canContinue set, so two
  // titles are there. The remaining slides and the closing fields come after continue().
  backend.reply("interactive-learn", ({ body }: any) => {
    const steps = lessonSteps(body.input);
    return [...steps.slice(0, 2), "interrupt", ...steps.slice(2, 3), "interrupt", ...steps.slice(3)];
  });
  const lesson = await openLesson();
  void lesson.run.generate(settings);
  await expect.poll(() => lesson.state().canContinue).toBe(true);
  expect(lesson.titles()).toEqual(titles.slice(0, 2));
  lesson.run.continue();
  await expect.poll(() => lesson.state().status).toBe("done");
  expect(lesson.titles()).toEqual(titles);
});

test("the old lesson and its progress stay until another one has begun", async () => {
  const { toast } = await import("#client/ui/popups/toast.ts");
  const told = vi.spyOn(toast, "error");
  const lesson = await openLesson();
  void lesson.run.generate(settings);
  await expect.poll(() => lesson.state().status).toBe("done");
  const { generationId } = lesson.state().lesson!;
  // Progress is kept under the generation id, so it can be looked up later even when another
  // lesson is there.
  lesson.storage.setProgress(generationId, (progress) => ({ ...progress, ended: true }));

  // The start itself is refused, so no new lesson begins: one message is shown, and the old lesson
  // stays done with its slides.
  backend.disturb("/prompt_pipelines/interactive-learn/runs", { kind: "refuse", code: "out-of-ai-credits" });
  await lesson.run.generate(settings);
  await expect.poll(() => told.mock.calls.length).toBe(1);
  expect([lesson.state().status, lesson.titles()]).toEqual(["done", titles]);
  const kept = await lesson.visit();
  expect([kept.titles(), kept.storage.getProgress(generationId).ended]).toEqual([titles, true]);

  backend.calm();
  backend.reply("video", { value: "made" });
  expect(await lesson.run.trigger("video", { blockId: "b2" })).toBe("made");
  await lesson.run.generate(settings);
  // The status is still "done" from the old lesson, so waiting for it alone could end before the
  // new one has begun. The changed id has to be seen first.
  await expect.poll(() => lesson.state().lesson?.generationId).not.toBe(generationId);
  await expect.poll(() => lesson.state().status).toBe("done");
  await lesson.storage.close();
  expect(lesson.storage.getProgress(generationId).ended).toBe(false);
});

test("what is asked for while the lesson is being written doesn't end it", async () => {
  const pause = Array(100).fill([]);
  // Index 2 lies behind the empty lesson and the first slide, so a hundred steps that change
  // nothing stand before the second slide.
  backend.reply("interactive-learn", ({ body }: any) => lessonSteps(body.input).toSpliced(2, 0, ...pause));
  backend.reply("video", { value: "made" });
  const lesson = await openLesson();
  void lesson.run.generate(settings);
  await expect.poll(() => lesson.titles()?.length, { interval: 10 }).toBeGreaterThan(1);
  const triggersRun = () => backend.calls().filter(({ path }) => path.endsWith("/triggers")).length;
  const before = triggersRun();
  // Two equal requests made at the same time share one call to the backend, and both get its
  // value.
  const twice = [1, 2].map(() => lesson.run.trigger("video", { blockId: "b2" }));
  expect(await Promise.all(twice)).toEqual(["made", "made"]);
  expect(triggersRun()).toBe(before + 1);
  lesson.run.close();
  await lesson.storage.close();
  // Nobody calls generate here: opening the lesson again is enough to bring the unfinished one to
  // its end.
  const later = await lesson.visit();
  await expect.poll(() => later.state().status).toBe("done");
  expect(later.titles()).toEqual(titles);
});

test("nothing of a private source leaves the computer", async () => {
  const lesson = await openLesson({ isPrivate: true });
  const asked = backend.calls().length;
  // The refusal shows in the state and isn't thrown, so this can be awaited plainly.
  await lesson.run.generate(settings);
  expect(lesson.state()).toEqual({ status: "failed", error: "Private notes are not given to AI." });
  expect([lesson.upload.mock.calls.length, backend.calls().length]).toEqual([0, asked]);
});

test("what is asked for later is added to the lesson, and kept", async () => {
  const lesson = await openLesson();
  void lesson.run.generate(settings);
  await expect.poll(() => lesson.state().status).toBe("done");
  await lesson.storage.close();
  const script = { status: "done", beats: [{ say: "Once more.", actions: [] }] };
  // An answer can carry a value for the caller and changes to the lesson as well. Here trigger
  // returns "made", while the script is set under the id of its block.
  backend.reply("video", {
    value: "made",
    ops: [
      { op: "set", path: ["requestedVideoScriptsBySlideId"], value: { b2: script } },
      { op: "set", path: ["revision"], value: 2 },
    ],
  });
  const later = await lesson.visit();
  expect(await later.run.trigger("video", { blockId: "b2" })).toBe("made");
  expect(later.state().lesson!.requestedVideoScriptsBySlideId.b2?.beats[0].say).toBe("Once more.");
  await later.storage.close();
  // The visit before could have had the script from the answer itself. This one comes after its
  // storage was closed, and shows that the script was saved.
  expect((await lesson.visit()).state().lesson!.requestedVideoScriptsBySlideId.b2).toBeDefined();
});
