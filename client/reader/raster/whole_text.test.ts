/*
 * Tests getWholeSourceText with the AI call, the OCR run and the slots mocked, so that both the
 * returned pages and the steps set off by them can be checked.
 */
import { expect, test, vi } from "vitest";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { writeSlots } from "../ocr/ocr_slots.ts";
import { runPdfOcr } from "../ocr/pdf_ocr.ts";
import { getWholeSourceText } from "./whole_text.ts";

vi.mock("#client/ai_calls/calls/prompt_runner.ts", () => ({ runAIPromptCallAsync: vi.fn() }));
vi.mock("../ocr/pdf_ocr.ts", () => ({ runPdfOcr: vi.fn(async () => {}) }));
vi.mock("../ocr/ocr_slots.ts", () => ({ writeSlots: vi.fn(), readSlot: () => "" }));

/**
 * Private-use characters, which the tests rely on being taken for corrupted text.
 */
const GARBLED = "\uE001\uE002\uE003";

function read(pages: string[], answer?: string) {
  // Calls recorded by an earlier read would otherwise count in the next expectation.
  vi.clearAllMocks();
  vi.mocked(runAIPromptCallAsync).mockImplementation(async () => {
    // Without an answer the call fails, and the pages come back as given.
    if (answer === undefined) throw new Error("offline");
    return { output: answer, wasCut: false, fromCache: false };
  });
  return getWholeSourceText({} as ZibObject, pages);
}

test("garbled pages are read by an AI, and what it leaves out stays", async () => {
  expect(await read(["One", "Two"])).toEqual(["One", "Two"]);
  expect(runAIPromptCallAsync).not.toHaveBeenCalled();
  // The answer names page 2 alone, so pages 1 and 3 keep their texts.
  expect(await read(["One", GARBLED, "Three"], "PAGE 2:\nTwo")).toEqual(["One", "Two", "Three"]);
  expect(await read(["One", GARBLED])).toEqual(["One", GARBLED]);
});

test("a PDF that says nothing has its text recognised", async () => {
  expect(await read([GARBLED], "PAGE 1:\n")).toEqual([]);
  expect(writeSlots).toHaveBeenCalledWith({}, { HasNoTextLayer: "true" });
  expect(runPdfOcr).toHaveBeenCalledWith({}, { forceOcr: true });
});
