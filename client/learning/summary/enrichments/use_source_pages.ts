import { useEffect, useState } from "react";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { normalizeHeaderKey } from "#client/learning/outline/outline_lines.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useIsDarkMode } from "#client/ui/theme/dark_mode.ts";
import { type PagePictures, pagePictures } from "../needs.ts";
import { distinctPages, parsePagesOfHeaders } from "../text/enrichment_replies.ts";
import { type Asked, useAsked } from "./use_asked.ts";

export interface SourcePages {
  /** By the keys of the summary's headers. */
  pagesByHeader: ReadonlyMap<string, readonly number[]>;
  thumbnails: ReadonlyMap<number, string>;
  pictures: PagePictures;
}

/** On which pages of its source each part of a summary stands. */
export function usePagesOfHeaders(
  source: ZibObject,
  { outline, summary }: { outline: string; summary: string },
  isReady: boolean,
): Asked<Map<string, number[]>> {
  const key = isReady && summary ? JSON.stringify([source._id, outline, summary]) : undefined;
  return useAsked("Summary source page mapping failed", key, async (signal) => {
    const { output } = await runAIPromptCallAsync({
      promptName: "learn_page_summary_get_pages_for_sections",
      promptVersion: 1,
      args: { outline, summary },
      about: [source],
      signal,
    });
    return parsePagesOfHeaders(output, normalizeHeaderKey);
  });
}

/** Nothing until the pictures are there, and for a source that has no pages. */
export function useSourcePages(
  source: ZibObject,
  pagesByHeader: ReadonlyMap<string, readonly number[]> | undefined,
): SourcePages | undefined {
  const [pages, setPages] = useState<SourcePages>();
  // They have the colors of the theme.
  const isDark = useIsDarkMode();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another theme draws them anew
  useEffect(() => {
    const numbers = distinctPages([...(pagesByHeader?.values() ?? [])].flat());
    if (!pagesByHeader || numbers.length === 0) return;
    let pictures: PagePictures | undefined;
    let isOver = false;
    const load = async () => {
      pictures = await pagePictures().open(source);
      if (isOver) return pictures?.close();
      if (!pictures) return;
      const thumbnails = await buildSummaryPageThumbnails(numbers, pictures);
      if (!isOver) setPages({ pagesByHeader, thumbnails, pictures });
    };
    // Without its file the source has no pictures; its summary stands without them.
    load().catch((error) => isOver || console.warn("No pictures of the pages of a summary", error));
    return () => {
      isOver = true;
      pictures?.close();
      setPages(undefined);
    };
  }, [source, pagesByHeader, isDark]);
  return pages;
}

async function buildSummaryPageThumbnails(
  pageNumbers: readonly number[],
  pictures: PagePictures,
): Promise<Map<number, string>> {
  const thumbnails = new Map<number, string>();
  for (const page of pageNumbers) {
    // Twice as large as they are shown, for sharp screens.
    const picture = await pictures.pictureOf(page, 480, 600);
    if (picture) thumbnails.set(page, picture);
  }
  return thumbnails;
}
