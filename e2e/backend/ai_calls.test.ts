/*
 * Runs the client's AI calls in Node against a local server and a test backend, and checks what
 * callers get and what was really sent. A test usually sets a reply or a disturbance, makes the
 * call, and then reads the recorded requests through backend.calls. Server, backend and device are
 * shared by all tests, so counts are either taken as a difference or rely on a name that no
 * earlier test used. The fake-indexeddb import comes first because it defines the IndexedDB
 * globals, which Node lacks, before the other modules load.
 */
import "fake-indexeddb/auto";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { Call, Disturbance } from "./answers.ts";
import { openDevice } from "./device.ts";
import type { RunStep } from "./pipeline_answers.ts";
import { TestBackend } from "./test_backend.ts";

let server: TestServer;
let backend: TestBackend;
let device: Awaited<ReturnType<typeof openDevice>>;
/**
 * A typeof import is only a type and loads nothing. The module itself is loaded in beforeAll, once
 * the device is open.
 */
let runAIPromptCallAsync: typeof import("#client/ai_calls/calls/prompt_runner.ts").runAIPromptCallAsync;
let PromptPipelineRunConnection: typeof import("#client/ai_calls/runs/run_connection.ts").PromptPipelineRunConnection;
beforeAll(async () => {
  [server, backend] = [await TestServer.start(), await TestBackend.start()];
  // Needs both the server and the backend, so they are started before it.
  device = await openDevice(server, backend);
  ({ runAIPromptCallAsync } = await import("#client/ai_calls/calls/prompt_runner.ts"));
  ({ PromptPipelineRunConnection } = await import("#client/ai_calls/runs/run_connection.ts"));
});
afterAll(async () => {
  // The device goes before the two servers it talks to. The question marks matter when beforeAll
  // failed halfway and some of these were never set.
  device?.kill();
  await backend?.stop();
  await server?.stop();
});
afterEach(() => {
  backend.calm();
  // Puts back the real setTimeout after hurry, and the console methods that some tests mute.
  vi.restoreAllMocks();
});

/** Time limits and waits pass a hundred times as fast. */
function hurry(): void {
  // Keeps the real function before the spy replaces it; otherwise the replacement would call
  // itself without end.
  const { setTimeout } = globalThis;
  // Only waits from 500 ms on are shortened: 30000 becomes 300, while 100 stays 100. The order of
  // timers can change by this, since one of 600 now fires after 6 and so before one of 400.
  const sooner = (run: () => void, milliseconds = 0, ...args: []) =>
    setTimeout(run, milliseconds >= 500 ? milliseconds / 100 : milliseconds, ...args);
  vi.spyOn(globalThis, "setTimeout").mockImplementation(sooner as typeof setTimeout);
}

/**
 * What most prompt calls here have in common; tests spread it and add their own handlers. "as
 * const" keeps the literal type, which would otherwise widen to string.
 */
const prompt = { promptName: "grade_answer", promptVersion: 1, args: { question: "?" }, about: "no note" as const };

test("a prompt's text grows, and comes whole with what the backend tells of it", async () => {
  // The line break and the space at the end are there on purpose: both have to survive the way
  // through the event stream.
  backend.reply("grade_answer", "The nucleus holds\nthe DNA. ");
  const outputs: string[] = [];
  const reply = await runAIPromptCallAsync({ ...prompt, onMessage: ({ output }) => outputs.push(output) });
  expect(reply).toMatchObject({ output: "The nucleus holds\nthe DNA. ", wasCut: false, fromCache: false });
  // More than two messages prove that the text came in pieces and not all at once at the end.
  expect(outputs.length).toBeGreaterThan(2);
  // Each message carries the whole text so far, not just the new piece, so each has to begin with
  // the one before it. The first is compared with the empty string.
  expect(outputs.every((output, n) => output.startsWith(outputs[n - 1] ?? ""))).toBe(true);
  // The test never gave a modelType, so the client filled in "default".
  expect(backend.calls("grade_answer").at(-1)?.body).toMatchObject({ args: { question: "?" }, modelType: "default" });
});

