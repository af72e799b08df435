/*
 * Checks two promises of the source summary: numbers in a summary find their sentences again, and
 * the repaired words of a PDF are kept only when the repair has worked. The second test puts its
 * own reader and repair in place of the real ones and counts how often the repair is called.
 */
import { expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { provide } from "#libs/shared/service.ts";
import { sourceReading } from "../../needs.ts";
import { citedSentence, numberSentences, partsOfSourceSummary } from "./cited_sentences.ts";
import { wordsOfSource } from "./write_source_summary.ts";

const { UploadedFile } = BuiltInPowerupCode;

test("a summary leads back to the sentences that it cites", () => {
  const sentences = numberSentences("Cells live.  They\ndivide! And die.");
  expect(sentences.textWithSentenceNumbers).toBe("[1] Cells live.\n[2] They divide!\n[3] And die.");
  // Numbers start at 1, so 0 and 4 both fall outside the three sentences.
  expect([0, 2, 4].map((number) => citedSentence(sentences, number))).toEqual([undefined, "They divide!", undefined]);
  expect(partsOfSourceSummary("Before\n# Life [2]\n- They divide [2, 3] and [x] die\n## End", "c")).toEqual([
    { level: 0, markdown: "Before\n" },
    { header: "Life", level: 1, markdown: "- They divide<c>2</c> and [x] die\n", firstCitation: 2 },
    { header: "End", level: 2, markdown: "" },
  ]);
});

test("a garbled PDF is repaired once, and tried again where that has failed", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("pdf", {
    pdf: {
      applied_powerups: { [UploadedFile]: { v: true } },
      powerup_slots: { [`${UploadedFile}_${PowerupSlotCodes.UploadedFile.URL}`]: { v: { s: "a.pdf" } } },
    },
  });
  const openPdf = async () => ({ pageCount: 1, readPages: async () => ["Cels"], close() {} }) as any;
  // Hands back the very array it was given, which `repairedWords` takes for a repair that did not
  // happen, so the result is forgotten.
  const repairTexts = vi.fn(async (_: unknown, texts: readonly string[]) => texts);
  provide(sourceReading, { ...sourceReading(), openPdf, repairTexts });
  expect(await wordsOfSource(zib("pdf"))).toBe("Cels");
  // Another array counts as a repair, even with the same number of pages.
  repairTexts.mockResolvedValue(["Cells"]);
  expect(await wordsOfSource(zib("pdf"))).toBe("Cells");
  expect(await wordsOfSource(zib("pdf"))).toBe("Cells");
  // One call that failed and one that worked; the third reading takes the kept words.
  expect(repairTexts).toHaveBeenCalledTimes(2);
});
