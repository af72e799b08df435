import type { AIAgentEvent } from "./events.ts";

/** A sentence of a source, by whose number the model says where it has something from. */
export interface AIAgentCitation {
  /** Of the conversation, such as "7". */
  documentNumber: string;
  page?: number;
  /** Of a sentence in the user's own notes: the line in which it stands. */
  lineNumber?: string;
  sentence: string;
  /** It may stand on the page twice. */
  contextBefore: string;
  contextAfter: string;
}

const citationTag = /<citation>(\d+)<\/citation>/g;
/** Ends a line of notes, and names it. */
const markOfLine = /\s*<(ZibId|zib)>([^<]*)<\/\1>\s*$/;
const pageLines = /^PAGE \d+:$/m;
const PAGE_LINE = /^PAGE (\d+):$/;
/** Headings and numbers of pages say nothing that anybody would cite. */
const SHORTEST_SENTENCE = 20;
const LETTERS_AROUND = 60;

/**
 * Hands out the numbers of a conversation. They stand in the texts that the model gets, and those are stored: so a conversation that
 * is loaded again still knows what each of them means.
 */
export class Citations {
  private last = 0;

  constructor(events: readonly AIAgentEvent[] = []) {
    for (const { text } of events.flatMap(sourcesOf)) {
      for (const [, number] of text.matchAll(citationTag)) this.last = Math.max(this.last, Number(number));
    }
  }

  /** Of pages of a source, each below "PAGE 1:" and so on. */
  numberSentences(pages: string): string {
    const segments = new Intl.Segmenter(undefined, { granularity: "sentence" });
    return pages
      .replace(citationTag, "")
      .split("\n")
      .map((line) => {
        if (PAGE_LINE.test(line)) return line;
        const { words, mark } = splitMark(line);
        const sentences = [...segments.segment(words)].map(({ segment }) => segment.trimEnd());
        const numbered = sentences.map((each) =>
          each.length < SHORTEST_SENTENCE ? each : `${each} <citation>${++this.last}</citation>`,
        );
        return numbered.join(" ") + mark;
      })
      .join("\n");
  }
}

/** The words of a line, and what names it for the model. */
export function splitMark(line: string): { words: string; mark: string } {
  const mark = markOfLine.exec(line)?.[0] ?? "";
  return { words: line.slice(0, line.length - mark.length), mark };
}

export function findCitation(events: readonly AIAgentEvent[], number: string): AIAgentCitation | undefined {
  const tag = `<citation>${number}</citation>`;
  for (const event of events.toReversed()) {
    for (const { documentNumber, text } of sourcesOf(event)) {
      const at = text.indexOf(tag);
      if (at < 0) continue;
      const before = text.slice(0, at);
      const start = Math.max(before.lastIndexOf("\n"), endOfLastCitation(before));
      const page = before.split("\n").findLast((line) => PAGE_LINE.test(line));
      const { words, mark } = splitMark(before.slice(start));
      const lineMark = splitMark(text.slice(at).split("\n", 1)[0]!).mark || mark;
      return {
        documentNumber,
        sentence: lineMark ? words.trim().replace(/^- /, "") : words.trim(),
        ...(lineMark && { lineNumber: /\d+/.exec(lineMark)?.[0] }),
        contextBefore: withoutTags(before.slice(0, start).split(pageLines).at(-1)!).slice(-LETTERS_AROUND),
        contextAfter: withoutTags(text.slice(at).split(pageLines)[0]!).slice(0, LETTERS_AROUND),
        ...(page && { page: Number(PAGE_LINE.exec(page)![1]) }),
      };
    }
  }
  return undefined;
}

const withoutTags = (text: string) => text.replace(/\s?<citation>\d+<\/citation>/g, "").trim();

function endOfLastCitation(text: string): number {
  const at = text.lastIndexOf("</citation>");
  return at < 0 ? 0 : at + "</citation>".length;
}

/** As `page_contexts.ts` writes it. */
const openSource = /^OPEN (?!DOCUMENT:)\w+: .*<zib>\$(\d+)<\/zib>.*\n([\s\S]*?)^NOTES ON IT:$/gm;

function sourcesOf(event: AIAgentEvent): { documentNumber: string; text: string }[] {
  if (event.type === "user") {
    return [...event.modelText.matchAll(openSource)].map(([, documentNumber, text]) => ({
      documentNumber: documentNumber!,
      text: text!,
    }));
  }
  const { document_id: id, pdf_text: text } = ((event.type === "tool" && event.modelResult) || {}) as Record<
    string,
    unknown
  >;
  return typeof id === "string" && typeof text === "string" ? [{ documentNumber: id.replace("$", ""), text }] : [];
}
