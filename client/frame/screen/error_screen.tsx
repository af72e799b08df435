/*
 * Draws the page shown in place of a failed one, with three ways on: reload, go to the list of
 * notes, or copy the details for a report. The error itself is not shown, only handed to the copy
 * button.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CopyReferenceIcon, RefreshIcon } from "#client/ui/icons/icons.ts";
import { router } from "../routes/page_router.ts";
import { reloadPage } from "../routes/reload.ts";
import { FullWindow } from "./full_window.tsx";

/** In place of what could not be drawn. What was written is stored apart from the screen, so nothing is lost. */
export function ErrorScreen({ error }: { error: unknown }): ReactElement {
  return (
    <FullWindow title={translate("This could not be shown")}>
      <p>{translate("Your notes are safe. Reload to try again, or go on with another page.")}</p>
      <div className="mt-6 flex flex-wrap justify-center gap-2">
        <Button kind="primary" startEnhancer={RefreshIcon} onClick={() => reloadPage("errorScreen")}>
          {translate("Reload")}
        </Button>
        <Button onClick={() => router.go("Notes")}>{translate("All notes")}</Button>
        <CopyDetailsButton error={error} />
      </div>
    </FullWindow>
  );
}

function CopyDetailsButton({ error }: { error: unknown }): ReactElement {
  const [isCopied, setCopied] = useState(false);
  const copy = async () => {
    // Loaded on the click, so the code that collects the logs is not needed to draw this screen.
    const { debugDetails } = await import("./debug_details.ts");
    await navigator.clipboard.writeText(await debugDetails(error));
    // Set only after the clipboard has taken the text, so a failed copy never reads "Copied".
    // Nothing sets it back while the button stays mounted.
    setCopied(true);
  };
  return (
    <Button kind="quiet" startEnhancer={CopyReferenceIcon} onClick={() => void copy()}>
      {isCopied ? translate("Copied") : translate("Copy details")}
    </Button>
  );
}
