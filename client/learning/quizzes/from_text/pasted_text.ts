import { withoutListSigns } from "#client/editor/clipboard/list_signs.ts";

/** Whether pasted text is Markdown: its signs are then no part of the words. */
function detectPastedTextFormat(text: string): "MARKDOWN" | "TEXT" {
  const trimmed = text.replace(/\r\n?/g, "\n").trim();
  const lines = trimmed.split("\n").filter((line) => line.trim() !== "");
  if (lines.length <= 1) return "MARKDOWN";
  return lines.some(isBlockMarkdown) || INLINE.test(trimmed) ? "MARKDOWN" : "TEXT";
}

const isBlockMarkdown = (line: string) =>
  /^\s{0,3}(?:#{1,6}\s|[-+*]\s|\d+[.)]\s|>\s|```|~~~|(?:[-*_]\s*){3,}$)/.test(line.trimEnd()) ||
  /^\s*\|.*\|/.test(line);

const INLINE =
  /(?<!\\)(?:`[^`\n]+`|\*\*[^\n]+?\*\*|__[^\n]+?__|~~[^\n]+?~~|!\[[^\]\n]*\]\([^)\n]+\)|\[[^\]\n]+\]\([^)\n]+\))/;

/** No sentence ends behind the number of a row. */
const numberOfRow = /^\s*\d+[.)]\s+(?=\S)/;
const sentences = new Intl.Segmenter(undefined, { granularity: "sentence" });

/** The text as an outline that questions can cite: each sentence is a bullet, below the headings of the text. */
export function outlineOfText(text: string): string[] {
  const isMarkdown = detectPastedTextFormat(text) === "MARKDOWN";
  const rows = text.split(/\r\n?|\n/).filter((row) => row.trim());
  return (isMarkdown ? withoutListSigns(rows) : rows).flatMap((row, at) => {
    if (isMarkdown && /^\s{0,3}#{1,6}\s/.test(rows[at])) return rows[at].trim();
    const words = isMarkdown ? row.replace(/^\s*>\s+/, "") : row;
    const number = numberOfRow.exec(words)?.[0] ?? "";
    const [first, ...others] = Array.from(sentences.segment(words.slice(number.length)), ({ segment }) => segment);
    return [number + first, ...others].flatMap((sentence) => (sentence.trim() ? `- ${sentence.trim()}` : []));
  });
}
