/*
 * Shows one page of a PDF as a picture in a popup and highlights the lines that share most of
 * their longer words with a given text. The picture and the words of the page are loaded side by
 * side and put into one state, so the marks are there when the picture appears. Once the image has
 * loaded and has its height, the first mark is scrolled to the middle.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import type { PagePictures, PageWords } from "../../../needs.ts";

interface SourcePageProps {
  pictures: PagePictures;
  page: number;
  /** What somebody has read about it: the lines that say the same are marked. */
  text: string;
}

/** A page of a PDF, large, over what is being read. */
export function openSourcePdfPagePopup(props: SourcePageProps): void {
  setPopupContent(<SourcePdfPage {...props} />, {
    title: translate("Page {{page, number}}", { page: props.page }),
    overrideDimensions: true,
    width: "80vw",
    maxWidth: "1000px",
    height: "90vh",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
    contentClassName: "p-0",
  });
}

const SIDE = 2000;

function SourcePdfPage({ pictures, page, text }: SourcePageProps): ReactElement {
  // Undefined while loading. A value without a picture means that the page could not be loaded.
  const [shown, setShown] = useState<{ picture?: string; marks: readonly PageWords[] }>();
  const firstMark = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    // Set when the page changes or the popup closes, so that a slow answer for an earlier page
    // does not replace the present one.
    let isOver = false;
    const load = async () => {
      // Failing words cost just the marks, as they fall back to an empty list. A failing picture
      // rejects the whole and ends in the catch below.
      const [picture, words] = await Promise.all([
        pictures.pictureOf(page, SIDE, SIDE, 0.9),
        pictures.wordsOn(page).catch(() => []),
      ]);
      if (!isOver) setShown({ picture, marks: findLinesAbout(words, text) });
    };
    load().catch(() => isOver || setShown({ marks: [] }));
    return () => {
      isOver = true;
    };
  }, [pictures, page, text]);
  if (!shown) return <CenteredSpinner />;
  if (!shown.picture) return <p className="p-6">{translate("This page cannot be shown.")}</p>;
  return (
    <div className="relative">
      <img
        src={shown.picture}
        alt={translate("Page {{page, number}}", { page })}
        className="w-full"
        onLoad={() => firstMark.current?.scrollIntoView({ block: "center" })}
      />
      {shown.marks.map(({ left, top, width, height }, i) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a page stay where they are
          key={i}
          ref={i === 0 ? firstMark : undefined}
          className="pointer-events-none absolute bg-(--mark-yellow) mix-blend-multiply dark:mix-blend-screen"
          style={{ left: percent(left), top: percent(top), width: percent(width), height: percent(height) }}
        />
      ))}
    </div>
  );
}

/**
 * Takes a share of the page, so 0.25 becomes "25%". The marks thus stay on their lines at whatever
 * width the picture has.
 */
const percent = (share: number) => `${share * 100}%`;

/**
 * Words under four letters or digits are left out, so "the" or "of" count neither for nor against
 * a line. `match` gives null where it finds nothing, hence the empty list.
 */
const wordsIn = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu) ?? [];
const FEWEST_WORDS = 3;
const LEAST_SHARE = 0.7;

/** A summary says it in its own words, so lines count whose words are nearly all in it. */
function findLinesAbout(lines: readonly PageWords[], text: string): PageWords[] {
  const known = new Set(wordsIn(text));
  return lines.filter((line) => {
    const words = wordsIn(line.text);
    // A line with two long words is never marked. One with three needs all of them (0.7 × 3 =
    // 2.1), one with five needs four (3.5). A word that occurs twice in the line counts twice on
    // both sides.
    return words.length >= FEWEST_WORDS && words.filter((word) => known.has(word)).length >= LEAST_SHARE * words.length;
  });
}
