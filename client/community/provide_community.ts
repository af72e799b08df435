import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

const { SavedSharedArticleStudy, SavedSharedLearningOutline } = BuiltInPowerupCode;

/** What was saved once is there without a backend too. */
export function provideCommunity(): void {
  sourceViews.add("sharedText", {
    matches: (zib, prefix) =>
      !prefix && (zib.hasPowerup(SavedSharedArticleStudy) || zib.hasPowerup(SavedSharedLearningOutline)),
    View: lazyComponent(async () => (await import("./articles/shared_text_view.tsx")).SharedTextView),
  });
  if (!backendBaseUrl) return;
  addCommands({
    findStudyDecks: {
      row: {
        name: "Find Study Decks",
        category: "Navigate",
        quickCode: "",
        when: "always",
        keywords: "community shared topic learn ready-made flashcards",
        isOmnibarOnly: true,
      },
      action: { run: async () => (await import("./study_decks/deck_search.tsx")).openDeckSearch() },
    },
  });
}
