/*
 * Decides whether the tutor of a study session stands on the current page, and draws it. One
 * reactive function gathers the route, the session, the open practices and the tab of the right
 * sidebar, hands them to `whereStudySessionTutorShows`, and takes its answer as the properties of
 * `StudySessionTutor`. Without an answer nothing is drawn.
 */
import type { ReactNode } from "react";
import { learningSession } from "#client/courses/session/session_store.ts";
import { whereStudySessionTutorShows } from "#client/learning/lessons/tutor/study_session/where_shown.ts";
import { openPractices } from "#client/queue/practice/open_practices.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { openedRightSidebarTab, RightSidebarTabId } from "#client/ui/registries/right_sidebar_tabs.ts";
import { Env } from "#libs/shared/env.ts";
import { router } from "../routes/page_router.ts";

const StudySessionTutor = lazyComponent(
  async () => (await import("#client/learning/lessons/tutor/study_session/study_session_tutor.tsx")).StudySessionTutor,
  null,
);
const tabsWithTutor: readonly string[] = [RightSidebarTabId.AiAgent, RightSidebarTabId.LearnTools];

/** The tutor of a study session, wherever the student goes and has no other one on screen. It needs a server. */
export function StudySessionTutorPlace(): ReactNode {
  const options = useReactive(
    () => {
      // Comes first, so that nothing else is read while the tutor is switched off.
      if (!isAiTutorEnabled()) return undefined;
      const route = router.current().name ?? "";
      return whereStudySessionTutorShows({
        route,
        session: learningSession.current(),
        isLessonOpen: route === "Next.interactiveLesson",
        isPracticeOpen: openPractices.get().length > 0,
        isPdfTutorOpen: tabsWithTutor.includes(openedRightSidebarTab()?.id ?? ""),
        isPhone: Env.mobile.mode.isPhone,
      });
    },
    [],
    "StudySessionTutorPlace",
  );
  // A different `tutorId` makes a new tutor, so that no state of the one before carries over.
  return options && <StudySessionTutor key={options.tutorId} {...options} />;
}
