/*
 * Replaces the prompt runner with one that only records each call along with the functions that
 * settle its promise, so the test plays the backend by hand. Each `Answer` prints its text, then
 * "." when done, "!" after an error, and a space. The timers are real here.
 */
import { act, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { beforeAll, expect, test, vi } from "vitest";
import type { PromptCall, PromptReply } from "#client/ai_calls/calls/prompt_runner.ts";
import { stubDocument } from "./fake_document.ts";
import { useAIPromptStream } from "./use_ai_prompt_stream.ts";

interface Asked {
  call: PromptCall;
  resolve(reply: PromptReply): void;
  reject(error: unknown): void;
}
const asked: Asked[] = [];
// Vitest moves this call above the imports. That works because `asked` is read only when a prompt
// is run.
vi.mock("#client/ai_calls/calls/prompt_runner.ts", () => ({
  runAIPromptCallAsync: (call: PromptCall) =>
    new Promise<PromptReply>((resolve, reject) => asked.push({ call, resolve, reject })),
}));
beforeAll(stubDocument);

function Answer({ question }: { question: string }): ReactNode {
  const call = {
    promptName: "explain",
    promptVersion: 1,
    args: { question },
    about: "no note" as const,
    shouldRun: question !== "",
  };
  const { text, done, error } = useAIPromptStream(call);
  return `${text}${done ? "." : ""}${error ? "!" : ""} `;
}

test("equal questions are asked once, at each render anew or in several views, until nobody looks any more", async () => {
  const container = document.createElement("div");
  const root = createRoot(container);
  const show = (...questions: string[]) =>
    act(async () => {
      root.render(questions.map((question, n) => <Answer key={String(n)} question={question} />));
      // The hook loads the runner by a dynamic import, so the call is recorded only after that has
      // settled.
      await vi.dynamicImportSettled();
    });
  await show("a", "a", "");
  await show("a", "a", "");
  expect(asked).toHaveLength(1);
  await act(async () => {
    asked[0].call.onMessage?.({ output: "It" });
    asked[0].call.onMessage?.({ output: "It is" });
    // Longer than the 100 ms between redraws, so both messages have been shown as one.
    await new Promise((resolve) => setTimeout(resolve, 150));
  });
  expect(container.textContent).toBe("It is It is  ");
  await show("a", "b", "");
  // One view of "a" is left, which keeps the call going.
  expect(asked[0].call.signal?.aborted).toBe(false);
  await act(async () => asked[0].reject(new Error("cut")));
  expect(container.textContent).toBe("It is.!   ");
  await show("", "", "");
  // "a" had already ended when its last view left, so there was nothing to abort. "b" was still
  // under way.
  expect(asked.map(({ call }) => call.signal?.aborted)).toEqual([false, true]);
  await act(async () => root.unmount());
});
