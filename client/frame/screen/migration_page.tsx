/*
 * Draws a full-window progress bar that follows the progress kept in the tab's synced session.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FullWindow } from "./full_window.tsx";

/** While what is derived from all notes is built anew. */
export function MigrationPage(): ReactElement {
  // A fraction, which the bar gets as a percentage: 0.25 becomes 25. While no progress is set, 1
  // stands in and the bar is full.
  const progress = useReactive(() => TabSyncedSession.migrationPageProgress.get(), [], "migrationPageProgress") ?? 1;
  return (
    <FullWindow title={translate("Preparing your notes")}>
      <p>{translate("This happens once after an update, and takes a minute or two in large collections.")}</p>
      <ProgressBar percentage={progress * 100} aria-label={translate("Preparing your notes")} className="mt-6" />
    </FullWindow>
  );
}
