/*
 * Covers the canvas of a PDF with a spinner while nothing can be shown yet, or with the reason why
 * the file could not be opened. What is shown follows the reactive state of the loader, so a new
 * attempt that clears the error also takes the failure view away. Trying again, by the button or
 * when the device comes online, first fetches a stored file and then restarts the renderer, which
 * reports back through the loader.
 */
import { type ReactElement, Suspense, useEffect, useState } from "react";
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { filesElsewhere } from "#client/model/needs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { lentViews } from "#client/ui/needs.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import type { OpenedPdf } from "./opened_pdf.ts";

const { UploadedFile } = BuiltInPowerupCode;

/** Over the canvas of a PDF while its file is read, and when it cannot be. */
export function PdfLoadView({ pdf }: { pdf: OpenedPdf }): ReactElement | null {
  // All reactive reads happen in this one function, so a change of the state, the pages or the
  // name draws the view anew. An empty or missing name falls back to the address of the file.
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
  // The error goes first: it is shown even where known pages would otherwise keep the view away.
  if (error !== undefined) {
    return <FailedPdf pdf={pdf} name={name} error={error} />;
  }
  // Known pages are there at once, and fill in.
  if (!isLoading || hasPages) return null;
  // The bar waits for the first reported share, as the size of the file may be unknown. A share of
  // 0.25 becomes 25 percent.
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

/**
 * A locked file gets neither button, because reading the same file again would ask for the
 * password again.
 */
function FailedPdf({ pdf, name, error }: { pdf: OpenedPdf; name: string; error: unknown }): ReactElement {
  const [isTrying, setTrying] = useState(false);
  const { ReportIssueButton } = lentViews();
  // Such a file is in order.
  const isLocked = (error as Error).name === "PasswordException";
  // Bound to the PDF and removed with the view, so a file that has opened in the meantime is not
  // restarted by a later change of the connection.
  useEffect(() => {
    // It may lie on another device.
    const onOnline = () => void tryAgain(pdf);
    addEventListener("online", onOnline);
    return () => removeEventListener("online", onOnline);
  }, [pdf]);
  return (
    <div className="absolute inset-0 z-20 grid place-items-center zq-clr-background-secondary">
      <EmptyState
        icon={FileIcon}
        title={translate("This PDF can't be opened")}
        action={
          !isLocked && (
            <div className="flex flex-wrap justify-center gap-2">
              <Button
                isLoading={isTrying}
                onClick={() => {
                  // A failed opening does not reject the restart; it comes back as a new error in
                  // the loader. The button is released in either case.
                  setTrying(true);
                  void tryAgain(pdf).finally(() => setTrying(false));
                }}
              >
                {translate("Try again")}
              </Button>
              {ReportIssueButton && (
                <Suspense>
                  <ReportIssueButton errorMessage={messageOf(error)} pdfZib={pdf.pdfZib} />
                </Suspense>
              )}
            </div>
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

/** The file of the account also takes the place of a damaged copy. Without an account the one that is here is read once more. */
async function tryAgain({ loader, pdfZib, renderer }: OpenedPdf): Promise<void> {
  // Read outside of tracking, since this is a single action. Only the address of a stored file
  // leads to a fetch, and that is awaited so that the worker starts after it. Any other address
  // goes straight to the restart.
  const url = Tracker.nonreactive(() => loader.getRawPDFURL());
  if (nameOfStoredFile(url) !== undefined) await filesElsewhere().fetch(url, pdfZib.owner, { anew: true });
  await renderer.restart();
}

/**
 * Errors are told apart by their name and not by their class. Each name without a case of its own
 * gets the general sentence.
 */
function reasonOf(error: unknown): string {
  switch ((error as Error).name) {
    case "PasswordException":
      return translate("The file is locked with a password. Save a copy without one, and add that.");
    case "InvalidPDFException":
      return translate("The file is damaged, or not a PDF.");
    case "MissingPDFException":
      // It may well lie in the account, or on another device.
      return backendBaseUrl
        ? translate("The file is not on this computer, and could not be fetched just now.")
        : translate("The file is not there any more.");
    default:
      return translate("The file could not be read.");
  }
}
