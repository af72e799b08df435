import type { SourceSentences } from "#client/ai/needs.ts";

/* A summary cites the sentences of its source by number, from 1: "[3]" or "[3, 5]". */

const sentences = new Intl.Segmenter(undefined, { granularity: "sentence" });

export function numberSentences(text: string): SourceSentences {
  const found = [...sentences.segment(text.replace(/\s+/g, " "))].map(({ segment }) => segment.trim());
  const sentencesByNumber = found.filter((sentence) => /[\p{L}\p{N}]/u.test(sentence));
  const textWithSentenceNumbers = sentencesByNumber.map((sentence, i) => `[${i + 1}] ${sentence}`).join("\n");
  return { sentencesByNumber, textWithSentenceNumbers };
}

export const citedSentence = ({ sentencesByNumber }: SourceSentences, number: number): string | undefined =>
  sentencesByNumber[number - 1];

const CITATION = /\s*\[(\d+(?:\s*[,;–-]\s*\d+)*)\]/g;

export interface SummaryPart {
  /** Nothing for what stands above the first header. */
  header?: string;
  /** Counted from 1. */
  level: number;
  markdown: string;
  /** The first sentence that it cites. */
  firstCitation?: number;
}

/** The parts of a summary below their headers. Citations in the text become elements with their first number. */
export function partsOfSourceSummary(outline: string, element: string): SummaryPart[] {
  const parts: SummaryPart[] = [{ level: 0, markdown: "" }];
  for (const line of outline.split("\n")) {
    const [, signs, title] = /^(#{1,6})\s+(.*)$/.exec(line) ?? [];
    const cited = new RegExp(CITATION).exec(line)?.[1];
    if (signs) parts.push({ header: title!.replace(CITATION, "").trim(), level: signs.length, markdown: "" });
    const part = parts.at(-1)!;
    if (cited) part.firstCitation ??= Number.parseInt(cited, 10);
    if (signs) continue;
    part.markdown += `${line.replace(CITATION, (_, numbers) => `<${element}>${Number.parseInt(numbers, 10)}</${element}>`)}\n`;
  }
  return parts.filter(({ header, markdown }) => header || markdown.trim() !== "");
}