// Each row holds the title, the disturbance, the expected error type and the number of requests.
// Three requests are made where nothing of an answer had come: a connection broken before the
// first word, a page of HTML, a strange proxy. Once some text has arrived, or the backend refuses
// with a code, there is just one.
test.each<[string, Disturbance, string, number]>([
  ["ends without a word that it is whole", { kind: "end", how: "clean", after: 1 }, "server-error", 1],
  ["ends within an event", { kind: "end", how: "inside", after: 1 }, "server-error", 1],
  ["breaks off before the first word", { kind: "end", how: "broken", after: 0 }, "server-error", 3],
  ["stops coming", { kind: "silent", after: 1 }, "timed-out", 1],
  ["is a page of the network", { kind: "nonsense", what: "html" }, "server-error", 3],
  ["comes from a proxy", { kind: "stranger" }, "server-error", 3],
  ["is refused", { kind: "refuse", code: "rate-limited" }, "rate-limited", 1],
  ["is refused in its midst", { kind: "refuse", code: "out-of-ai-credits", after: 1 }, "out-of-ai-credits", 1],
])("an answer that %s is told once and fails the call", async (_, disturbance, type, attempts) => {
  // Without this the silent answer would last its full time limit, and the repeated attempts their
  // full waits.
  hurry();
  backend.disturb("grade_answer", disturbance);
  // The rows share one prompt name, so only the difference counts.
  const before = backend.calls("grade_answer").length;
  const tell = vi.fn();
  // The handler is registered under the expected type alone, so an error of another type would
  // leave it uncalled as well as fail the match.
  await expect(runAIPromptCallAsync({ ...prompt, errorHandlers: { [type]: tell } })).rejects.toMatchObject({ type });
  // Once for the whole call, also in the rows where three attempts failed.
  expect(tell).toHaveBeenCalledTimes(1);
  expect(backend.calls("grade_answer").length - before).toBe(attempts);
});

test("an answer that ended at the model's limit says so", async () => {
  // Reaching the limit is no error: the call resolves, and only wasCut tells that the text is not
  // complete.
  backend.disturb("grade_answer", { kind: "capped" });
  expect(await runAIPromptCallAsync(prompt)).toMatchObject({ wasCut: true });
});

test("aborting tells nobody but the backend", async () => {
  // The pauses keep the answer going, so that the abort falls in its middle.
  backend.disturb("grade_answer", { kind: "slow", ms: 50 });
  const [controller, tell] = [new AbortController(), vi.fn()];
  // The call has to reject with this very object, not with an error made from it, which is why
  // toBe is used below.
  const reason = new Error("closed");
  const call = runAIPromptCallAsync({
    ...prompt,
    signal: controller.signal,
    errorHandlers: { unknown: tell, "server-error": tell },
    onErrorHandled: tell,
    // Aborts at the first message, when the stream is surely open.
    onMessage: () => controller.abort(reason),
  });
  await expect(call).rejects.toBe(reason);
  // The backend notices a closed connection a little later than the caller, hence the wait.
  await vi.waitFor(() => expect(backend.calls("grade_answer").at(-1)?.wasLeft).toBe(true));
  expect(tell).not.toHaveBeenCalled();
});

test("small calls of one prompt go together, and one that goes wrong takes none with it", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { queueBulkAiCall } = await import("#client/ai_calls/calls/bulk_runs.ts");
  // Undefined for "unknown" makes the bulk handler report that one entry as invalid-params, while
  // the other two get their text.
  backend.reply("standardize_concept_name", ({ body }: Call) => {
    const { concept } = body.args;
    return concept === "unknown" ? undefined : concept.toLowerCase();
  });
  // A handler that throws is the harder case: its error must neither replace the type the caller
  // sees nor reach the neighbouring calls.
  const tell = vi.fn(() => {
    throw new Error("of a handler");
  });
  // Turns both outcomes into a string, the response or the error type, so one comparison can cover
  // the mixed results.
  const ask = (concept: string) =>
    queueBulkAiCall({
      ...{ promptName: "standardize_concept_name", promptVersion: 1, args: { concept }, about: "no note" },
      errorHandlers: { "invalid-params": tell },
    }).then(
      ({ response }) => response,
      ({ type }) => type,
    );
  // The three are asked without a wait between them, which lets them share one request. The
  // results keep the order of the questions.
  expect(await Promise.all([ask("DNA"), ask("unknown"), ask("RNA")])).toEqual(["dna", "invalid-params", "rna"]);
  expect(await ask("ATP")).toBe("atp");
  expect(tell).toHaveBeenCalledTimes(1);
  // Three entries went in the first request, and the later "ATP" went alone in a second.
  expect(backend.calls("/ai/bulk_run").map(({ body }) => body.calls.length)).toEqual([3, 1]);
});

