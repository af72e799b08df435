/*
 * Random runs of typing, handing over and receiving check that settleCrossedTexts loses and
 * doubles no letter when two threads edit one note. One writer types just before a bar, the other
 * at the very end, so the right result is known whatever the timing. Afterwards both writers and
 * the worker have to hold the same text.
 */
import fc from "fast-check";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { openThreads } from "#client/storage/documents/test_threads.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { settleCrossedTexts } from "./crossed_texts.ts";

const { KEY } = ZibFieldKeys;

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

test("of two people who write in one line each letter stays, once, however late each hears of the other", async () => {
  const threads = await openThreads(server, "crossed_texts", {
    sharedTexts: [KEY],
    settleCrossed: async (_: unknown, taken: never) => settleCrossedTexts(taken),
  });
  const { A, B, worker, handOver, receive, settle } = threads;
  let notes = 0;
  const steps = fc.array(fc.constantFrom("type A", "type B", "send A", "send B", "hear A", "hear B"), {
    maxLength: 40,
    size: "max",
  });
  await fc.assert(
    fc.asyncProperty(steps, async (steps) => {
      // The property runs many times on the same threads, so each run needs a note of its own.
      const id = `n${notes++}`;
      const textIn = (thread: typeof A) => (thread.findOneRaw(id)![KEY] as string[]).join("");
      await A.insert({ _id: id, [KEY]: ["|"] });
      await settle();
      const typed = { A: "", B: "" };
      for (const step of steps) {
        const [action, name] = step.split(" ") as [string, "A" | "B"];
        if (action === "send") await handOver(name);
        else if (action === "hear") await receive(name);
        else {
          // With at most 40 steps a writer types at most 40 letters, so the index stays below 52.
          const letter = "abcdefghijklmnopqrstuvwxyzabcdefghijklmnopqrstuvwxyz"[typed[name].length]!;
          typed[name] += letter;
          const [front, back] = textIn(threads[name]).split("|");
          const text = name === "A" ? `${front}${letter}|${back}` : `${front}|${back}${letter}`;
          await threads[name].update(id, { $set: { [KEY]: [text] } });
        }
      }
      await settle();
      await settle();
      expect([A, B, worker].map(textIn)).toEqual(Array(3).fill(`${typed.A}|${typed.B}`));
    }),
  );
});
