import { type ReactElement, Suspense } from "react";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { lentViews } from "#client/ui/needs.ts";
import type { OpenedPdf } from "./opened_pdf.ts";

const { UploadedFile } = BuiltInPowerupCode;

/** Over the canvas of a PDF while its file is read, and when it cannot be. */
export function PdfLoadView({ pdf }: { pdf: OpenedPdf }): ReactElement | null {
  const { error, isLoading, progress, hasPages, name } = useReactive(
    () => ({
      ...pdf.loader.state,
      hasPages: pdf.canvas.store.getPagesInfo().some(({ pdfPageNumber }) => pdfPageNumber !== undefined),
      name:
        pdf.pdfZib.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.Name) || pdf.loader.getRawPDFURL(),
    }),
    [pdf],
    "PdfLoadView",
  );
  if (error !== undefined) {
    const { ReportIssueButton } = lentViews();
    return (
      <div className="absolute inset-0 z-20 grid place-items-center zq-clr-background-secondary">
        <EmptyState
          icon={FileIcon}
          title={translate("This PDF can't be opened")}
          action={
            // A locked file is in order.
            ReportIssueButton &&
            (error as Error).name !== "PasswordException" && (
              <Suspense>
                <ReportIssueButton errorMessage={messageOf(error)} pdfZib={pdf.pdfZib} />
              </Suspense>
            )
          }
        >
          {name}
          <br />
          {reasonOf(error)}
        </EmptyState>
      </div>
    );
  }
  // Known pages are there at once, and fill in.
  if (!isLoading || hasPages) return null;
  return (
    <div className="absolute inset-0 z-20 grid place-items-center zq-clr-background-secondary">
      <div className="flex w-[200px] flex-col gap-3">
        <CenteredSpinner />
        {progress !== undefined && (
          <ProgressBar percentage={100 * progress} aria-label={translate("Reading the file")} />
        )}
      </div>
    </div>
  );
}

function reasonOf(error: unknown): string {
  switch ((error as Error).name) {
    case "PasswordException":
      return translate("The file is locked with a password. Save a copy without one, and add that.");
    case "InvalidPDFException":
      return translate("The file is damaged, or not a PDF.");
    case "MissingPDFException":
      return translate("The file is not there any more.");
    default:
      return translate("The file could not be read.");
  }
}