test("a procedure waits while the backend is busy, and for the job that it turns into", async () => {
  hurry();
  const { runRpcCallAsCurrentUser } = await import("#client/ai_calls/calls/procedures.ts");
  const { callServerApi } = await import("#client/storage/backend/backend_request.ts");
  backend.reply("youtube_transcript", { transcript: [] });
  const data = { longPollingJob: "youtube_transcript", input: {} };
  // Starts a real job at the backend and uses the response as the procedure's reply. The procedure
  // thus answers with a job to wait for, not with a transcript.
  backend.reply("getYoutubeTranscript", await callServerApi("/long_polling_jobs", { method: "POST", data }));
  backend.disturb("getYoutubeTranscript", { kind: "refuse", code: "LONG_POLLING_JOB_BUSY", times: 2 });
  // The answers about the job get lost twice, so the client has to ask for it again.
  backend.disturb("youtube_transcript", { kind: "loseAnswer", times: 2 });
  const call = {
    name: "getYoutubeTranscript",
    feature: AiFeature.SummarizeYouTube,
    body: {},
    about: "no note" as const,
  };
  expect((await runRpcCallAsCurrentUser(call)).data).toEqual({ transcript: [] });
  // Two refusals and the one that was accepted. The lost answers about the job did not start the
  // procedure anew.
  expect(backend.calls("getYoutubeTranscript")).toHaveLength(3);
});

test("a procedure that is written once runs at the server, and the page makes something of its answer", async () => {
  const { defineAiRpcCall, findServerRpcCall } = await import("#client/ai_calls/calls/ai_procedures.ts");
  vi.spyOn(console, "log").mockImplementation(() => {});
  const usage = {
    cost_breakdown: { inputCostInMillicents: 2, outputCostInMillicents: 3, thinkingCostInMillicents: 0 },
  };
  // One definition holds both halves: runOnServer does the work, and runOnClient wraps the request
  // and shapes what the caller gets.
  const count = defineAiRpcCall({
    ...{ name: "countWords", feature: AiFeature.AiTutor },
    async runOnServer({ text }: { text: string }, aiContext) {
      // Books the cost of a prompt on the context: 2 for input, 3 for output and 0 for thinking, 5
      // in all.
      aiContext.addPromptCall("count", usage);
      return { words: text.split(" ").length };
    },
    async runOnClient(args, callServer) {
      // runOnServer returned only the words; the costs under collectionJSON were added around it.
      const { words, collectionJSON } = (await callServer(args)).data;
      return `${words} words for ${collectionJSON.totalCostInMillicents}`;
    },
  });
  const runAtServer = findServerRpcCall("countWords")!;
  // Runs the server half directly in this process. Its data then becomes the backend's reply, so
  // the client half gets what the server half really made.
  const reply = await runAtServer({ text: "The cell wall" }, { userId: "userA", ip: null });
  backend.reply("countWords", reply.data);
  expect(await count({ text: "The cell wall" }, "no note")).toBe("3 words for 5");
  // The outer body is the request, and the inner one holds the arguments of the procedure.
  expect(backend.calls("countWords")[0].body.body).toEqual({ text: "The cell wall" });
});

test("of a private note nothing is sent, and nobody is told", async () => {
  // Just enough of a note to be asked whether it is private, and the answer is yes.
  const zib = { getHasAncestorWithPrivatePowerup: () => true, async getTinyGraphAsync() {} };
  const about = [zib as unknown as ZibObject] as const;
  // Counts the requests of all kinds, since not even an upload may go out.
  const [before, tell] = [backend.calls().length, vi.fn()];
  const call = runAIPromptCallAsync({ ...prompt, about, errorHandlers: { "feature-disabled": tell } });
  await expect(call).rejects.toMatchObject({ type: "feature-disabled" });
  const run = new PromptPipelineRunConnection("ai-flashcards", { input: {}, about });
  // A run goes through another class than a prompt and has to refuse in the same way.
  await expect(run.runUntilDone()).rejects.toMatchObject({ code: "feature-disabled" });
  const { addressOfImageForAi, sendFile } = await import("#client/ai_calls/calls/sent_files.ts");
  // Files and images give undefined and do not reject, so a caller has to check for a missing
  // address.
  expect(await sendFile(new Blob(["a scan"]), about, { fileName: "scan.pdf" })).toBeUndefined();
  expect(await addressOfImageForAi({ url: "data:image/png;base64,AAAA" }, about)).toBeUndefined();
  expect(backend.calls()).toHaveLength(before);
  // Silent although a handler for exactly this error was given: the rejection alone tells the
  // caller.
  expect(tell).not.toHaveBeenCalled();
});

