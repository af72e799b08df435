import { inlineMarkupOf, plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import type { FileWords, RecordedWords } from "../player/recorded_words.ts";
import { startsOf, type TimelineFile } from "../player/timeline.ts";

/** How the words of a recording are shown: as they were spoken, as running text, or as an outline of what matters. */
export const transcriptViews = ["transcript", "paragraphs", "notes"] as const;
export type TranscriptView = (typeof transcriptViews)[number];

export type TranscriptBlock =
  | { kind: "heading"; text: string }
  /** `level`: of a bullet, from 1 on. `seconds`: when it was said. */
  | { kind: "text"; text: string; seconds?: number; level?: number }
  /** A stretch that nobody has written down, in seconds. */
  | { kind: "silent"; start: number; end: number; audioFileNames: readonly string[] };

const TIME_MARK = /<((?:turn_)?timestamp)>([\d.]+)<\/\1>/g;
const TURN_MARK = /<turn_timestamp>([\d.]+)<\/turn_timestamp>/;

/** In words. A paragraph ends after so many, and earlier where the outline begins something new. */
const LONG_PARAGRAPH = 120;
const SHORT_PARAGRAPH = 40;

export function blocksOfRecording(
  { files: words }: RecordedWords,
  files: readonly TimelineFile[],
  view: TranscriptView,
): TranscriptBlock[] {
  const starts = startsOf(files);
  const hasWords = (file: FileWords | undefined) => !!file?.outlineWithTimestampsStep3.trim();
  if (!words.some(hasWords)) return [];
  const blocks: TranscriptBlock[] = [];
  for (const [index, { name, seconds }] of files.entries()) {
    const [file, start] = [words[index], starts[index]!];
    if (file && hasWords(file)) blocks.push(...blocksOf(textOf(file, view), start));
    if (file && hasWords(file) && !file.isPartial) continue;
    const last = blocks.at(-1);
    if (last?.kind === "silent") {
      blocks[blocks.length - 1] = { ...last, end: start + seconds, audioFileNames: [...last.audioFileNames, name] };
    } else blocks.push({ kind: "silent", start, end: start + seconds, audioFileNames: [name] });
  }
  return blocks;
}

function textOf(file: FileWords, view: TranscriptView): string {
  if (view === "paragraphs") return file.paragraphs;
  if (view === "notes") return file.outlineWithTimestampsStep3;
  return mergeHeadings(file.outlineWithTimestampsStep2, file.outlineWithTimestampsStep3);
}

/** What was spoken, in paragraphs under the headings of the outline. */
export function mergeHeadings(transcript: string, outline: string): string {
  const lines = transcript.split("\n").filter((line) => line.trim() !== "");
  if (lines.some((line) => line.startsWith("#"))) return transcript;
  const { headings, turnTimes } = readOutline(outline);
  const merged: string[] = [];
  let paragraph: string[] = [];
  let wordCount = 0;
  const endParagraph = () => {
    if (paragraph.length > 0) merged.push(paragraph.join(" "));
    paragraph = [];
    wordCount = 0;
  };
  for (const line of lines) {
    const time = timeOf(line);
    const heading = time !== undefined && headings[0] && headings[0].time <= time ? headings.shift() : undefined;
    const isNewTopic = time !== undefined && turnTimes.has(time) && wordCount >= SHORT_PARAGRAPH;
    if (heading || isNewTopic || wordCount >= LONG_PARAGRAPH) endParagraph();
    if (heading) merged.push(heading.text);
    paragraph.push(line);
    wordCount += line.replace(TIME_MARK, " ").split(/\s+/).filter(Boolean).length;
  }
  endParagraph();
  return merged.join("\n\n");
}

/** A heading belongs to the first turn after it. Of several before one turn the last counts. */
function readOutline(outline: string) {
  const headings: { text: string; time: number }[] = [];
  const turnTimes = new Set<number>();
  let pending: string | undefined;
  for (const line of outline.split("\n")) {
    if (line.startsWith("# ")) pending = line;
    const time = timeOf(line);
    if (time === undefined) continue;
    turnTimes.add(time);
    if (pending && headings.at(-1)?.time !== time) headings.push({ text: pending, time });
    pending = undefined;
  }
  return { headings, turnTimes };
}

const timeOf = (line: string): number | undefined => {
  const mark = TURN_MARK.exec(line);
  return mark ? Number(mark[1]) : undefined;
};

/** `start`: when the file of the text begins, in seconds. The marks in it count from there. */
export function blocksOf(text: string, start = 0): TranscriptBlock[] {
  return text.split("\n").flatMap((line): TranscriptBlock[] => {
    const time = [...line.matchAll(TIME_MARK)][0]?.[2];
    const plain = line.replace(TIME_MARK, "").trimEnd();
    const heading = /^#+\s+(.*)$/.exec(plain);
    if (heading) return [{ kind: "heading", text: heading[1]! }];
    const bullet = /^(\s*)[-*]\s+(.*)$/.exec(plain);
    const content = (bullet ? bullet[2]! : plain).trim().replace(/ {2,}/g, " ");
    if (!content) return [];
    return [
      {
        kind: "text",
        text: content,
        ...(time !== undefined && { seconds: start + Number(time) / 1000 }),
        ...(bullet && { level: 1 + Math.floor(bullet[1]!.length / 2) }),
      },
    ];
  });
}

/** What was spoken, with its time on the timeline of all files. */
export function spokenLinesOf({ files: words }: RecordedWords, files: readonly TimelineFile[]) {
  const starts = startsOf(files);
  return words.flatMap((file, index) =>
    blocksOf(file.outlineWithTimestampsStep2, starts[index]).flatMap((block) =>
      block.kind === "text" ? [{ seconds: block.seconds ?? starts[index]!, text: block.text }] : [],
    ),
  );
}

/** For the clipboard: outlines keep their levels where they are pasted. */
export function copyOfBlocks(blocks: readonly TranscriptBlock[]): { text: string; html: string } {
  const written = blocks.filter((block) => block.kind !== "silent");
  const indentOf = (block: TranscriptBlock) => ("level" in block ? "  ".repeat(block.level! - 1) : "");
  const lines = written.map((block) => {
    const text = plainTextOf(block.text, true);
    if (block.kind === "heading") return `# ${text}`;
    return "level" in block ? `${indentOf(block)}- ${text}` : text;
  });
  const html = written.map((block) => {
    const text = inlineMarkupOf(block.text);
    if (block.kind === "heading") return `<h2>${text}</h2>`;
    const level = "level" in block ? block.level! : 0;
    return level === 0 ? `<p>${text}</p>` : `${"<ul>".repeat(level)}<li>${text}</li>${"</ul>".repeat(level)}`;
  });
  return { text: lines.join("\n"), html: html.join("") };
}

export interface Following {
  previousHighlightInView: boolean | null;
  userHasScrolledSinceLastAutoScroll: boolean;
}

/** Whether the text follows the voice: until the reader scrolls away, and again when the spoken words come back by themselves. */
export function followPosition(
  before: Following,
  isInView: boolean | undefined,
  isSeeking: boolean,
): { scrolls: boolean; following: Following } {
  const { previousHighlightInView, userHasScrolledSinceLastAutoScroll: hasScrolled } = before;
  if (isInView === undefined) {
    return { scrolls: false, following: { ...before, previousHighlightInView: null } };
  }
  const scrolls = previousHighlightInView === true && !isInView && !hasScrolled;
  const cameBack = previousHighlightInView === false && isInView && !isSeeking;
  return {
    scrolls,
    following: {
      previousHighlightInView: isInView,
      userHasScrolledSinceLastAutoScroll: hasScrolled && !scrolls && !cameBack,
    },
  };
}
