/*
 * Checks that endTyping hands the queue a step that waits for a write already under way. The write
 * stays open until the test resolves it, and a shared list of events records which of the two came
 * first.
 */
import { expect, test } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { lineTexts } from "../../line/needs.ts";
import { TypedTexts } from "./typed_texts.ts";
import type { WriteQueue } from "./write_queue.ts";

test("a text that is just being written ends its own step before typing begins the next one", async () => {
  const events: string[] = [];
  let endWrite = () => {};
  provide(lineTexts, {
    read: () => ({ key: [] }),
    write: () => new Promise<void>((resolve) => (endWrite = resolve)).then(() => void events.push("written")),
    triggerExternalTextUpdateVersion() {},
  });
  let step: Promise<unknown> | undefined;
  const add: WriteQueue["add"] = (name, body, before) => {
    const turn = (before?.() ?? Promise.resolve()).then(() => {
      events.push(name);
      return body();
    });
    step = turn;
    return turn;
  };
  const texts = new TypedTexts({ text: () => ({ key: [] }) }, { add, isIdle: true, whenIdle: async () => {} });
  texts.edit("line", ["word"]);
  void texts.flush("line");
  texts.endTyping();
  // One microtask is enough for a step that did not wait to push its name before the write ends.
  await Promise.resolve();
  endWrite();
  await step;
  expect(events).toEqual(["written", "typing"]);
});
