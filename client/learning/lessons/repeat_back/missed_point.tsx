/*
 * Offers a button that opens the slide on which a point was taught, and marks the phrases there
 * that bear on it. The slide is looked up among the teaching slides of the surrounding lesson. The
 * dialog shows it at once and asks for the phrases on the side, so the marks appear later or, if
 * the dialog closes first, not at all.
 */
import { type ReactElement, useContext, useEffect, useRef, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { highlightNamed } from "#client/ui/display/painted_text.ts";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { ShownText } from "../../plan/state/shown_text.ts";
import { placeOfSlideAbout, textOfSlide } from "../player/coverage.ts";
import { isTeaching } from "../player/lesson_flow.ts";
import { LessonContext, useLessonInPlay } from "../player/lesson_in_play.tsx";
import { LessonSlideReadOnlyView } from "../slides/read_only_slide.tsx";
import { selectRepeatBackSlideHighlights } from "./slide_highlights.ts";
import "./missed_point.css";

/** Leads to the slide that has taught a point. Nothing outside of a lesson. */
export function LookItUp({ point }: { point: string }): ReactElement | null {
  // Without a lesson around it the list is empty, no slide is found, and the button is not
  // rendered.
  const slides = useContext(LessonContext)?.lesson.slides.filter(isTeaching) ?? [];
  // The dialog is mounted only while this is true, so phrases are requested on opening, and
  // closing runs the effect's cleanup.
  const [isOpen, setOpen] = useState(false);
  // The place counts within the filtered list, so the lookup and the indexing must use the same
  // array.
  const slide = slides[placeOfSlideAbout(point, slides)];
  if (!slide) return null;
  return (
    <>
      <Button kind="quiet" size="small" onClick={() => setOpen(true)}>
        {translate("Look it up")}
      </Button>
      {isOpen && <TaughtPoint point={point} slide={slide} onClose={() => setOpen(false)} />}
    </>
  );
}

/** The slide as it was, with the words that matter marked once they are known. */
function TaughtPoint(props: { point: string; slide: LessonSlide; onClose(): void }): ReactElement {
  const { onClose, point, slide } = props;
  const { source } = useLessonInPlay();
  const text = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const marks = highlightNamed("missed-point");
    let isOpen = true;
    void selectRepeatBackSlideHighlights(source.zib, textOfSlide(slide), point).then((phrases) => {
      // An answer that comes after the cleanup is dropped, as its ranges would otherwise be added
      // to marks that were already cleared.
      if (!isOpen) return;
      const shown = new ShownText(text.current!);
      for (const range of phrases.flatMap((phrase) => shown.findAll(phrase))) marks.add(range);
    });
    return () => {
      isOpen = false;
      marks.clear();
    };
  }, [source, slide, point]);
  // The ref wraps only the slide's content, so the dialog's title is not searched for phrases.
  return (
    <Dialog size="lg" title={plainTextOf(slide.title, true)} onClose={onClose}>
      <div ref={text}>
        <LessonSlideReadOnlyView slide={slide} />
      </div>
    </Dialog>
  );
}
