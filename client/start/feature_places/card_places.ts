/*
 * Connects flashcards with their sources in both directions: from a source to a dialog that makes
 * cards, and from a card back to the passage it came from. Whole files, quizzes and selected
 * sections all end in flashcardWriting's write(), which opens that dialog. A PDF passes through
 * makeCards and writeOfPages first, where its text is gathered by page and cut into sections.
 */
import { cardSources } from "#client/ai/needs.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { cardGeneration, coverPractice } from "#client/drawing/needs.ts";
import { passagesBesideCards } from "#client/editor/references/passages_beside_cards.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { cardOrigins } from "#client/queue/practice/needs.ts";
import { flashcardWriting, notesBeside } from "#client/reader/needs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

/** Where cards come from, and how they lead back there. */
export function provideCardPlaces(): void {
  const showSourceOf = async (card: ZibObject) =>
    (await import("#client/reader/highlights/citations.ts")).showSourceOf(card);
  // A phone goes to the source itself. Wider windows show it beside the card, and only they are
  // given passagesBesideCards.
  if (Env.mobile.mode.isPhone) provide(cardOrigins, { show: showSourceOf });
  else {
    const beside = () => import("#client/window/sidebar/card_source.tsx");
    provide(cardOrigins, { show: async (card) => (await beside()).showSourceBesideCard(card) });
    provide(passagesBesideCards, { show: async (zibId) => (await beside()).showPassageBesideCard(zibId) });
  }
  provide(coverPractice, {
    isTyped: async (zib) => (await import("#client/queue/practice/card/card_features.ts")).typeInAnswer.isOnFor(zib),
  });
  provide(cardSources, {
    show: showSourceOf,
    async mark(source, sentence) {
      // A mark is made only in a source that some pane is showing; otherwise the caller gets
      // undefined and the highlight module is not loaded.
      if (!panes.findShowing(source._id)) return undefined;
      const { addPdfHighlightForSentence } = await import("#client/reader/highlights/citations.ts");
      return addPdfHighlightForSentence(sentence, { pdfZibId: source._id });
    },
    followCards: async (...made) => (await import("#client/reader/highlights/marks_of_cards.ts")).followCards(...made),
    async notesOn(source) {
      const notes = await import("#client/learning/plan/source_text/notes_of_source.ts");
      return (await notes.resolveLearningSourceFileParent({ parentZib: source })).parentZib;
    },
    async makeCards(document) {
      // False means that this document is no source for cards and nothing was started; true
      // follows once the work below has been awaited.
      if (!document.isLearningSourceFile() && !document.isDrawing()) return false;
      // Without an uploaded file there are no pages to read, so the cards are drafted from the
      // document as a whole.
      if (!document.hasPowerup(BuiltInPowerupCode.UploadedFile)) {
        await (await import("#client/ai_agent/drafts/make_cards.ts")).makeCardsOfDocument(document);
        return true;
      }
      const [{ readWholePdf }, { getWholeSourceText }] = await Promise.all([
        import("#client/learning/plan/source_text/source_text.ts"),
        import("#client/reader/raster/whole_text.ts"),
      ]);
      const { pages, totalPages } = await readWholePdf(document);
      // One entry per page, blank until filled, so that an index stands for its page. With 4 pages
      // and text for 1 and 3 only, entries 0 and 2 are filled and 1 and 3 stay blank; skipping
      // them would shift the chapters.
      const texts = Array.from({ length: totalPages }, () => "");
      for (const { page, text } of pages) texts[page - 1] = text;
      // The service is looked up when this runs, so it does not matter that it is provided further
      // down.
      await flashcardWriting().writeOfPages(document, await getWholeSourceText(document, texts));
      return true;
    },
  });
  provide(flashcardWriting, {
    // A private source is refused even when the feature is switched on.
    isOffered: (source) => isMagicCopyPasteEnabled() && !isAnyPrivate([source]),
    async write(source, title, sections, mode) {
      const { openCardDialog } = await import("#client/ai/cards/open_card_dialog.tsx");
      const heading = translate("Flashcards: {{title}}", { title });
      // Notes made in the dialog open beside the source they were made from.
      const show = (note: ZibObject) => void notesBeside().show(source, note);
      openCardDialog({ title, sections, place: { parent: source, heading, show }, source, mode });
    },
    async writeOfPages(source, texts) {
      const [{ sectionsOfPages }, { chaptersOf }] = await Promise.all([
        import("#client/ai/cards/chapters.ts"),
        import("./chapters_of_pdf.ts"),
      ]);
      // The length of texts serves as the page count, which is why blank pages must be kept in it.
      const sections = sectionsOfPages(texts, await chaptersOf(source, texts.length));
      await flashcardWriting().write(source, sharedName(source), sections);
    },
  });
  provide(cardGeneration, {
    async open({ text, parent, isQuiz }) {
      const title = sharedName(parent);
      // The whole text goes in as a single section that bears the parent's title.
      await flashcardWriting().write(parent, title, [{ title, text }], isQuiz ? "quiz" : "flashcards");
    },
  });
}
