/*
 * Shows pictures beside one section of a summary: pages of the source that a model finds useful
 * for it, and images that come with the text. Candidate pages come from the header mapping and
 * wait until their thumbnails are drawn; then a decision call narrows them down. Its result is
 * kept outside the components under a key of source, text and candidates, so remounting a section
 * reuses it. While pages are awaited, a placeholder of the same shape holds their room.
 */
import { type ReactElement, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import type { PagePictures } from "../../../needs.ts";
import { reportSummaryFailure } from "../enrichments/use_asked.ts";
import type { SourcePages } from "../enrichments/use_source_pages.ts";
import { type ScreenshotAnswers, selectUsefulScreenshots } from "../useful_screenshots.ts";
import { openZoomedSummaryImage } from "./zoomed_image.tsx";

interface SectionPicturesProps {
  source: ZibObject;
  headerKey: string;
  sectionText: string;
  pages?: SourcePages;
  /**
   * These are shown as they come, without the selection that pages go through.
   */
  imageUrlsByHeader?: ReadonlyMap<string, readonly string[]>;
  onPageClick?(page: number, sectionText: string): void;
}

/** What belongs to a part of a summary: the pages of its source that are worth a look, and the text's own images. */
export function SectionPictures(props: SectionPicturesProps): ReactElement | null {
  const { headerKey, sectionText, pages, imageUrlsByHeader, onPageClick } = props;
  const { shown, areComing } = useShownPages(props);
  const imageUrls = imageUrlsByHeader?.get(headerKey) ?? [];
  const column = useRef<HTMLDivElement>(null);
  const [areSmall, setSmall] = useState(false);
  // A layout effect measures and shrinks before the browser paints, so the large pictures do not
  // flash up first. It compares the column with the element just before the aside, so that element
  // must remain the section's text.
  useLayoutEffect(() => {
    const text = column.current?.closest("aside")?.previousElementSibling;
    // The text below must not move when a second one comes.
    setSmall(shown.length > 1 && !!text && column.current!.offsetHeight > text.clientHeight);
  }, [shown]);
  // While pages are still awaited the aside is kept, as its placeholder reserves the room.
  if (!areComing && shown.length === 0 && imageUrls.length === 0) return null;
  return (
    <aside className="mt-1 flex w-[200px] flex-col gap-4 text-sm zq-clr-content-tertiary @max-[731px]/summary:w-auto">
      {pages && (areComing || shown.length > 0) && (
        <div className="grid *:col-start-1 *:row-start-1">
          {/* Their room, also before they are there. */}
          <div aria-hidden="true" className={`w-[200px] print:hidden ${areComing ? "" : "invisible"}`}>
            <div className="mb-2 rounded-xs zq-clr-background-secondary" style={{ aspectRatio: pages.shape }} />
            &nbsp;
          </div>
          <div>
            <div ref={column} className="flex flex-wrap gap-x-2 gap-y-4">
              {shown.map((page) => {
                // Used both as the visible caption and as the picture's alternative text.
                const label = translate("Page {{page, number}}", { page });
                return (
                  <button
                    key={page}
                    type="button"
                    className={`text-start @max-[731px]/summary:w-[200px] ${areSmall ? "w-24" : "w-[200px]"}`}
                    onClick={() => onPageClick?.(page, sectionText)}
                  >
                    <img
                      src={pages.thumbnails.get(page)}
                      alt={label}
                      style={{ aspectRatio: pages.pictures?.shapeOf(page) }}
                      className="mb-2 w-full rounded-xs shadow-[var(--shadow-low),0_0_0_1px_var(--border)]"
                    />
                    {label}
                  </button>
                );
              })}
            </div>
          </div>
        </div>
      )}
      {imageUrls.map((imageUrl, i) => (
        <button
          key={imageUrl}
          type="button"
          className="cursor-zoom-in"
          onClick={() => openZoomedSummaryImage({ imageUrl })}
        >
          <img
            src={imageUrl}
            alt={translate("Summary image {{image, number}}", { image: i + 1 })}
            className="w-[200px] rounded-xs"
            onError={({ currentTarget }) => {
              // The button around the image is hidden, not just the image, so that no empty spot
              // stays pressable.
              currentTarget.parentElement!.hidden = true;
            }}
          />
        </button>
      ))}
    </aside>
  );
}

/**
 * Above this many candidates no model is asked, and the first two pages are taken.
 */
const MOST_FILTERED = 128;
const SELECTIONS_KEPT = 200;
/** By what was decided about. Coming back to a summary asks nothing again. */
const selections = new PromiseMap<string, readonly number[]>(SELECTIONS_KEPT);

function useShownPages(props: SectionPicturesProps): { shown: readonly number[]; areComing: boolean } {
  const { source, headerKey, sectionText, pages } = props;
  // A part of one line is no longer than the look at a page.
  const hasText = sectionText.split("\n").filter((line) => line.trim() !== "").length > 1;
  // All or nothing: if pages 3 and 4 belong to the section and just 3 has a thumbnail, there are
  // no candidates. The memo also keeps the array's identity steady, which the effect below depends
  // on.
  const candidates = useMemo(() => {
    const ofSection = pages?.pagesByHeader.get(headerKey) ?? [];
    return hasText && ofSection.every((page) => pages?.thumbnails.has(page)) ? ofSection : [];
  }, [pages, headerKey, hasText]);
  // Also stored with the result, so that a choice made for an earlier text or other candidates is
  // not shown for the current one.
  const key = JSON.stringify([source._id, sectionText, candidates]);
  const [chosen, setChosen] = useState<{ key: string; pages: readonly number[] }>();
  useEffect(() => {
    if (!pages?.pictures || candidates.length === 0) return;
    let isLatest = true;
    const { pictures } = pages;
    // Sections with the same key share one request. A failure removes the entry, so a later mount
    // asks again, while those already waiting still get the fallback pages.
    const selection = selections.getOrAsk(key, () =>
      choosePages(source, sectionText, candidates, pictures, () => selections.delete(key)),
    );
    // The request itself goes on after a change or an unmount; just its effect on this component
    // is dropped.
    void selection.then((chosenPages) => isLatest && setChosen({ key, pages: chosenPages }));
    return () => {
      isLatest = false;
    };
  }, [key, source, sectionText, candidates, pages]);
  // The order of these cases matters. Short sections never wait; then comes the wait for the
  // mapping, where having no candidates ends it; last comes the wait for the choice. Putting the
  // last case first would leave a section without candidates waiting forever.
  if (!pages || !hasText) return { shown: [], areComing: false };
  if (pages.areComing || candidates.length === 0) return { shown: [], areComing: pages.areComing };
  return chosen?.key === key ? { shown: chosen.pages, areComing: false } : { shown: [], areComing: true };
}

async function choosePages(
  source: ZibObject,
  text: string,
  candidates: readonly number[],
  pictures: PagePictures,
  /** What is answered is a guess then. */
  onFailure: () => void,
): Promise<readonly number[]> {
  if (candidates.length > MOST_FILTERED) return candidates.slice(0, 2);
  // Positions are indexes into the candidates, not page numbers. The images are built in the order
  // of the positions, so the answers can be matched to them.
  const runDecision = async (positions: readonly number[]): Promise<ScreenshotAnswers | undefined> => {
    try {
      const images = await Promise.all(
        positions.map((position) => pictures.pictureOf(candidates[position]!, 512, 512, 0.85)),
      );
      // Thrown into the catch below on purpose: a missing image would shift the others against
      // their positions, so the whole batch counts as failed.
      if (!images.every((image) => image !== undefined)) throw new Error("A page has no image");
      const { answers } = await runAIDecisionCallAsync({
        promptName: "learn_summary_useful_screenshots",
        args: { text, screenshotCount: images.length },
        images,
        feature: AiFeature.LearnPDF,
        about: [source],
      });
      return answers;
    } catch (error) {
      // After this the function yields undefined instead of throwing, so the selection can carry
      // on without this batch's answers.
      onFailure();
      reportSummaryFailure("Screenshot filter call failed for a summary section", error);
    }
  };
  const chosen = await selectUsefulScreenshots({ count: candidates.length, runDecision });
  // Sorting restores the candidates' order, and an empty choice falls back to the first one. With
  // candidates 4, 7 and 9, the positions 2 and 0 give pages 4 and 9, and no positions give page 4.
  // The numeric comparison is needed because a plain sort would put 10 before 2.
  return (chosen.length > 0 ? chosen.sort((a, b) => a - b) : [0]).map((position) => candidates[position]!);
}
