/*
 * Checks how older runs are raised to the present form, how large images are cut from drafts, and
 * how runs are written and read through IndexedDB. The first import installs an in-memory
 * IndexedDB as a global, which the last test needs outside a browser.
 */
import "fake-indexeddb/auto";
import { expect, test } from "vitest";
import {
  type AiConsoleRun,
  type MessagePart,
  type OlderConsoleRun,
  stripLargeDraftImages,
  upgradeAiConsoleRun,
  withAiConsoleRunStore,
} from "./console_runs.ts";

const older: OlderConsoleRun = {
  ...{ id: "r", title: "Cells", createdAt: 1, updatedAt: 5, systemPrompt: "Be brief.", userPrompt: "What is a cell?" },
  ...{ model: "m", parameters: { temperature: 0.5 }, output: "A room.", error: null, done: true },
};

test("a run of the first console can be opened like a new one", () => {
  const run = upgradeAiConsoleRun(older);
  expect(run.prompt.messages).toEqual([{ role: "user", parts: [{ type: "text", text: "What is a cell?" }] }]);
  expect(run.results[0]).toMatchObject({
    config: { id: "r-config", model: "m", temperature: 0.5 },
    status: "done",
    startedAt: 1,
    finishedAt: 5,
  });
  // The error outranks `done`: the record with "Full" still has `done: true` from the base, yet
  // counts as failed.
  const statusOf = (fields: object) => upgradeAiConsoleRun({ ...older, ...fields }).results[0].status;
  expect([statusOf({ error: "Full" }), statusOf({ done: false })]).toEqual(["error", "stopped"]);
  expect(upgradeAiConsoleRun({ ...run, userPrompt: "other" } as AiConsoleRun)).toMatchObject(run);
});

test("a draft is kept without large images, and says so in their place", () => {
  const prompt = { systemPrompt: "", responseSchema: "", googleSearchGrounding: false };
  const partsAfter = (...parts: MessagePart[]) =>
    stripLargeDraftImages({ prompt: { ...prompt, messages: [{ role: "user", parts }] } }).prompt.messages[0].parts;
  const image = (size: number): MessagePart => ({ type: "image_data_string", image_data_string: "x".repeat(size) });
  // Longer than the limit for images, yet it must survive, as only encoded images are measured.
  const text: MessagePart = { type: "text", text: "x".repeat(400_000) };
  // The limit itself still fits; one character more does not. 300,001 / 1365 is 219.8, hence the
  // 220 KB in the note.
  expect(partsAfter(image(300_000), text)).toEqual([image(300_000), text]);
  expect(partsAfter(image(300_001))).toEqual([
    {
      type: "text",
      text: "[A pasted image of 220 KB was too large to keep in the saved draft; paste it again.]",
    },
  ]);
});

test("runs are kept, and a refused one is told of", async () => {
  const run = upgradeAiConsoleRun(older);
  await withAiConsoleRunStore("readwrite", (store) => store.put(run));
  expect(await withAiConsoleRunStore("readonly", (store) => store.getAll())).toEqual([run]);
  // `add` refuses an id that is already there, where `put` would overwrite it.
  await expect(withAiConsoleRunStore("readwrite", (store) => store.add(run))).rejects.toThrow();
  // Here `put` throws at once, as the transaction is read-only, and the promise has to reject all
  // the same.
  await expect(withAiConsoleRunStore("readonly", (store) => store.put(run))).rejects.toThrow();
  expect(await withAiConsoleRunStore("readonly", (store) => store.count())).toBe(1);
});
