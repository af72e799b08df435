import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** After an import, or when the index is built anew: what is missing in the results may only be late. */
export function IndexProgress({ className }: { className: string }): ReactElement | null {
  const progress = useReactive(
    () => (TabSyncedSession.searchLoading.get() ? (TabSyncedSession.searchLoadingProgress.get() ?? 0) : undefined),
    [],
    "IndexProgress",
  );
  if (progress === undefined) return null;
  const text = translate("Search is being prepared. Some notes can't be found yet.");
  return (
    <div role="status" className={`text-sm zq-clr-content-secondary ${className}`}>
      {text}
      <ProgressBar percentage={progress * 100} aria-label={text} className="mt-1.5" />
    </div>
  );
}
