/*
 * Connects the learning features to the rest of the app: the study actions, the view for videos,
 * two commands and a task for when the app has started. What is registered here is mostly small
 * functions that look up the learning place or import a module when they are called, which keeps
 * the start-up light.
 */
import { studyPlaces } from "#client/ai_agent/needs.ts";
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { BookOpenTextIcon } from "#client/ui/icons/icons.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { provide } from "#libs/shared/service.ts";
import { learningPlace } from "./needs.ts";
import { reopenRememberedLearnPdf } from "./reopen_after_sign_up.ts";

/** For windows, once at start-up. The work itself loads on first use. */
export function provideLearning(): void {
  // The spread keeps what the service already offers; the members after it replace those of the
  // same name. Without it, they would be lost.
  provide(studyPlaces, {
    ...studyPlaces(),
    // The place is looked up at the call, so it need not be provided yet when this line runs.
    openLearnMode: (source) => learningPlace().open(source._id),
    activities: [
      { name: "flashcards", label: translate("Make Flashcards") },
      { name: "quiz", label: translate("Take a Quiz") },
    ],
    // The first call loads the module, later ones get it from the module cache. The arguments pass
    // through unchanged.
    startActivity: async (...activity) =>
      (await import("./plan_screens/sections/start_activity.ts")).startActivity(...activity),
  });
  onAppStarted(reopenRememberedLearnPdf);
  // A video opened with a prefix is not matched here, even if it has the powerup.
  sourceViews.add("video", {
    matches: (zib, prefix) => !prefix && zib.hasPowerup(BuiltInPowerupCode.Video),
    View: lazyComponent(async () => (await import("./plan_screens/source_page/video_view.tsx")).VideoView),
  });
  addCommands({
    learnFile: {
      row: {
        name: "Learn a File or Link…",
        category: "AI Tools",
        quickCode: "learnfile",
        when: "always",
        icon: BookOpenTextIcon,
        keywords: "upload pdf study plan textbook slides web page article youtube video",
        description: "Reads it in, beside your notes",
      },
      action: { isOffered: () => true, run: () => learningPlace().begin?.() },
    },
    learnDocument: {
      row: {
        name: "Learn This Document",
        category: "AI Tools",
        quickCode: "learn",
        when: [],
        icon: BookOpenTextIcon,
        keywords: "study plan sections summary notes exam",
        description: "A study plan with summaries, flashcards and quizzes",
      },
      action: {
        // It takes both an open document and the AI feature for PDFs. The action below relies on
        // the first check when it asserts that the document is there.
        isOffered: ({ document }) => document !== undefined && enableAIFeatures(AiFeature.LearnPDF),
        run: ({ document }) => learningPlace().open(document!._id),
      },
    },
  });
}
