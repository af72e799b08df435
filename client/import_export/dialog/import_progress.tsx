/*
 * Draws how far an import is, from state that the tab session keeps and the importer sets. With
 * onCancel it offers a cancel button that locks once pressed; without it, a stop button appears
 * when changes have been waiting for long. It only asks for the end of an import: whoever shows it
 * must do the stopping and take it away.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useLongWait } from "#client/ui/hooks/use_long_wait.ts";
import { StopImportButton } from "./stop_import_button.tsx";

/** The second half of a double click on "Import" must not take it back. */
const DOUBLE_CLICK_MS = 500;

interface ImportProgressProps {
  /** How many cards there are. */
  total?: number;
  /** Only in the window that imports. */
  onCancel?(): void;
}

export function ImportProgress({ total, onCancel }: ImportProgressProps): ReactElement {
  const { importPercent, importStage, importWarning } = TabSyncedSession.importing;
  // Before the first report there is no percentage, and the bar starts at 0. The count is derived
  // from it: 25 percent of 200 cards shows as 50.
  const percent = importPercent.useHook() ?? 0;
  const stage = importStage.useHook();
  const warning = importWarning.useHook();
  const hasWaitingChanges = useLongWait();
  // Nothing sets this back, so the button stays disabled and the text stays on taking back until
  // the component is removed.
  const [isCancelling, setCancelling] = useState(false);
  const [isSettled, setSettled] = useState(false);
  // The cancel button is disabled for the first 500 ms after mounting. The cleanup drops the timer
  // if the popup goes away sooner.
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), DOUBLE_CLICK_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div className="flex min-w-0 flex-1 items-center gap-4">
      <div className="min-w-0 flex-1">
        <p className="mb-1.5 flex justify-between tabular-nums">
          <span>
            {isCancelling ? translate("Taking back what was imported") : translate(stage ?? "Importing cards")}
          </span>
          {total !== undefined && !isCancelling && (
            <span>
              {translate("{{done, number}} of {{total, number}}", { done: Math.round((percent / 100) * total), total })}
            </span>
          )}
        </p>
        <ProgressBar percentage={percent} aria-label={translate("Import")} />
        {warning && <p className="mt-1.5 text-sm zq-clr-content-tertiary">{warning}</p>}
        {hasWaitingChanges && (
          <p className="mt-1.5 text-sm zq-clr-content-tertiary">
            {translate("Your latest changes are saved when the import ends.")}
          </p>
        )}
      </div>
      {!onCancel && hasWaitingChanges && <StopImportButton />}
      {onCancel && (
        <Button
          disabled={!isSettled || isCancelling}
          data-test="import-cancel"
          onClick={() => {
            // Set before the callback, so that a second press cannot cancel again while the first
            // is being carried out.
            setCancelling(true);
            onCancel();
          }}
        >
          {translate("Cancel")}
        </Button>
      )}
    </div>
  );
}
