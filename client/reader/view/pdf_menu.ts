/*
 * Builds the menu of an open PDF and carries out its longer actions. State is read once, as the
 * menu is built, and the entries then start their work without waiting for it. Making cards reads
 * page texts and hands them to the flashcard writing, recognising text passes its checks before it
 * is forced, and storing again copies the file and points the note's URL slot to the copy.
 */
import type { DrawingCanvasController } from "#client/drawing/canvas/controller.ts";
import { canvasMenuEntries } from "#client/drawing/toolbar/canvas_menus.ts";
import { keysOfTools, type ToolName } from "#client/drawing/tools/canvas_tool.ts";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { addressOfFile, saveFile } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { CheckIcon, NotesIcon, TextDocumentIcon, TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import { lastPDFTheme, pdfThemeStateOf } from "../canvas/pdf_theme_choice.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";
import { flashcardWriting, notesBeside, studyPlans } from "../needs.ts";
import { hasOriginalBeforeOcr, pdfHasTextLayer, readSlot, writeSlots } from "../ocr/ocr_slots.ts";
import { confirmReplaceWithOcrCopy, restoreOriginalPdf, tellOcrRefusal } from "../ocr/pdf_ocr.ts";
import { DrawingCanvasPDFRasterWorkerDestroyedError } from "../raster/raster_worker_client.ts";
import { autoHighlightPDFs, showAudioPlayback } from "../reader_settings.ts";
import { showAsText } from "../text_mode.ts";
import { recogniseText } from "./ocr_notice.tsx";

const { UploadedFile } = BuiltInPowerupCode;

/** What can be done with an open PDF, then what can be done with any canvas. */
export function pdfMenuEntries(tools: PdfReadingTools, controller: DrawingCanvasController): MenuEntry[] {
  const { pdfZib } = tools.pdf;
  // Reading the theme and the settings here must not make whoever builds the menu depend on them.
  return Tracker.nonreactive(() => {
    // Both themes count as solarized, so from either one a click goes back to the usual theme.
    // From any other it sets sepia.
    const isSolarized = ["sepia", "invert"].includes(pdfThemeStateOf(pdfZib).pdfTheme);
    const marksAtOnce = autoHighlightPDFs.get();
    // Made to be spread into an entry: when off, it adds no artwork key at all.
    const checked = (isOn: boolean) => (isOn ? { artwork: CheckIcon } : {});
    const tool = (name: ToolName, label: string): MenuEntry => ({
      label,
      shortcut: keysOfTools[name] && keyHintOf(keysOfTools[name]),
      action: () => controller.setMode(name),
    });
    return [
      tool("select", translate("Select and move")),
      tool("text", translate("Write text")),
      "divider",
      { label: translate("Notes"), artwork: NotesIcon, action: () => void notesBeside().show(pdfZib, pdfZib) },
      { label: translate("Show as text"), artwork: TextDocumentIcon, action: () => void showAsText(pdfZib, true) },
      { label: translate("Read aloud"), artwork: TextToSpeechIcon, action: () => void listenTo(pdfZib) },
      ...(flashcardWriting().isOffered(pdfZib)
        ? ([
            "divider",
            {
              label: translate("Make flashcards of this page"),
              action: () => void unlessClosed(makeCardsOfPage(tools)),
            },
            {
              label: translate("Make flashcards of the whole PDF"),
              action: () => void unlessClosed(makeCardsOfPdf(tools)),
            },
          ] satisfies MenuEntry[])
        : []),
      "divider",
      {
        label: translate("Solarized"),
        ...checked(isSolarized),
        action: () => void setPdfTheme(pdfZib, isSolarized ? ownTheme() : "sepia"),
      },
      {
        label: translate("Highlight what is selected at once"),
        ...checked(marksAtOnce),
        // Turns round the value read when the menu was built, which is the one the check mark
        // shows.
        action: () => void autoHighlightPDFs.set(!marksAtOnce, NOT_FOR_UNDO),
      },
      "divider",
      { label: translate("Recognize text"), action: () => void recogniseAll(tools) },
      ...(hasOriginalBeforeOcr(pdfZib)
        ? [{ label: translate("Restore the original file"), action: () => void restoreOriginalPdf(pdfZib) }]
        : []),
      { label: translate("Store the file again"), action: () => void reuploadPDF(pdfZib) },
      ...studyPlans().menuEntries(pdfZib),
      "divider",
      ...canvasMenuEntries(controller),
    ];
  });
}

/** Whoever closes the PDF while its pages are read gets no cards of half a book. */
async function unlessClosed(work: Promise<void>): Promise<void> {
  // Swallows the one error that tells of a destroyed raster worker; any other is thrown on.
  await work.catch((error) => {
    if (!(error instanceof DrawingCanvasPDFRasterWorkerDestroyedError)) throw error;
  });
}

async function makeCardsOfPage({ pdf: { pdfZib, renderer } }: PdfReadingTools): Promise<void> {
  // Falls back to the first page when no current one is known.
  const pageNumber = renderer.getCurrentVisiblePDFPageNumberOneIndexed() ?? 1;
  // Loaded on demand, when cards are asked for, and not with the menu.
  const { readableTexts } = await import("../raster/whole_text.ts");
  const [text] = await readableTexts(pdfZib, [await renderer.getTextOnPage(pageNumber)]);
  // Covers a missing text as well as one of nothing but white space. No cards are asked for then.
  if (!text?.trim()) {
    toast.error(translate("This page has no readable text. Please try a different page."));
    return;
  }
  const title = translate("Page {{pageNumber, number}}", { pageNumber });
  await flashcardWriting().write(pdfZib, title, [{ title, text }]);
}

async function makeCardsOfPdf(tools: PdfReadingTools): Promise<void> {
  const { pdfZib } = tools.pdf;
  const { getWholeSourceText } = await import("../raster/whole_text.ts");
  // Works from the inside out: page texts, then the whole text, then the cards. A PDF closed while
  // its pages are read throws before any writing starts.
  await flashcardWriting().writeOfPages(pdfZib, await getWholeSourceText(pdfZib, await tools.getPageTexts()));
}

/** Words are read from the text: a page has none that could be followed. */
async function listenTo(pdfZib: ZibObject): Promise<void> {
  // Waited for, so that playback is already switched on when the text view appears.
  await showAudioPlayback.set(true, NOT_FOR_UNDO);
  await showAsText(pdfZib, true);
}

/** A page that keeps its colours would stay white in the dark for good. */
const ownTheme = () => (isDarkMode() ? "kessaro" : "light");

async function setPdfTheme(pdfZib: ZibObject, theme: string): Promise<void> {
  // The last theme is remembered apart from this PDF and not waited for, so the PDF's own slot is
  // written without delay.
  void lastPDFTheme.set(theme, NOT_FOR_UNDO);
  await pdfZib.setPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.Theme, [theme]);
}

