import { type ReactElement, useEffect } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";
import { readSlot } from "../ocr/ocr_slots.ts";
import { ocrJobStatusOf, runPdfOcr, startOcrIfNeeded } from "../ocr/pdf_ocr.ts";

/** How far the text of a scanned PDF has been recognised. The PDF can be read meanwhile. */
export function OcrNotice({ tools }: { tools: PdfReadingTools }): ReactElement | null {
  const { pdfZib, renderer } = tools.pdf;
  const url = useReactive(() => readSlot(pdfZib.reactOnUpdates() ?? pdfZib, "URL"), [pdfZib], "urlOfPdf");
  const { status, progress } = useReactive(() => ocrJobStatusOf(pdfZib._id), [pdfZib], "ocrStatus");

  // biome-ignore lint/correctness/useExhaustiveDependencies: another file is looked at anew
  useEffect(() => {
    let isLatest = true;
    const isShown = renderer.initialPageRenderedFlag.waitUntilTrue();
    // After a change of the file the first flag stays. Without its pages the new one would count as a file without text.
    void isShown
      .then(() => renderer.initializedFlag.waitUntilTrue())
      .then(async () => {
        if (isLatest) await startOcrIfNeeded(pdfZib, (options) => tools.getPageTexts(options));
      });
    return () => {
      isLatest = false;
    };
  }, [tools, url]);

  if (status !== "started" && status !== "reuploading" && status !== "failed") return null;
  const label = status === "failed" ? translate("The text was not recognized") : translate("Recognizing text…");
  return (
    <div
      role="status"
      className="pdf-floating absolute top-3 right-3 z-10 flex w-56 flex-col gap-2 rounded-md p-3 text-ui shadow-50 zq-clr-background-elevated"
    >
      {label}
      {status === "failed" ? (
        <Button size="small" onClick={() => void recogniseText(tools)}>
          {translate("Try again")}
        </Button>
      ) : (
        <ProgressBar percentage={status === "reuploading" ? 100 : 100 * progress} aria-label={label} />
      )}
    </div>
  );
}

/** What is refused has said why already. */
export async function recogniseText({ pdf }: PdfReadingTools, options?: { forceOcr?: boolean }): Promise<void> {
  try {
    await runPdfOcr(pdf.pdfZib, options);
  } catch (error) {
    if ((error as { code?: string }).code !== "not_running_ocr") toast.error((error as Error).message);
  }
}
