import { type ReactElement, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { groupCoveragePages } from "../player/coverage.ts";
import { getSlideCoverageSection } from "../player/lesson_flow.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { colourOf } from "./item_colours.ts";
import { PageTile } from "./source_pages.tsx";

/** The pages that a part of the lesson has taught. A slide's name lights up its pages. */
export function PdfCoverageRecapSlide({ slide }: { slide: LessonSlide }): ReactElement {
  const { lesson, source } = useLessonInPlay();
  const [chosen, setChosen] = useState<string>();
  const slides = lesson.slides.filter((each) => getSlideCoverageSection(each) === slide.pdfCoverageSection);
  const taughtBy = slides.filter(({ kind }) => kind !== "check");
  const pagesOf = ({ sourcePageNumbers = [] }: LessonSlide) => sourcePageNumbers;
  const taught = new Set(taughtBy.flatMap(pagesOf));
  const [first, last] = [Math.min(...taught), Math.max(...taught)];
  const all = [...new Set([...(source.section.pageNumbers ?? []), ...taught])].sort((a, b) => a - b);
  const runs = groupCoveragePages(
    all.filter((page) => page >= first && page <= last),
    taught,
    () => "page",
    [],
  );
  const chosenIndex = taughtBy.findIndex((each) => getLessonSlideKey(each) === chosen);
  const lit = chosenIndex < 0 ? [] : pagesOf(taughtBy[chosenIndex]);
  return (
    <div className="flex flex-col gap-6">
      <div className="flex flex-wrap gap-2">
        {taughtBy.map((each, i) => {
          const key = getLessonSlideKey(each);
          const pages = pagesOf(each);
          return (
            <button
              key={key}
              type="button"
              aria-pressed={key === chosen}
              title={
                pages.length > 0
                  ? translate("Covered on p. {{pages}}", { pages: pages.join(", ") })
                  : translate("Extra info added to make this idea clearer")
              }
              onClick={() => setChosen(key === chosen ? undefined : key)}
              className="flex items-center gap-2 rounded-full border px-3 py-1 text-ui aria-pressed:zq-clr-background-accent"
            >
              <span className="size-2.5 rounded-[3px]" style={{ background: colourOf(i).ink }} />
              {each.title}
            </button>
          );
        })}
      </div>
      <div className="flex flex-wrap gap-3">
        {runs.map(({ pages, taught: isTaught }) =>
          isTaught ? (
            pages.map((page) => (
              <PageTile key={page} page={page} ringColor={lit.includes(page) ? colourOf(chosenIndex).ink : undefined} />
            ))
          ) : (
            <span key={pages[0]} className="self-center text-sm zq-clr-content-tertiary">
              {translate("p. {{pages}}: not covered by any slide", {
                pages: pages.length > 1 ? `${pages[0]}–${pages.at(-1)}` : String(pages[0]),
              })}
            </span>
          ),
        )}
      </div>
    </div>
  );
}
