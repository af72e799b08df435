import { useMemo } from "react";
import { normalizeHeaderKey } from "../../plan/outline/outline_lines.ts";
import { isOfImageArchive } from "./image_attribution.ts";
import {
  extractStandaloneImages,
  highlightSentence,
  isSeparatorLine,
  withoutRepeatedTitle,
  withoutUnfinishedLine,
} from "./text/summary_markdown.ts";

interface WrittenText {
  text: string;
  done: boolean;
  contentSource: "ai" | "authored";
  /** Stands above the text already. Nothing where the text has several parts that are called otherwise. */
  title?: string;
}

/** The text of a summary in two forms. */
export interface PreparedSummary {
  /** For whoever works with it: models, and people who copy it. */
  summary: string;
  imageUrlsByHeader: ReadonlyMap<string, readonly string[]>;
}

export function usePreparedSummary({ text, done, contentSource, title }: WrittenText): PreparedSummary {
  return useMemo(() => {
    const written = text.split("\n").filter((line) => !isSeparatorLine(line));
    const { lines, imageUrlsByHeader } = extractStandaloneImages(
      written,
      (url) => contentSource === "authored" && isOfImageArchive(url),
      normalizeHeaderKey,
    );
    const isTitle = (header: string) => done && !!title && normalizeHeaderKey(header) === normalizeHeaderKey(title);
    return { summary: withoutRepeatedTitle(lines, isTitle).join("\n").trim(), imageUrlsByHeader };
  }, [text, done, contentSource, title]);
}

/** As the page draws it. */
export function useShownLines(summary: string, done: boolean, sentence: string | undefined): readonly string[] {
  return useMemo(() => {
    const marked = highlightSentence(summary, sentence);
    return (done ? marked : withoutUnfinishedLine(marked)).split("\n");
  }, [summary, done, sentence]);
}
