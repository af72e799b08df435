/*
 * Drives the hook through a small component and a stubbed service whose writes finish only when
 * the test says so. Changing the reactive source stands for what the app does, and the rendered
 * text shows the state, the outline and a full stop once it is done. The steps build on one
 * another: each expects the runs and the source that the earlier ones left behind.
 */
import { act, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { beforeAll, expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { stubDocument } from "#client/ui/hooks/fake_document.ts";
import { provide } from "#libs/shared/service.ts";
import { type SourceSummary, type SummarisedSource, sourceSummaries } from "./needs.ts";
import { useSourceSummary } from "./use_source_summary.ts";

interface Run {
  sourceId: string;
  signal: AbortSignal;
  onPartial(summary: SourceSummary): void;
  resolve(summary: SourceSummary & { cachedHash?: number }): void;
  reject(error: object): void;
}
const runs: Run[] = [];
const open = new ReactiveVar<SummarisedSource | undefined>(undefined, Object.is, "open");
const source = (_id: string, given: Partial<SummarisedSource> = {}): SummarisedSource => ({
  zib: { _id, getPowerupProperty: () => "" } as unknown as ZibObject,
  isRequested: true,
  isRecording: false,
  ...given,
});

beforeAll(() => {
  stubDocument();
  provide(sourceSummaries, {
    openSource: () => open.get(),
    request() {},
    // No summary is generated unasked here, so what starts the runs is the isRequested that
    // source() sets.
    shouldGenerate: async () => false,
    sentencesOf: async () => ({ sentencesByNumber: [], textWithSentenceNumbers: "" }),
    // The promise stays pending and its callbacks are kept, so that a test can report parts,
    // finish or fail in any order.
    write: ({ _id }, { signal, onPartial }) =>
      new Promise((resolve, reject) => runs.push({ sourceId: _id, signal, onPartial, resolve, reject })),
  });
});

function Summary(): ReactNode {
  const { fullOutline = "", fullOutlineDone, initState } = useSourceSummary();
  return `${initState} ${fullOutline}${fullOutlineDone ? "." : ""}`;
}

test("the summary on screen is that of the open source, and storing it starts nothing anew", async () => {
  const container = document.createElement("div");
  const root = createRoot(container);
  const show = async (change: () => void) => {
    await act(async () => change());
    return container.textContent;
  };
  await show(() => root.render(<Summary />));
  await show(() => open.set(source("a")));
  expect(await show(() => runs[0]!.onPartial({ outline: "About a" }))).toBe("Success About a");
  expect(await show(() => open.set(source("b")))).toBe("Success ");
  expect(runs[0]!.signal.aborted).toBe(true);
  // The stub still calls back after the abort; the hook has to drop that by itself.
  expect(await show(() => runs[0]!.onPartial({ outline: "Late" }))).toBe("Success ");
  // The hash reaches the source before the run resolves with the same one, as when a run stores
  // its own result. The count of two below shows that this starts no third run.
  await show(() => open.set(source("b", { cachedHash: 1 })));
  expect(await show(() => runs[1]!.resolve({ outline: "About b", cachedHash: 1 }))).toBe("Success About b.");
  expect(runs).toHaveLength(2);
  // Another device has written one since.
  await show(() => open.set(source("b", { cachedHash: 2 })));
  // The finished run had hash 1 and the source now has 2, which starts a third run.
  expect(runs).toHaveLength(3);
  expect(await show(() => runs[2]!.reject({ code: "input-length" }))).toBe("TranscriptTooLong ");
  expect(await show(() => open.set(source("b", { cachedHash: 2, isRecording: true })))).toBe("AudioStillRecording ");
  await act(async () => root.unmount());
});
