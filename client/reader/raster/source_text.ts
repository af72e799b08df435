import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { readSlot, writeSlots } from "../ocr/ocr_slots.ts";
import { runPdfOcr } from "../ocr/pdf_ocr.ts";
import { looksLikeCorruptedPdfText } from "../ocr/text_layer.ts";
import { cleanPdfText } from "./pdf_text.ts";

const PAGES_A_CALL = 10;
const hasLetters = (text: string) => /\p{L}/u.test(text);

interface WholeTextOptions {
  readPageTexts(): Promise<readonly string[]>;
  /** Gets the type of what went wrong. */
  onError(type: string): void;
}

/**
 * All that a PDF says, for features with AI. What is garbled is read by one first. Null for a PDF without text, whose
 * recognition then begins, and for one that cannot be read.
 */
export async function getWholeSourceText(pdfZib: ZibObject, options: WholeTextOptions): Promise<string | null> {
  const { readPageTexts, onError } = options;
  try {
    const pages = await readPageTexts();
    if (!pages.some(looksLikeCorruptedPdfText)) {
      const text = pages.join(".");
      return hasLetters(text) ? text : null;
    }
    const text = cleanPdfText((await cleanupCorruptedPdfPages__MAKES_AI_CALL__(pdfZib, pages)).join("."));
    if (hasLetters(text)) return text;
    await writeSlots(pdfZib, { HasNoTextLayer: "true" });
    if (readSlot(pdfZib, "DidOCR") !== "true") {
      runPdfOcr(pdfZib, { forceOcr: true }).catch((error) => console.error("Error running PDF OCR:", error));
    }
    return null;
  } catch (error) {
    const { type } = (error ?? {}) as { type?: unknown };
    onError(typeof type === "string" ? type : "transcript_fetch_failed");
    return null;
  }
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
