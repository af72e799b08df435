import { type ReactElement, Suspense } from "react";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import type { QueuePageProps } from "./screen/queue_page.tsx";

/** What the window shows of the queue. Its code loads when it is first shown. */

const LazyQueuePage = lazyComponent<QueuePageProps>(async () => (await import("./screen/queue_page.tsx")).QueuePage);
const LazyQueueActions = lazyComponent<object>(async () => (await import("./screen/queue_actions.tsx")).QueueActions);

/** Without properties it practises all that is due. */
export function QueuePage(props: QueuePageProps): ReactElement {
  return (
    <Suspense fallback={<div className="h-full zq-clr-background-secondary" />}>
      <LazyQueuePage {...props} />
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
