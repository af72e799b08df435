/*
 * Connects the community's features to the places that other code offers for them: a source view,
 * two services and a command. The parts behind them are imported when first needed, so registering
 * loads none of them. provideCommunity has to run before somebody asks for these services or the
 * command.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { savedStudyDecks, sharedArticles } from "#client/learning/needs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

const { SavedSharedArticleStudy, SavedSharedLearningOutline, SavedStudyDeck } = BuiltInPowerupCode;

/** What was saved once is there without a backend too. */
export function provideCommunity(): void {
  // A saved outline matches at once. A saved article matches only while HasHadLines is not set on
  // it; with that set, and no outline powerup, it is left to other views.
  sourceViews.add("sharedText", {
    // One with lines opens as its outline: they are what was shared, with its cards and tables.
    matches: (zib, prefix) =>
      !prefix &&
      (zib.hasPowerup(SavedSharedLearningOutline) ||
        (zib.hasPowerup(SavedSharedArticleStudy) &&
          !zib.getPowerupProperty(SavedSharedArticleStudy, PowerupSlotCodes.SavedSharedArticleStudy.HasHadLines))),
    View: lazyComponent(async () => (await import("./articles/shared_text_view.tsx")).SharedTextView),
  });
  if (!backendBaseUrl) return;
  provide(savedStudyDecks, {
    isOne: (zib) => zib.hasPowerup(SavedStudyDeck),
    async fetch(savedZib) {
      const id = savedZib.getPowerupProperty(SavedStudyDeck, PowerupSlotCodes.SavedStudyDeck.StudyDeckId);
      // Without an id there is nothing to ask the backend for, and the deck's module isn't loaded
      // either.
      if (!id) return undefined;
      const studyDeck = await (await import("./study_decks/study_deck.ts")).fetchStudyDeck(id);
      return {
        summary: studyDeck.summary_markdown ?? "",
        async ensureFlashcards() {
          const { ensureCommunityV2StudyDeckFlashcards } = await import("./study_decks/saved_decks.ts");
          return ensureCommunityV2StudyDeckFlashcards({ savedZib, studyDeck });
        },
      };
    },
  });
  provide(sharedArticles, {
    async read(articleId, read) {
      const { loadArticle } = await import("./articles/open_article.ts");
      const article = await loadArticle({ articleId });
      // The await is needed: without it, finally would close the article while read is still
      // working on its root. What read hands back must therefore not depend on the article staying
      // open.
      try {
        return await read(article.rootZib);
      } finally {
        article.close();
      }
    },
  });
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
      action: { opens: true, run: async () => (await import("./study_decks/deck_search.tsx")).openDeckSearch() },
    },
  });
}
