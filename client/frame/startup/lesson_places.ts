import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { provide } from "#libs/shared/service.ts";
import { learningScreens } from "../needs.ts";

/** Where lessons stand in the window. */
export function provideLessonPlaces(): void {
  provide(learningScreens, {
    ...learningScreens(),
    InteractiveLearnPage: lazyComponent(
      async () => (await import("#client/learning/lessons/page/interactive_learn_page.tsx")).InteractiveLearnPage,
    ),
    LessonBarPlace: lazyComponent(
      async () => (await import("#client/learning/lessons/player/lesson_bar_place.tsx")).LessonBarPlace,
      null,
    ),
  });
}