test("a file is put where the backend says, once, also when the first try fails", async () => {
  const uploads = await import("#client/storage/backend/file_uploads.ts");
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const file = new Blob(["a picture"], { type: "image/png" });
  const facts = { fileName: "a b.png", fileType: file.type, fileBytes: file.size, knowledgeBaseId: "userA" };
  const ask = () => uploads.requestUploadPlace(uploads.UploadRoute.Upload, facts);
  // Refused once only, so ask succeeds if the client tries again by itself.
  backend.disturb("/files/upload", { kind: "refuse", code: "provider-unavailable", times: 1 });
  const place = await ask();
  // Also narrows the type: after this line the place is one that a file can be put to.
  if (place.alreadyExists) throw new Error("It cannot be there yet");
  // The star stands for whatever path the upload takes. Its first answer is lost, and putFile
  // still has to resolve.
  backend.disturb("*", { kind: "loseAnswer", times: 1 });
  await uploads.putFile(place, file);
  // The same facts asked again lead to the same address, now marked as filled, so the file need
  // not be sent twice.
  expect(await ask()).toEqual({ url: place.url, alreadyExists: true });
  // Both ends of a byte range count. In "a picture" the bytes 2 to 4 are "p", "i" and "c".
  expect(await (await fetch(place.url, { headers: { range: "bytes=2-4" } })).text()).toBe("pic");
  // Unlike the code above, this one is not tried again: a second attempt would have succeeded, but
  // the caller gets the 429.
  backend.disturb("/files/upload", { kind: "refuse", code: "rate-limited", times: 1 });
  await expect(ask()).rejects.toMatchObject({ transportStatusCode: 429 });
});

test("a decision of a feature that is switched off is not asked for", async () => {
  const { runAIDecisionCallAsync } = await import("#client/ai_calls/calls/decisions.ts");
  const { setAiFeaturesEnabled } = await import("#client/settings/ai_features.ts");
  const feature = AiFeature.FlashcardGrading;
  const decide = () =>
    runAIDecisionCallAsync({ promptName: "queue_back_of_card_speech", feature, args: {}, about: "no note" });
  // Shows first that the decision works, so that the later rejection can only come from the
  // switch.
  expect((await decide()).answers.intent.choice).toBe("next");
  await setAiFeaturesEnabled([feature], false);
  await expect(decide()).rejects.toMatchObject({ type: "feature-disabled" });
  // Still the one request from before; the second was stopped on the page.
  expect(backend.calls("queue_back_of_card_speech")).toHaveLength(1);
  // Switching the feature also tells the backend to forget what it remembers about disabled
  // features.
  expect(backend.calls("/ai/clear_disabled_ai_features_cache")).toHaveLength(1);
  // The device is shared, so the feature has to be on again for the tests that follow.
  await setAiFeaturesEnabled([feature], true);
});

test("an answer is graded first and explained then, and one that is equal is not sent at all", async () => {
  const { explainFlashcardAnswer } = await import("#client/ai_calls/grading/grading.ts");
  // Offers only the methods that grading needs of a note: no private ancestor, no powerups and no
  // ancestors.
  const contextZib = {
    getHasAncestorWithPrivatePowerup: () => false,
    hasPowerup: () => false,
    getAncestorsAsync: async () => [],
    async getTinyGraphAsync() {},
  };
  backend.reply("compare_queue_answer", {
    assessment: { choice: "PARTIAL" },
    core: { choice: "conflicting" },
    details: { choice: "some" },
  });
  // Collects grades and explanations in one list, which shows the order in which they came.
  const told: unknown[] = [];
  const explain = (studentAnswer: string) =>
    explainFlashcardAnswer({
      ...{
        correctAnswer: "Nucleus",
        studentAnswer,
        hint: "inside",
        questionText: ["Where?"],
        knowledgeBaseId: "userA",
      },
      contextZib: contextZib as unknown as ZibObject,
      onGrade: ({ facets }) => told.push(facets.core),
      onStreamResponse: ({ missing }) => told.push(missing),
    });
  expect(await explain("Cell")).toMatchObject({ missing: ["the membrane"], facets: { details: "some" } });
  // The grade's core facet is first, and the last entry is the full list of what was missing.
  expect([told[0], told.at(-1)]).toEqual(["conflicting", ["the membrane"]]);
  // The second request builds on the first: the hint is joined to the question, and the grade's
  // "conflicting" becomes core_conflicting.
  expect(backend.calls("explain_flashcard_answer")[0].body.args).toMatchObject({
    question: "Where?\n\n(Hint: inside)",
    assessment: "PARTIAL",
    core_conflicting: true,
  });
  // Space at the edge and capital letters make no difference, so " nucleus" equals "Nucleus" and
  // is settled without the backend.
  expect(await explain(" nucleus")).toMatchObject({ missing: [] });
  expect(backend.calls("compare_queue_answer")).toHaveLength(1);
});

