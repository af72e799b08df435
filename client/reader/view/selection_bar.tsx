import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CopyReferenceIcon, EditBoxIcon } from "#client/ui/icons/icons.ts";
import { chooseHighlightColor } from "../highlights/highlight_zibs.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";
import { BarDivider, BarOverPage } from "./bar_over_page.tsx";
import { makeClozeFromSelection } from "./cloze_from_selection.ts";
import { HighlightColours } from "./highlight_colours.tsx";

/** What can be done with the selected words. */
export function SelectionBar({ tools }: { tools: PdfReadingTools }): ReactElement | null {
  const { text, highlights, pdf } = tools;
  const selection = text.selection.useHook();
  if (!selection) return null;
  return (
    <BarOverPage
      canvas={pdf.canvas}
      getFrame={() => text.getPDFTextSelectionWorkspaceFrame()}
      label={translate("Selected text")}
    >
      <HighlightColours
        onChoose={(colour) => {
          void chooseHighlightColor(undefined, colour);
          text.clearSelection();
          void highlights.addTextHighlight(selection, colour);
        }}
      />
      <BarDivider />
      <Button
        kind="quiet"
        startEnhancer={EditBoxIcon}
        onClick={() => {
          text.clearSelection();
          void makeClozeFromSelection(selection, () => highlights.addTextHighlight(selection));
        }}
      >
        {translate("Cloze")}
      </Button>
      <IconButton
        icon={CopyReferenceIcon}
        label={translate("Copy")}
        onClick={() => {
          void tools.copySelection();
          text.clearSelection();
        }}
      />
    </BarOverPage>
  );
}
