/*
 * Gives sections without page numbers their pages back. The numbers named in a section's lines
 * pick page texts out of the source, a model is asked chunk by chunk which of them the outline
 * came from, and the answers are merged into a sorted list. A failed or empty answer falls back to
 * all named pages, so a failing model call doesn't reject the whole.
 */
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { PersistedLogs } from "#client/diagnostics/persisted_logs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Semaphore } from "#client/runtime/waiting/some_at_once.ts";
import { extractPagesFromBulletLine } from "../outline/outline_lines.ts";
import { runLearningPrompt } from "./learning_prompt.ts";

/**
 * In characters. A single page that is longer still goes out whole.
 */
const LONGEST_CHUNK = 400_000;
/** All sections ask at the same time. */
const calls = new Semaphore(3);

/**
 * A section may have lost its pages on the way, while its lines still name some. A model then says on which of them it stands; without
 * an answer all of them count.
 */
export function fillMissingSectionPages(
  source: ZibObject,
  sections: readonly LearnPdfSection[],
  sourceText: string,
): Promise<LearnPdfSection[]> {
  const textOfPage = splitByPage(sourceText);
  return Promise.all(
    sections.map(async (section) => {
      const named = namedPages(section);
      if (section.pageNumbers?.length || named.length === 0) return section;
      const pdfPagesText = named.flatMap((page) => textOfPage.get(page) ?? []).join("\n\n");
      let found: number[] = [];
      let findError: string | undefined;
      try {
        found = await findLearnPdfSectionPages(source, section.outlineText.join("\n"), pdfPagesText);
      } catch (error) {
        findError = messageOf(error);
      }
      const counts = { foundPageCount: found.length, outlinedPageCount: named.length, findError };
      PersistedLogs.addInMemoryLog("learn_pdf_ai", "sections.missing_pages_filled", counts);
      return { ...section, pageNumbers: found.length > 0 ? found : named };
    }),
  );
}

/**
 * Sorted by number, as the default order compares text and would put 10 before 9.
 */
const namedPages = ({ outlineTextWithPages }: LearnPdfSection): number[] =>
  [...new Set(outlineTextWithPages.flatMap((line) => extractPagesFromBulletLine(line).pageNumbers))].sort(
    (a, b) => a - b,
  );

function splitByPage(text: string): Map<number, string> {
  // The lookahead keeps each mark with its page, and `askForPages` needs it there. Text before the
  // first mark gets the key NaN, which no named page looks up.
  const blocks = text.split(/^(?=PAGE \d+:)/m).map((block) => [Number(/^PAGE (\d+):/.exec(block)?.[1]), block.trim()]);
  return new Map(blocks as [number, string][]);
}

/** Of a text with a mark above each page: those from which the outline was written. */
async function findLearnPdfSectionPages(source: ZibObject, outline: string, pdfPagesText: string): Promise<number[]> {
  const chunks: string[] = [""];
  for (const block of pdfPagesText.split(/\b(?=PAGE \d+:)/)) {
    // Pages are never cut. Of three with 150,000 characters each, two share a chunk, and the third
    // opens a new one because 450,000 is over the limit. An empty chunk takes its first page
    // whatever the length.
    if (chunks.at(-1) && chunks.at(-1)!.length + block.length > LONGEST_CHUNK) chunks.push("");
    chunks[chunks.length - 1] += block;
  }
  // One rejected chunk rejects them all, and the section then keeps its named pages.
  const found = await Promise.all(
    chunks.filter((chunk) => chunk.trim()).map((chunk) => calls.run(() => askForPages(source, outline, chunk))),
  );
  return [...new Set(found.flat())].sort((a, b) => a - b);
}

async function askForPages(source: ZibObject, outline: string, chunk: string): Promise<number[]> {
  const { output } = await runLearningPrompt(source, {
    promptName: "learn_pdf_find_section_pages",
    promptVersion: 1,
    args: { outline, pdfPagesText: chunk },
  });
  const reply = parsePartialJson(output);
  const { pages } = (reply ?? {}) as { pages?: unknown };
  // Exactly one key is allowed. An empty list passes and counts as nothing found.
  if (Object.keys(reply ?? {}).length !== 1 || !Array.isArray(pages) || !pages.every(Number.isInteger)) {
    throw new Error("The answer names no pages");
  }
  // Drops pages that this chunk doesn't hold. The colon keeps page 3 from matching "PAGE 31:".
  return pages.filter((page) => new RegExp(String.raw`\bPAGE ${page}:`).test(chunk));
}
