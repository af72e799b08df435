import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FullWindow } from "../../screen/full_window.tsx";

/** Reactive. From 0 to 1; nothing while no migration runs that the user has to wait for. */
export function migrationProgress(): number | undefined {
  return TabSyncedSession.migrationPageProgress.get() ?? TabSyncedSession.powerupMigrationPageProgress.get();
}

/** While what is derived from all notes is built anew, or they are brought into a newer form. */
export function MigrationPage(): ReactElement {
  const progress = useReactive(migrationProgress, [], "migrationPageProgress") ?? 1;
  return (
    <FullWindow title={translate("Preparing your notes")}>
      <p>{translate("This happens once after an update, and takes a minute or two in large collections.")}</p>
      <ProgressBar percentage={progress * 100} aria-label={translate("Preparing your notes")} className="mt-6" />
    </FullWindow>
  );
}