async function recogniseAll(tools: PdfReadingTools): Promise<void> {
  // A refusal ends it here, before the question about replacing the file.
  if (tellOcrRefusal(tools.pdf.pdfZib) !== undefined) return;
  const hasText = pdfHasTextLayer(tools.pdf.pdfZib);
  // Asked where there is text already; a PDF without a text layer goes straight on.
  if (hasText && !(await confirmReplaceWithOcrCopy())) return;
  // Forced, because the request also holds for a PDF that has text.
  await recogniseText(tools, { forceOcr: true });
}

/** For a damaged copy. The note stays the same one, with all that is marked in it. */
async function reuploadPDF(pdfZib: ZibObject): Promise<void> {
  // An empty slot ends here with a message, as there is nothing to fetch.
  const url = readSlot(pdfZib, "URL");
  if (!url) {
    toast.error(translate("No stored PDF URL found"));
    return;
  }
  try {
    // For another origin, fetch leaves cookies out unless it is told to include them.
    const response = await fetch(addressOfFile(url, pdfZib.owner), { credentials: "include" });
    // A status such as 404 doesn't make fetch reject. Without this check the body of the error
    // would be stored as the PDF.
    if (!response.ok) throw new Error(`${response.status} ${response.statusText}`);
    const file = new Blob([await response.arrayBuffer()], { type: "application/pdf" });
    // The file is saved before the slot is written: if saving fails, the note keeps its old URL.
    await writeSlots(pdfZib, { URL: await saveFile(file, "pdf", pdfZib.owner) });
    toast.success(translate("The file is stored again."));
  } catch (error) {
    const errorMessage = (error as Error).message;
    toast.error(translate("Error reuploading PDF: {{errorMessage}}", { errorMessage }));
  }
}
