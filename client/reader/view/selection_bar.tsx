/*
 * Keeps a bar over the PDF page for as long as words are selected, and connects its actions to the
 * reading tools. The handlers work on the selection held by the render, so most can clear the live
 * one before the mark is made.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { chooseHighlightColor } from "../highlights/highlight_zibs.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";
import { BarOverPage } from "./bar_over_page.tsx";
import { makeClozeFromSelection } from "./cloze_from_selection.ts";
import { SelectionActions } from "./selection_actions.tsx";

/** Above the words that are selected in a PDF. */
export function SelectionBar({ tools }: { tools: PdfReadingTools }): ReactElement | null {
  const { text, highlights, pdf } = tools;
  // Clearing the selection anywhere makes this empty, which takes the bar away.
  const selection = text.selection.useHook();
  if (!selection) return null;
  return (
    <BarOverPage
      canvas={pdf.canvas}
      getFrame={() => text.getPDFTextSelectionWorkspaceFrame()}
      label={translate("Selected text")}
    >
      <SelectionActions
        source={pdf.pdfZib}
        text={selection.text}
        onDone={() => text.clearSelection()}
        onHighlight={(colour) => {
          void chooseHighlightColor(undefined, colour);
          text.clearSelection();
          void highlights.addTextHighlight(selection, colour);
        }}
        onCloze={() => {
          // Cleared first, while the closure keeps `selection` for the highlight that is made
          // later.
          text.clearSelection();
          void makeClozeFromSelection(selection, () => highlights.addTextHighlight(selection), { pauseUndoRedo: true });
        }}
        onCopy={() => {
          // Here the order matters: `copySelection` is given no selection, so it has to start
          // before the live one is cleared.
          void tools.copySelection();
          text.clearSelection();
        }}
      />
    </BarOverPage>
  );
}
