import { type ReactElement, useState } from "react";
import { getAllInMemoryLogs } from "#client/diagnostics/in_memory_log.ts";
import { reportedState } from "#client/diagnostics/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CopyReferenceIcon, RefreshIcon } from "#client/ui/icons/icons.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { redactDebugText } from "#libs/shared/redaction.ts";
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
    await navigator.clipboard.writeText(await describe(error));
    setCopied(true);
  };
  return (
    <Button kind="quiet" startEnhancer={CopyReferenceIcon} onClick={() => void copy()}>
      {isCopied ? translate("Copied") : translate("Copy details")}
    </Button>
  );
}

const LONGEST_STACK = 5000;

/** For a report, without the text of any note. */
async function describe(error: unknown): Promise<string> {
  const stack = error instanceof Error ? (error.stack ?? String(error)) : String(error);
  const logs = (await getAllInMemoryLogs()).map(({ namespace, message }) => `${namespace}: ${message}`);
  const parts = [`Kessaro ${AppVersion}`, redactDebugText(stack, LONGEST_STACK), reportedState().activeJobs(), ...logs];
  return parts.filter(Boolean).join("\n");
}
