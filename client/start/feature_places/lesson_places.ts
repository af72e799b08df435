/*
 * Adds the lesson pages and the lesson bar to the learning screens already provided, and two
 * curriculum screens where there is a backend. The components are imported lazily.
 */
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { curriculumScreens, learningScreens } from "../needs.ts";

/** Where lessons stand in the window. */
export function provideLessonPlaces(): void {
  provide(learningScreens, {
    ...learningScreens(),
    InteractiveLearnPage: lazyComponent(
      async () => (await import("#client/learning/lessons/page/interactive_learn_page.tsx")).InteractiveLearnPage,
    ),
    FeynmanPdfSectionPage: lazyComponent(
      async () => (await import("#client/learning/lessons/repeat_back/feynman_page.tsx")).FeynmanPdfSectionPage,
    ),
    LessonBarPlace: lazyComponent(
      async () => (await import("#client/learning/lessons/player/lesson_bar_place.tsx")).LessonBarPlace,
      null,
    ),
  });
  // Without a backend address the two screens below are not provided. What lessons need in either
  // case has to stand above this line.
  if (!backendBaseUrl) return;
  // Both screens live in one module, which is loaded once even though each of them asks for it.
  const moderation = () => import("#client/admin/curriculum/lesson_pages.tsx");
  provide(curriculumScreens, {
    MCATAdminLesson: lazyComponent(async () => (await moderation()).LessonModeration),
    MCATModeratorToolingOverride: lazyComponent(async () => (await moderation()).RunOverride),
  });
}
