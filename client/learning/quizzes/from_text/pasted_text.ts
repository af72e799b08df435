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

const sentences = new Intl.Segmenter(undefined, { granularity: "sentence" });

/** The text as an outline that questions can cite: each sentence is a bullet, below the headings of the text. */
export function outlineOfText(text: string): string[] {
  const isMarkdown = detectPastedTextFormat(text) === "MARKDOWN";
  return text
    .replace(/\r\n?/g, "\n")
    .split("\n")
    .flatMap((line) => {
      if (isMarkdown && /^\s{0,3}#{1,6}\s/.test(line)) return line.trim();
      const words = isMarkdown ? line.replace(/^\s*(?:[-+*>]|\d+[.)])\s+/, "") : line;
      return [...sentences.segment(words)].flatMap(({ segment }) => (segment.trim() ? `- ${segment.trim()}` : []));
    });
}
