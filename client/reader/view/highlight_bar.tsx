/*
 * Joins the floating bar to the highlight actions for whichever highlight of the PDF is open. The
 * shared openHighlight state decides: setting it shows the bar, and closing sets it back to
 * undefined.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";
import { unionOf } from "../text/text_layout.ts";
import { BarOverPage } from "./bar_over_page.tsx";
import { HighlightActions } from "./highlight_actions.tsx";

/** Above the highlight of a PDF that was clicked. */
export function HighlightBar({ tools }: { tools: PdfReadingTools }): ReactElement | null {
  const { openHighlight, highlights, pdf } = tools;
  const highlight = openHighlight.useHook();
  if (!highlight) return null;
  return (
    <BarOverPage
      canvas={pdf.canvas}
      getFrame={() => {
        // A highlight over several lines has several rectangles, and the bar is placed by the one
        // around them all. Reducing an empty list without a start value would throw.
        const rects = highlights.workspaceRectsOf(highlight);
        return rects.length > 0 ? rects.reduce(unionOf) : undefined;
      }}
      label={translate("Highlight")}
    >
      <HighlightActions
        source={pdf.pdfZib}
        highlight={highlight.zib}
        imageUrl={highlight.content.imageUrl}
        close={() => openHighlight.set(undefined)}
        remove={() => highlights.removeHighlight(highlight)}
      />
    </BarOverPage>
  );
}
