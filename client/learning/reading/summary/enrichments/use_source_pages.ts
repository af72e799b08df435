import { useEffect, useMemo, useState } from "react";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { useIsDarkMode } from "#client/ui/theme/dark_mode.ts";
import { type PagePictures, pagePictures } from "../../../needs.ts";
import { normalizeHeaderKey } from "../../../plan/outline/outline_lines.ts";
import { distinctPages } from "../../../plan/source_text/distinct_pages.ts";
import { parsePagesOfHeaders } from "../text/enrichment_replies.ts";
import { type Asked, useAsked } from "./use_asked.ts";

export interface SourcePages {
  /** By the keys of the summary's headers. */
  pagesByHeader: ReadonlyMap<string, readonly number[]>;
  thumbnails: ReadonlyMap<number, string>;
  /** Once the source is open. */
  pictures?: PagePictures;
  /** Of the room for a picture: its width, by its height. */
  shape: number;
  /** Nobody knows yet which ones belong to which part. */
  areComing: boolean;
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

/** Nothing for a source that has no pages, or whose file is out of reach: its summary stands without them. */
export function useSourcePages(
  source: ZibObject,
  { answer: pagesByHeader, error }: Asked<ReadonlyMap<string, readonly number[]>>,
  isWanted: boolean,
  isTextShown: boolean,
): SourcePages | undefined {
  const { pictures, areMissing } = usePagePictures(source, isWanted && error === undefined);
  const [drawn, setDrawn] = useState<Pick<SourcePages, "pagesByHeader" | "thumbnails" | "pictures">>();
  useEffect(() => {
    if (!pagesByHeader || !pictures) return;
    let isOver = false;
    const pages = distinctPages([...pagesByHeader.values()].flat());
    buildSummaryPageThumbnails(pages, pictures)
      .catch((error) => {
        if (!isOver) console.warn("No pictures of the pages of a summary", error);
        return new Map<number, string>();
      })
      .then((thumbnails) => isOver || setDrawn({ pagesByHeader, thumbnails, pictures }));
    return () => {
      isOver = true;
    };
  }, [pagesByHeader, pictures]);
  const shape = useFrameShape(source, pictures, isTextShown);
  const isExpected = isWanted && error === undefined && !areMissing;
  return useMemo(() => {
    if (!isExpected) return undefined;
    const areComing = !pictures || drawn?.pictures !== pictures || drawn.pagesByHeader !== pagesByHeader;
    return areComing
      ? { pagesByHeader: new Map(), thumbnails: new Map(), pictures, shape, areComing }
      : { ...drawn, shape, areComing };
  }, [drawn, pagesByHeader, pictures, isExpected, shape]);
}

const UPRIGHT = 0.7;
const SHAPES_KEPT = 200;

/** Of the sources of summaries that were read here: the room of a picture is there before its source is open. */
const pageShapes = new DeviceStoredValue<Readonly<Record<string, number>>>({
  key: "summaryPageShapes",
  defaultValue: {},
});

function rememberShape(source: ZibObject, shape: number): void {
  const { [source._id]: before, ...others } = pageShapes.get();
  if (before === shape) return;
  const kept = Object.entries(others).slice(1 - SHAPES_KEPT);
  pageShapes.set({ ...Object.fromEntries(kept), [source._id]: shape });
}

/** That of the first page. While somebody reads it stays as it is: the text below must not move when the source opens. */
function useFrameShape(source: ZibObject, pictures: PagePictures | undefined, isTextShown: boolean): number {
  const [held, setHeld] = useState<number>();
  const shape = held ?? pictures?.shapeOf(1) ?? pageShapes.get()[source._id] ?? UPRIGHT;
  if (isTextShown && held === undefined) setHeld(shape);
  if (!isTextShown && held !== undefined) setHeld(undefined);
  return shape;
}

function usePagePictures(source: ZibObject, isWanted: boolean): { pictures?: PagePictures; areMissing?: boolean } {
  const [state, setState] = useState<{ pictures?: PagePictures; areMissing?: boolean }>({});
  // They have the colors of the theme.
  const isDark = useIsDarkMode();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another theme draws them anew
  useEffect(() => {
    if (!isWanted) return;
    let opened: PagePictures | undefined;
    let isOver = false;
    const open = async () => {
      opened = await pagePictures().open(source);
      if (isOver) return opened?.close();
      if (opened) rememberShape(source, opened.shapeOf(1));
      setState({ pictures: opened, areMissing: !opened });
    };
    open().catch((error) => {
      if (isOver) return;
      console.warn("No pictures of the pages of a summary", error);
      setState({ areMissing: true });
    });
    return () => {
      isOver = true;
      opened?.close();
      setState({});
    };
  }, [source, isWanted, isDark]);
  return state;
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