const written = "The nucleus holds the DNA of the cell, and a membrane lies around it.";
/**
 * One step for each character, 69 in all, so a run can be interrupted after any of them.
 */
const steps = [...written].map((text): RunStep => [{ op: "append", path: ["draft"], text }]);

test("a run's output is right at every moment, wherever lines break and however often it is interrupted", async () => {
  hurry();
  // The later place is filled first, so that 20 and 40 both count characters of the text.
  // toSpliced returns a copy, which leaves the steps whole for the next tests.
  backend.reply("ai-flashcards", steps.toSpliced(40, 0, "interrupt").toSpliced(20, 0, "interrupt"));
  // A trigger that is sent while the run goes on; it changes the same output under another key and
  // returns a value of its own.
  backend.reply("present", { ops: [{ op: "set", path: ["requested"], value: 1 }], value: "yes" });
  const before = backend.calls("/prompt_pipelines/ai-flashcards/runs").length;
  const run = new PromptPipelineRunConnection("ai-flashcards", { input: {}, about: "no note" });
  const drafts: string[] = [];
  // Notes the draft at each change of the store, not just at the end, so that a wrong state in
  // between is caught as well.
  run.store.subscribe(() => drafts.push((run.store.output as { draft?: string })?.draft ?? ""));
  for (const [n, how] of (["clean", "inside", "broken"] as const).entries()) {
    // At 100, 200 and 300 ms the connection ends, each time in another way. These waits are under
    // 500 ms, so hurry leaves them alone.
    setTimeout(() => backend.disturb("ai-flashcards", { kind: "end", how, after: 3, times: 1 }), 100 * (n + 1));
  }
  run.start();
  expect(await run.runTrigger("present", {})).toBe("yes");
  while (run.store.status !== "done") {
    await vi.waitFor(() => expect(run.store.status).not.toBe("running"));
    // The two interruptions in the steps make the run fail, and it is continued from there. Status
    // "done" ends the loop.
    if (run.store.status === "failed") await run.continueInterrupted("auto");
  }
  expect(run.store.output).toEqual({ draft: written, requested: 1 });
  // A piece that was lost, doubled or out of place would give a draft that the full text does not
  // begin with.
  expect(drafts.filter((draft) => !written.startsWith(draft))).toEqual([]);
  // Reconnecting and continuing never started a second run.
  expect(backend.calls("/prompt_pipelines/ai-flashcards/runs").length).toBe(before + 1);
  run.stop();
});

test("a run may go on under its old name: whoever has it continued waits until its end", async () => {
  backend.reply("ai-flashcards", steps.toSpliced(20, 0, "pause"));
  const run = new PromptPipelineRunConnection("ai-flashcards", { input: {}, about: "no note" });
  run.start();
  await vi.waitFor(() => expect(run.store.status).toBe("failed"));
  // Returns only when the run has ended, so the status can be checked on the next line without
  // another wait.
  await run.continueInterrupted("auto");
  expect([run.store.status, run.store.output]).toEqual(["done", { draft: written }]);
  run.stop();
});

test("whoever waits for a run hears of its failure, and an abort ends it at the backend", async () => {
  backend.reply("ai-flashcards", steps);
  // Only the first run is refused; the second one finds the backend undisturbed.
  backend.disturb("ai-flashcards", { kind: "refuse", code: "out-of-ai-credits", times: 1 });
  const failed = new PromptPipelineRunConnection("ai-flashcards", { input: {}, about: "no note" });
  await expect(failed.runUntilDone()).rejects.toMatchObject({ type: "out-of-ai-credits" });

  const run = new PromptPipelineRunConnection("ai-flashcards", { input: {}, about: "no note" });
  // The expectation is attached before the cancel. Otherwise the rejection could come while nobody
  // handles it.
  const end = expect(run.runUntilDone()).rejects.toMatchObject({ name: "AbortError" });
  await run.cancel();
  await end;
  // The backend is told which run to end; closing the connection alone would not name it.
  expect(backend.calls("/prompt_pipelines/ai-flashcards/cancel").at(-1)?.body).toEqual({ runId: run.store.runId });
});
