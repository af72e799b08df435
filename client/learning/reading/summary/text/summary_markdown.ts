import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";
import { getHeaderLevel } from "../../../plan/outline/outline_lines.ts";

/* What a model writes as the summary of a section, made ready for the page. */

export interface HeaderSection {
  headerTitle: string;
  headerLine: string;
  contentLines: string[];
  /** Of its header, among the lines given. */
  startLineIndex: number;
  isFocused: boolean;
}

const HEADER = /^#{1,6}\s+(.*?)\s*#*$/;
const FENCE = /^\s*```/;

/** Without the fence that models like to put around the whole, and with a blank line before each header. */
export function tidySummary(text: string): string {
  const unfenced = text
    .replaceAll("\r\n", "\n")
    .trim()
    .replace(/^```(?:markdown|md)[ \t]*\n([\s\S]*?)(?:\n```)?$/i, "$1");
  return unfenced
    .replace(/([^\n])\n(#{1,6} )/g, "$1\n\n$2")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

const LONGEST_REFUSAL = 600;
const words = new Intl.Segmenter(undefined, { granularity: "word" });

/** Without the short words that all texts have. Scripts without blanks have shorter ones. */
const longWordsOf = (text: string): Set<string> =>
  new Set(
    [...words.segment(text.toLowerCase())].flatMap(({ segment }) =>
      segment.length > 4 || /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]{2,}$/u.test(segment)
        ? segment
        : [],
    ),
  );

/** A model excuses itself in a few sentences, which are about nothing that the outline is about. */
export function isRefusal(summary: string, outline: string): boolean {
  const text = summary.trim();
  if (text === "" || text.length > LONGEST_REFUSAL || /^\s*(?:#{1,6}|[-*+•]|\d+[.)])\s/m.test(text)) return false;
  const known = longWordsOf(outline);
  return ![...longWordsOf(text)].some((word) => known.has(word));
}

export const isSeparatorLine = (line: string): boolean => /^\s*-{3,}\s*$/.test(line);

/** Keeps the lines. Blanks at their ends would be line breaks. */
export const normalizeSummaryMarkdown = (lines: readonly string[]): string =>
  lines
    .map((line) => line.trimEnd())
    .join("\n")
    .trim();

/** Cuts at the headers. What stands above the first one is a section without a title. */
export function splitSummaryIntoHeaderSections(
  lines: readonly string[],
  isFocused: (headerTitle: string) => boolean = () => false,
): HeaderSection[] {
  const sections: HeaderSection[] = [];
  let isInFence = false;
  for (const [startLineIndex, line] of lines.entries()) {
    if (FENCE.test(line)) isInFence = !isInFence;
    const headerTitle = isInFence ? undefined : HEADER.exec(line)?.[1];
    if (headerTitle !== undefined) {
      sections.push({
        headerTitle,
        headerLine: line,
        contentLines: [],
        startLineIndex,
        isFocused: isFocused(headerTitle),
      });
    } else if (sections.length > 0) sections.at(-1)!.contentLines.push(line);
    else if (line.trim() !== "") {
      sections.push({ headerTitle: "", headerLine: "", contentLines: [line], startLineIndex, isFocused: false });
    }
  }
  return sections.some(({ headerLine }) => headerLine !== "") ? sections : [];
}

/** The page has the title above the text already. */
export function withoutRepeatedTitle(
  lines: readonly string[],
  isTitle: (headerTitle: string) => boolean,
): readonly string[] {
  const first = lines.findIndex((line) => line.trim() !== "");
  const title = HEADER.exec(lines[first] ?? "")?.[1];
  return title !== undefined && isTitle(title) ? lines.slice(first + 1) : lines;
}

/** Parts of the outline below the chosen headers. All of it when no header is one of them. */
export function narrowOutlineToTopics(
  lines: readonly string[],
  isChosen: (headerTitle: string) => boolean,
): readonly string[] {
  let chosenLevel = 0;
  const narrowed = lines.filter((line) => {
    const title = HEADER.exec(line)?.[1];
    if (title !== undefined) {
      const level = getHeaderLevel(line);
      if (chosenLevel === 0 || level <= chosenLevel) chosenLevel = isChosen(title) ? level : 0;
    }
    return chosenLevel > 0;
  });
  return narrowed.length > 0 ? narrowed : lines;
}

/** Images of a text go beside it, as far as they may be shown: showing one tells its host. The others stay links in the text. */
export function extractStandaloneImages(
  lines: readonly string[],
  isShown: (url: string) => boolean,
  keyOf: (headerTitle: string) => string,
): { lines: readonly string[]; imageUrlsByHeader: Map<string, string[]> } {
  const imageUrlsByHeader = new Map<string, string[]>();
  let header = "";
  const kept = lines.filter((line) => {
    header = HEADER.exec(line)?.[1] ?? header;
    const url = /^\s*!\[[^\]]*\]\((\S+?)(?:\s+"[^"]*")?\)\s*$/.exec(line)?.[1];
    if (!url || !isShown(url)) return true;
    const key = keyOf(header);
    imageUrlsByHeader.set(key, [...(imageUrlsByHeader.get(key) ?? []), url]);
    return false;
  });
  return { lines: kept, imageUrlsByHeader };
}

/**
 * Marks a sentence where it stands first, as it stands there: entities would break the formulas in it. The end of a sentence may have
 * another sign in the text.
 */
export function highlightSentence(markdown: string, sentence: string | undefined): string {
  const whole = sentence?.trim() ?? "";
  for (const sought of [whole, whole.replace(/[.!?…]+$/, "")]) {
    const start = sought === "" ? -1 : markdown.indexOf(sought);
    if (start < 0) continue;
    const end = start + sought.length;
    return `${markdown.slice(0, start)}<mark>${sought}</mark>${markdown.slice(end)}`;
  }
  return markdown;
}

/** The last line is still being written. */
export function withoutUnfinishedLine(text: string): string {
  const end = text.lastIndexOf("\n");
  return end < 0 ? text : text.slice(0, end + 1);
}

/** "$x_1$is" reads as no formula. Where a formula is meant, a blank comes between it and the word. */
export function spaceAfterFormulas(text: string): string {
  return text.replace(/\$\$[\s\S]*?\$\$[a-z]?|(\$[^$\n]*[\\_^][^$\n]*\$)(?=[a-z])/gi, (found, inline) =>
    inline ? `${inline} ` : found,
  );
}

/** As plain words, for other programs. */
export function plainTextOfSummary(markdown: string): string {
  return splitTextAndLatex(markdown)
    .map((piece, i) => (i % 2 === 1 ? piece : withoutSigns(piece)))
    .join("")
    .trim();
}

const withoutSigns = (text: string) =>
  text
    .replace(/^#{1,6}\s+/gm, "")
    .replace(/^(\s*)[*+-]\s+/gm, "$1• ")
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/<\/?[a-z][^>\n]*>/gi, "")
    .replace(/(\*\*|__)(\S(?:.*?\S)?)\1/g, "$2")
    .replace(/(?<![\w*])\*(\S(?:[^*\n]*\S)?)\*(?![\w*])/g, "$1");
