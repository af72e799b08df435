import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { migrationProgress } from "./loading_notes.ts";

/** While what is derived from all notes is built anew, or they are brought into a newer form. */
export function MigrationPage(): ReactElement {
  const progress = useReactive(migrationProgress, [], "migrationPageProgress") ?? 1;
  return (
    <FullWindow title={translate("Preparing your notes")}>
      <p>
        {translate("Kessaro opens by itself when they are ready. In large collections that takes a minute or two.")}
      </p>
      <ProgressBar percentage={progress * 100} aria-label={translate("Preparing your notes")} className="mt-6" />
    </FullWindow>
  );
}

/** While a large knowledge base comes to this device as a whole. */
export function Syncing(): ReactElement {
  return (
    <FullWindow title={translate("Getting your notes")}>
      <p>{translate("This happens once on each device. Kessaro opens by itself when they are here.")}</p>
      <Spinner className="mx-auto mt-6 zq-clr-content-accent" />
    </FullWindow>
  );
}
