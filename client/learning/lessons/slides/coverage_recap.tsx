/*
 * Draws the recap of one part of a lesson: chips for its slides, and below them the part's pages
 * with coloured marks over their points. The words of the pages are read asynchronously, and the
 * tiles are drawn without waiting for them. `chosen`, the key of one slide, ties the two halves
 * together: a chip sets it, the marks and rings follow it, and the view scrolls to where that
 * slide's material is. Colours go by a slide's place in `taughtBy`, so a chip and its marks agree.
 */
import { type ReactElement, useRef, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { questionOf } from "#client/records/lessons/lesson_check.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { type PageItem, readPdfPageItems } from "../page/page_items.ts";
import {
  buildGroupsOf,
  type CoveredItem,
  coverPage,
  groupCoveragePages,
  pagesOfPart,
  shortPageList,
  taughtPagesByPart,
  teachesFromPages,
} from "../player/coverage.ts";
import { getSlideCoverageSection } from "../player/lesson_flow.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { colourOf } from "./item_colours.ts";
import { PageTile } from "./source_pages.tsx";

/**
 * The callback is empty because just the count is wanted here. Large and small tiles share it.
 */
const countOpenedPage = trackClick(
  "activity",
  "PdfCoverageRecapSlide",
  "Interactive Learn PDF Coverage Open Page",
  () => {},
);

/**
 * The pages that a part of the lesson has taught, point by point, and small the others around them. A slide's name lights up what it was
 * made of.
 */
export function PdfCoverageRecapSlide({ slide }: { slide: LessonSlide }): ReactElement {
  const { lesson, pages: pdf, source } = useLessonInPlay();
  const [chosen, setChosen] = useState<string>();
  const place = useRef<HTMLDivElement>(null);
  const slides = lesson.slides.filter((each) => getSlideCoverageSection(each) === slide.pdfCoverageSection);
  // Colours are counted over this list and not over `slides`. A question whose kind isn't in
  // `teachesFromPages` still gets a chip, but in the neutral colour.
  const taughtBy = slides.filter(({ kind }) => teachesFromPages.has(kind));
  const taughtByPart = taughtPagesByPart(lesson.slides);
  const taught = taughtByPart.get(slide.pdfCoverageSection!) ?? new Set();
  const shownPages = pagesOfPart(slide.pdfCoverageSection!, source.section.pageNumbers ?? [], taughtByPart);
  // The dependency is the joined page numbers, so an equal list in a new array doesn't start the
  // reading again.
  const read = useAsync(async () => {
    try {
      // The results come in the order of `shownPages`, which lets `words[i]` be matched to its
      // page below. If one page fails, the whole reading fails.
      const words = await Promise.all(shownPages.map((page) => pdf.wordsOn(page)));
      return shownPages.map((page, i) => ({ page, items: readPdfPageItems(words[i]) }));
    } catch (error) {
      failures().report(error, "Reading the pages of a recap failed");
      // An empty list lets the recap still show its pages after a failure, without the items read
      // from them.
      return [];
    }
  }, [pdf, shownPages.join()]);
  // `read` is undefined until the reading is done, and a Map made from undefined is empty.
  const itemsByPage = new Map<number, PageItem[]>(read?.map(({ page, items }) => [page, items]));
  // A page counts as a picture when it was read and has no items. One that isn't read yet, or
  // whose reading failed, gives undefined here and counts as text.
  const kindOf = (page: number) => (itemsByPage.get(page)?.length === 0 ? "picture" : "text");
  const runs = groupCoveragePages(shownPages, taught, kindOf, buildGroupsOf(read ?? []));
  const colourOfSlide = (key: string | undefined) => {
    const index = taughtBy.findIndex((each) => getLessonSlideKey(each) === key);
    return index < 0 ? undefined : colourOf(index);
  };
  const lit = taughtBy.find((each) => getLessonSlideKey(each) === chosen);
  const choose = (key: string) => {
    // Pressing the chosen chip again clears the choice. `chosen` keeps its value for the rest of
    // this call, so the next line still compares with the old choice and a cleared one doesn't
    // scroll.
    setChosen(key === chosen ? undefined : key);
    if (key === chosen) return;
    const pages = taughtBy.find((each) => getLessonSlideKey(each) === key)?.sourcePageNumbers ?? [];
    const regions = [...(place.current?.querySelectorAll<HTMLElement>("[data-coverage-slides]") ?? [])];
    // The attribute holds several keys divided by line breaks. They are compared whole, as a
    // search in the joined string would also find "a1" inside "a12".
    const region = regions.find((each) => each.dataset.coverageSlides!.split("\n").includes(key));
    const tile = place.current?.querySelector(`[data-coverage-page="${pages[0]}"]`);
    // The slide may have no mark, for instance when the words couldn't be read. Then the large
    // tile of its first source page is used, and if that isn't there either, nothing scrolls.
    (region ?? tile)?.scrollIntoView({ block: "center", behavior: "smooth" });
  };
  const overlayOf = (page: number) => (
    <CoverageOverlay
      items={coverPage(page, itemsByPage.get(page) ?? [], taughtBy)}
      chosen={chosen}
      colourOfSlide={colourOfSlide}
    />
  );
  return (
    <div ref={place} className="flex flex-col gap-6">
      <div className="flex flex-wrap gap-2">
        {slides.map((each) => {
          const { check, kind, sourcePageNumbers = [], title } = each;
          if (!check && !teachesFromPages.has(kind)) return null;
          const key = getLessonSlideKey(each);
          // A question is not said to cover pages, so its tooltip is the one for added material
          // even if it has source page numbers.
          const pages = check ? [] : sourcePageNumbers;
          return (
            <button
              key={key}
              type="button"
              aria-pressed={key === chosen}
              title={
                pages.length > 0
                  ? translate("Covered on p. {{pages}}", { pages: shortPageList(pages) })
                  : translate("Extra info added to make this idea clearer")
              }
              onClick={trackClick(
                "activity",
                "PdfCoverageRecapSlide",
                "Interactive Learn PDF Coverage Slide Chip",
                () => choose(key),
              )}
              className="flex max-w-72 items-center gap-2 rounded-full border px-3 py-1 text-ui aria-pressed:zq-clr-background-accent"
            >
              <span
                className="size-2.5 shrink-0 rounded-[3px]"
                style={{ background: colourOfSlide(key)?.ink ?? "var(--content-tertiary)" }}
              />
              <span className="truncate">
                <ReplyView inline>{check ? questionOf(check) : title}</ReplyView>
              </span>
            </button>
          );
        })}
      </div>
      <div className="flex flex-wrap gap-3">
        {runs.map(({ pages, taught: isTaught, build }) =>
          isTaught ? (
            // The last page of a build has all of it.
            (build ? pages.slice(-1) : pages).map((page) => (
              <span key={page} data-coverage-page={page}>
                <PageTile
                  isLarge
                  page={page}
                  onOpen={countOpenedPage}
                  label={build ? translate("p. {{pages}}", { pages: shortPageList(pages) }) : undefined}
                  ringColor={lit?.sourcePageNumbers?.includes(page) ? colourOfSlide(chosen)?.ink : undefined}
                  overlay={overlayOf(page)}
                />
              </span>
            ))
          ) : (
            <figure key={pages[0]} className="flex shrink-0 flex-col items-start gap-1 self-center">
              <div className="flex gap-1.5">
                {pages.map((page) => (
                  <PageTile key={page} page={page} overlay={overlayOf(page)} onOpen={countOpenedPage} />
                ))}
              </div>
              <figcaption className="w-0 min-w-full text-xs zq-clr-content-tertiary">
                {translate("Not covered by any slide")}
              </figcaption>
            </figure>
          ),
        )}
      </div>
    </div>
  );
}

/** Over the picture of a page: each point in the colour of its slide, and a dashed line around what none has taught. */
function CoverageOverlay({
  items,
  chosen,
  colourOfSlide,
}: {
  items: readonly CoveredItem[];
  chosen: string | undefined;
  colourOfSlide(key: string): { ink: string } | undefined;
}): ReactElement[] {
  // Rectangles are given as fractions of the page, so 0.25 becomes 25% and the marks fit a tile of
  // either size.
  const percent = (part: number) => `${100 * part}%`;
  return items.flatMap(({ rects, slideKeys, text }) => {
    // With nothing chosen, all items are lit. Otherwise those of other slides fade from 30% to 8%
    // colour instead of vanishing.
    const isLit = !chosen || slideKeys.includes(chosen);
    // An item taught by several slides takes the colour of the chosen one if that is among them,
    // and otherwise of the first. An item that none has taught has no first key, so it gets no
    // background and just the dashed border.
    const colour = colourOfSlide(chosen && isLit ? chosen : slideKeys[0])?.ink;
    // An item can have several rectangles. The first alone carries the slide keys, so that a
    // search for a slide finds the item once, at its beginning.
    return rects.map(([left, top, width, height], i) => (
      <span
        key={`${text}${left}${top}`}
        data-coverage-slides={i === 0 && slideKeys.length > 0 ? slideKeys.join("\n") : undefined}
        title={slideKeys.length > 0 ? undefined : translate("Not covered by any slide")}
        className={`absolute rounded-xs ${slideKeys.length > 0 ? "" : "border border-(--border-strong) border-dashed"}`}
        style={{
          left: percent(left),
          top: percent(top),
          width: percent(width),
          height: percent(height),
          background: colour && `color-mix(in srgb, ${colour} ${isLit ? 30 : 8}%, transparent)`,
        }}
      />
    ));
  });
}
