import type { AIAgentEvent } from "./events.ts";

/** A sentence of a source, by whose number the model says where it has something from. */
export interface AIAgentCitation {
  /** Of the conversation, such as "7". */
  documentNumber: string;
  page?: number;
  sentence: string;
  /** It may stand on the page twice. */
  contextBefore: string;
  contextAfter: string;
}

const citationTag = /<citation>(\d+)<\/citation>/g;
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
        const sentences = [...segments.segment(line)].map(({ segment }) => segment.trimEnd());
        return sentences
          .map((each) => (each.length < SHORTEST_SENTENCE ? each : `${each} <citation>${++this.last}</citation>`))
          .join(" ");
      })
      .join("\n");
  }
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
      return {
        documentNumber,
        sentence: before.slice(start).trim(),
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
