import type { ReactElement } from "react";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { Env } from "#libs/shared/env.ts";

/** What the window shows of the queue. Its code loads when it is first shown. */

/** Without properties it practises all that is due. */
export const QueuePage = lazyComponent(
  async () => {
    if (Env.app.isAutomatedRun || Env.deploy.isDevelopment) {
      (await import("./practice/tutor/speech_mock.ts")).installSpeechToTextMock();
    }
    return (await import("./practice_screens/screen/queue_page.tsx")).QueuePage;
  },
  <div className="h-full zq-clr-background-secondary" />,
);

/** For the right end of the top bar. */
export const QueueActions = lazyComponent<object>(
  async () => (await import("./practice_screens/screen/progress_and_menu.tsx")).QueueActions,
  null,
);

export const LearnNewPage = lazyComponent(
  async () => (await import("./practice_screens/learn_new/learn_new_page.tsx")).LearnNewPage,
  null,
);

export const StreakHistoryPage = lazyComponent<object>(
  async () => (await import("./overview/streaks/streak_history_page.tsx")).StreakHistoryPage,
  null,
);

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
