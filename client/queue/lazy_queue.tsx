import { type ReactElement, Suspense } from "react";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import type { QueuePageProps } from "./screen/queue_page.tsx";

/** What the window shows of the queue. Its code loads when it is first shown. */

const LazyQueuePage = lazyComponent<QueuePageProps>(async () => (await import("./screen/queue_page.tsx")).QueuePage);
const LazyQueueActions = lazyComponent<object>(async () => (await import("./screen/queue_actions.tsx")).QueueActions);
const LazyStreakHistoryPage = lazyComponent<object>(
  async () => (await import("./streaks/streak_history_page.tsx")).StreakHistoryPage,
);

/** Without properties it practises all that is due. */
export function QueuePage(props: QueuePageProps): ReactElement {
  return (
    <Suspense fallback={<div className="h-full zq-clr-background-secondary" />}>
      <LazyQueuePage {...props} />
    </Suspense>
  );
}

export function StreakHistoryPage(): ReactElement {
  return (
    <Suspense fallback={null}>
      <LazyStreakHistoryPage />
    </Suspense>
  );
}

/** For the right end of the top bar. */
export function QueueActions(): ReactElement {
  return (
    <Suspense fallback={null}>
      <LazyQueueActions />
    </Suspense>
  );
}

/** Practice alone in a window, without what stands around other screens. */
export function StandaloneQueue(): ReactElement {
  return (
    <div className="flex h-screen flex-col">
      <div className="flex h-11 shrink-0 items-center justify-end gap-1 border-b px-3 text-ui">
        <QueueActions />
      </div>
      <main className="min-h-0 flex-1">
        <QueuePage />
      </main>
    </div>
  );
}
