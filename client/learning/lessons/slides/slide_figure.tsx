/*
 * Draws a slide's SVG as a button that opens the same drawing larger in a dialog. Both sizes go
 * through SafeSvgView, and nothing is rendered for a slide without usable markup.
 */
import { type ReactElement, useMemo, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { toSafeSvg } from "#client/ui/safe_svg/safe_svg.ts";
import { SafeSvgView } from "#client/ui/safe_svg/safe_svg_view.tsx";

/** The drawing of a slide. A press shows it large. */
export function SlideFigure({ slide }: { slide: LessonSlide }): ReactElement | null {
  const { svg } = slide;
  const title = plainTextOf(slide.title, true);
  const [isOpen, setOpen] = useState(false);
  // Markup that toSafeSvg turns down counts as no drawing, which avoids an empty bordered button.
  // Memoized on the markup, so opening and closing the dialog does not process it again.
  const isDrawing = useMemo(() => !!svg && toSafeSvg(svg) !== undefined, [svg]);
  if (!svg || !isDrawing) return null;
  return (
    <>
      <button
        type="button"
        aria-label={translate("Show “{{title}}” large", { title })}
        className="cursor-zoom-in rounded-lg border p-4 zq-clr-background-primary hover:zq-clr-border-strong"
        onClick={() => setOpen(true)}
      >
        <SafeSvgView markup={svg} label={title} className="max-h-[360px]" />
      </button>
      {isOpen && (
        <Dialog size="lg" title={title} onClose={() => setOpen(false)}>
          <SafeSvgView markup={svg} label={title} className="max-h-[75vh] [&>svg]:w-full" />
        </Dialog>
      )}
    </>
  );
}
