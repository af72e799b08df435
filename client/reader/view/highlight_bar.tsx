import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CommentIcon, ConceptIcon, ScanFileIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import {
  confirmDeletion,
  countNotes,
  ocrImageHighlight,
  openHighlightNotes,
  turnIntoConcept,
} from "../highlights/highlight_popup_actions.ts";
import { chooseHighlightColor } from "../highlights/highlight_zibs.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";
import { unionOf } from "../text/text_layout.ts";
import { BarDivider, BarOverPage } from "./bar_over_page.tsx";
import { HighlightColours } from "./highlight_colours.tsx";

/** The bar of the highlight that was clicked. */
export function HighlightBar({ tools }: { tools: PdfReadingTools }): ReactElement | null {
  const { openHighlight, highlights, pdf } = tools;
  const highlight = openHighlight.useHook();
  const [isReading, setReading] = useState(false);
  const { colour, notes } = useReactive(
    () => {
      const zib = highlight?.zib.reactOnUpdates();
      return { colour: zib?.getHighlightColor() || "Yellow", notes: zib ? countNotes(zib) : 0 };
    },
    [highlight],
    "HighlightBar",
  );
  if (!highlight) return null;
  const { zib, content } = highlight;
  const close = () => openHighlight.set(undefined);
  return (
    <BarOverPage
      canvas={pdf.canvas}
      getFrame={() => {
        const rects = highlights.workspaceRectsOf(highlight);
        return rects.length > 0 ? rects.reduce(unionOf) : undefined;
      }}
      label={translate("Highlight")}
    >
      <HighlightColours chosen={colour} onChoose={(name) => void chooseHighlightColor(zib, name)} />
      <BarDivider />
      <IconButton
        icon={CommentIcon}
        label={notes > 0 ? translate("Open notes") : translate("Add a note")}
        onClick={() => {
          close();
          void openHighlightNotes(pdf.pdfZib, zib, true);
        }}
      />
      {content.text ? (
        <IconButton
          icon={ConceptIcon}
          label={translate("Turn into a concept")}
          onClick={() => {
            close();
            void turnIntoConcept(pdf.pdfZib, zib);
          }}
        />
      ) : (
        content.imageUrl && (
          <IconButton
            icon={ScanFileIcon}
            label={translate("Copy the text of the image")}
            disabled={isReading}
            onClick={async () => {
              setReading(true);
              await ocrImageHighlight(content.imageUrl!, zib.owner);
              setReading(false);
            }}
          />
        )
      )}
      <IconButton
        icon={TrashIcon}
        label={translate("Delete highlight")}
        onClick={async () => {
          if (!(await confirmDeletion(zib))) return;
          close();
          await highlights.removeHighlight(highlight);
        }}
      />
    </BarOverPage>
  );
}
