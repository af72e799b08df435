/*
 * Draws the full-window page for a failed local store, with a reload button and the text of the
 * database error folded away under "Details". Unlike the general error screen, it offers no way on
 * to another page, since edits made there could not be stored.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { getDatabaseErrorText } from "#client/storage/jobs/database_error.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { RefreshIcon } from "#client/ui/icons/icons.ts";
import { reloadPage } from "../routes/reload.ts";
import { FullWindow } from "./full_window.tsx";

/** After the local store has failed: nothing is written any more until the page loads again. */
export function StorageTrouble(): ReactElement {
  // The reload is forced here, which the general error screen does not ask for. The error text can
  // be selected, for copying by hand.
  return (
    <FullWindow title={translate("Your notes cannot be saved right now")}>
      <p>{translate("What was saved until now is safe. Reload to go on.")}</p>
      <Button
        kind="primary"
        startEnhancer={RefreshIcon}
        className="mt-6"
        onClick={() => reloadPage("storageTrouble", { force: true })}
      >
        {translate("Reload")}
      </Button>
      <details className="mt-8 text-left">
        <summary className="text-center zq-clr-content-tertiary">{translate("Details")}</summary>
        <pre className="mt-2 max-h-60 select-text overflow-auto whitespace-pre-wrap rounded-sm zq-clr-background-secondary p-3 text-xs">
          {getDatabaseErrorText()}
        </pre>
      </details>
    </FullWindow>
  );
}
