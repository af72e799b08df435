import { studyPlaces } from "#client/ai_agent/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { provide } from "#libs/shared/service.ts";
import { learningPlace } from "./needs.ts";

/** For windows, once at start-up. The work itself loads on first use. */
export function provideLearning(): void {
  provide(studyPlaces, {
    ...studyPlaces(),
    openLearnMode: (source) => learningPlace().open(source._id),
    activities: [
      { name: "flashcards", label: translate("Make Flashcards") },
      { name: "quiz", label: translate("Take a Quiz") },
    ],
    startActivity: async (...activity) => (await import("./sections/start_activity.ts")).startActivity(...activity),
  });
}
