/*
 * Asks in a popup how a document shall be printed, then makes a sheet of it and hands that to the
 * browser's print dialog. The form keeps its choices in local state and passes them on as one
 * setup when it is submitted. From then on a cover with a cancel button hides the window while
 * edits are written, the theme turns light and the sheet is built, printed and disposed of. One
 * abort signal links that button to the work. Whether it ends in paper, an error or a cancel, the
 * cover goes last.
 */
import { type ReactElement, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { StickyFooter } from "#client/ui/popups/dialog.tsx";
import { useEscapeHandler } from "#client/ui/popups/escape_handlers.ts";
import { layerEvents, useFocusInLayer, useInertSurroundings } from "#client/ui/popups/layer_focus.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { PrivateNotesHint } from "../note_views/private_notes_hint.tsx";
import { writeAllEdits } from "../outline/notes/write_queue.ts";
import { type DocumentSheet, makeDocumentSheet } from "./document_sheet.ts";
import { type PageSetup, papers, setupFor, usualPaper } from "./page_setup.ts";
import { inLightTheme, printElement } from "./print_element.ts";

/**
 * The maker puts the element into the page itself, as a direct child of the body with the class
 * "print-sheet", because the print rules hide the body's other children. If it rejects it must
 * clean up after itself: the caller has no sheet to dispose of then.
 */
type MakeSheet = (zibId: string, setup: PageSetup, signal: AbortSignal) => Promise<DocumentSheet>;

/** Asks for the paper and prints the document: its outline, or what else the sheet is made of. */
export function printDocument(document: ZibObject, makeSheet: MakeSheet = makeDocumentSheet): void {
  // The hint about private notes belongs to outline lines, so a sheet from another maker goes
  // without it.
  const outline = makeSheet === makeDocumentSheet ? document : undefined;
  setPopupContent(<PrintSettings outline={outline} onPrint={(setup) => void print(document, makeSheet, setup)} />, {
    title: translate("Print"),
    size: "content",
    width: 400,
    contentClassName: "pt-1 flex flex-col",
    className: "print-settings-popup-container",
    allowClickOutsideToCancel: true,
  });
}

async function print(zib: ZibObject, makeSheet: MakeSheet, setup: PageSetup): Promise<void> {
  await closePopup(true);
  const cancelling = new AbortController();
  const { signal } = cancelling;
  // Comes before the theme is forced, as the cover copies the colours the window has at this
  // moment.
  const overlay = coverWindow(() => cancelling.abort());
  try {
    // The browser holds up the whole window while it prints: whatever happens then, the words are on the disk.
    await writeAllEdits();
    // The sheet is built, measured and disposed of within the light theme, so it is gone from the
    // page before the user's theme returns.
    await inLightTheme(async () => {
      const sheet = await makeSheet(zib._id, setup, signal);
      try {
        // Catches a cancel that came as the sheet was being finished, or one that the maker took
        // no notice of. The sheet is still disposed of on the way out.
        signal.throwIfAborted();
        await afterNextPaint();
        await printElement(sheet.element, { setup, title: titleOrUntitled(zib) });
      } finally {
        sheet.dispose();
      }
    });
  } catch (error) {
    // A cancel arrives here as an error too, but the user asked for it and gets no message.
    if (signal.aborted) return;
    console.error("The document could not be printed", error);
    toast.error(translate("The document could not be printed."));
  } finally {
    // The theme is the user's again before the window is seen.
    await afterNextPaint();
    await afterNextPaint();
    overlay.remove();
  }
}

interface PrintSettingsProps {
  /** The document whose lines are printed. */
  outline?: ZibObject;
  /**
   * Called on submit only. It need not close the popup, as printing begins with that.
   */
  onPrint(setup: PageSetup): void;
}

function PrintSettings({ outline, onPrint }: PrintSettingsProps): ReactElement {
  // Holds the very entry of the list of papers, so that the value is one of the options of the
  // select.
  const [paper, setPaper] = useState(() => usualPaper(getInterfaceLocale()));
  const [isLandscape, setLandscape] = useState(false);
  // Has to be one of the values offered below, here "Normal".
  const [marginMm, setMarginMm] = useState(20);
  const [hideBackgroundHighlights, setHidden] = useState(false);
  const margins = [
    { value: 10, label: translate("Narrow") },
    { value: 20, label: translate("Normal") },
    { value: 30, label: translate("Wide") },
  ];
  const orientations = [
    { value: false, label: translate("Portrait") },
    { value: true, label: translate("Landscape") },
  ];
  const row = "flex items-center justify-between gap-4";
  return (
    <form
      className="flex flex-col text-ui"
      onSubmit={(event) => {
        // Otherwise the browser would send the form and load the page anew.
        event.preventDefault();
        onPrint(setupFor(paper, { isLandscape, marginMm, hideBackgroundHighlights }));
      }}
    >
      <div className="flex flex-col gap-3 px-5 pb-4">
        <div className={row}>
          <span id="print-paper">{translate("Paper")}</span>
          <Select
            aria-labelledby="print-paper"
            data-test="print-paper"
            options={papers.map((each) => ({ value: each, label: each.name }))}
            value={paper}
            onChange={setPaper}
          />
        </div>
        <div className={row}>
          <span id="print-orientation">{translate("Orientation")}</span>
          <Select
            aria-labelledby="print-orientation"
            options={orientations}
            value={isLandscape}
            onChange={setLandscape}
          />
        </div>
        <div className={row}>
          <span id="print-margin">{translate("Margins")}</span>
          <Select aria-labelledby="print-margin" options={margins} value={marginMm} onChange={setMarginMm} />
        </div>
        <Checkbox
          label={translate("Print highlighted lines on white")}
          checked={hideBackgroundHighlights}
          onChange={setHidden}
        />
        {outline && <PrivateNotesHint document={outline} />}
      </div>
      <StickyFooter>
        <Button onClick={() => void closePopup(true, true)}>{translate("Cancel")}</Button>
        <Button type="submit" kind="primary" data-autofocus data-test="print-start">
          {translate("Print")}
        </Button>
      </StickyFooter>
    </form>
  );
}

/** The page behind it changes its theme, which nobody should see. */
function coverWindow(onCancel: () => void): { remove(): void } {
  const cover = document.createElement("div");
  // Taken out as plain strings, since the computed style itself is live and would follow the
  // change to the light theme.
  const { backgroundColor, color } = getComputedStyle(document.body);
  cover.id = "print-theme-overlay";
  cover.className = "fixed inset-0 z-100 grid place-items-center";
  // The cover carries the class itself, so that what is in it stays dark when the root element no
  // longer is.
  cover.classList.toggle("dark", document.documentElement.classList.contains("dark"));
  Object.assign(cover.style, { backgroundColor, color });
  document.body.append(cover);
  // A React root of its own, as the cover hangs directly on the body and must outlive the popup
  // that started the printing.
  const root = createRoot(cover);
  root.render(<Preparation onCancel={onCancel} />);
  return {
    remove() {
      // Unmounting comes first, so that the effects of the hooks are undone while their element is
      // still in the page.
      root.unmount();
      cover.remove();
    },
  };
}

/**
 * Escape and the button do the same: they only abort the signal. The cover stays until the
 * printing has wound up, and a second press changes nothing.
 */
function Preparation({ onCancel }: { onCancel(): void }): ReactElement {
  const layer = useRef<HTMLDivElement>(null);
  useInertSurroundings(layer);
  useFocusInLayer(layer, true);
  useEscapeHandler(onCancel);
  return (
    <div
      ref={layer}
      role="dialog"
      aria-modal
      tabIndex={-1}
      className="flex flex-col items-center gap-4"
      {...layerEvents}
    >
      <div role="status" className="flex items-center gap-3 text-ui">
        <Spinner className="zq-clr-content-accent" />
        {translate("Preparing the pages…")}
      </div>
      <Button data-autofocus onClick={onCancel}>
        {translate("Cancel")}
      </Button>
    </div>
  );
}
