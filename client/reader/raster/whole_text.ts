import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { readSlot, writeSlots } from "../ocr/ocr_slots.ts";
import { runPdfOcr } from "../ocr/pdf_ocr.ts";
import { looksLikeCorruptedPdfText } from "../ocr/text_layer.ts";
import { cleanPdfText } from "./pdf_text.ts";

const PAGES_A_CALL = 10;

/** The texts of all pages, for features with AI. None for a PDF that says nothing: its recognition begins then. */
export async function getWholeSourceText(pdfZib: ZibObject, pages: readonly string[]): Promise<readonly string[]> {
  const readable = await readableTexts(pdfZib, pages);
  if (readable.some((text) => /\p{L}/u.test(text))) return readable;
  // One without any text at all is seen to when it opens.
  if (readable !== pages) {
    await writeSlots(pdfZib, { HasNoTextLayer: "true" });
    if (readSlot(pdfZib, "DidOCR") !== "true") {
      runPdfOcr(pdfZib, { forceOcr: true }).catch((error) => console.error("Error running PDF OCR:", error));
    }
  }
  return [];
}

/** Some files don't explain their letters: what is garbled is read by an AI, or stays when none can be asked. */
export async function readableTexts(pdfZib: ZibObject, pages: readonly string[]): Promise<readonly string[]> {
  if (!pages.some(looksLikeCorruptedPdfText)) return pages;
  const cleaned = cleanupCorruptedPdfPages__MAKES_AI_CALL__(pdfZib, pages);
  return cleaned.then((texts) => texts.map((text) => cleanPdfText(text))).catch(() => pages);
}

/** A page that does not come back is as it was. */
async function cleanupCorruptedPdfPages__MAKES_AI_CALL__(
  pdfZib: ZibObject,
  pages: readonly string[],
): Promise<string[]> {
  const cleaned = [...pages];
  for (let first = 0; first < pages.length; first += PAGES_A_CALL) {
    const part = pages.slice(first, first + PAGES_A_CALL);
    const { output, wasCut } = await runAIPromptCallAsync({
      promptName: "cleanup_pdf_transcription_errors",
      promptVersion: 1,
      args: { text: part.map((text, i) => `PAGE ${first + i + 1}:\n${text}`).join("\n\n") },
      about: [pdfZib],
      errorHandlers: silentAiErrors,
    });
    const found = [...output.matchAll(/^PAGE (\d+):\s*$\n?([\s\S]*?)(?=^PAGE \d+:\s*$|(?![\s\S]))/gm)];
    for (const [, number, text = ""] of wasCut ? found.slice(0, -1) : found) {
      const index = Number(number) - 1;
      if (index >= first && index < first + part.length) cleaned[index] = text.trim();
    }
  }
  return cleaned;
}
