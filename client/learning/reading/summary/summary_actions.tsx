/*
 * Draws header buttons for notes and for the PDF from the shared header state. That state carries
 * the handlers, and a button is left out when its handler is missing.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { learnSummaryHeaderState } from "./summary_states.ts";

/** In the bar at the top, while a summary is in use. */
export function SummaryActions({ paneId }: SourceViewProps): ReactElement | null {
  const header = useReactive(() => learnSummaryHeaderState.get(), [], "learn_summary_header_state");
  // The header state names a single pane. A bar in another pane draws nothing, so its buttons
  // cannot act on a summary that is shown elsewhere.
  if (header?.paneId !== paneId) return null;
  return (
    <>
      {header.onOpenNotes && (
        <Button startEnhancer={TextDocumentIcon} onClick={header.onOpenNotes}>
          {translate("Notes")}
        </Button>
      )}
      {header.onReadPDF && (
        <Button startEnhancer={FileIcon} onClick={header.onReadPDF}>
          {translate("Read PDF")}
        </Button>
      )}
    </>
  );
}
