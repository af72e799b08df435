/*
 * Works out how far somebody has come with a saved deck and lists the state of its topics. The
 * hook reads the section and its quiz progress reactively from the saved note, adds the card
 * counts and combines them into one progress value. New counts also set off an update of the
 * mastery of the section's cards. The list is drawn from the section's topic tree alone and does
 * not use the hook.
 */
import { type ReactElement, useEffect } from "react";
import { updateFlashcardMastery } from "#client/learning/plan/pipeline/card_mastery.ts";
import { progressOfSection, type SectionProgress } from "#client/learning/plan/pipeline/section_progress.ts";
import { topicTreeOf } from "#client/learning/plan/state/topic_tree.ts";
import { type DeckCardCounts, useDeckCounts } from "#client/learning/plan_screens/sections/use_deck_counts.ts";
import { examProgressBySection, type SectionExamProgress } from "#client/learning/quizzes/exam/exam_progress.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { type MasteryLevel, topicProgressIn } from "./topic_progress.ts";

export interface DeckProgress {
  section: LearnPdfSection;
  progress: SectionProgress;
  /** Nothing until the cards are written and counted. */
  counts?: DeckCardCounts;
  quiz?: SectionExamProgress;
}

/** How far somebody has come with a deck. Nothing for one that they have not saved. */
export function useDeckProgress(savedZib: ZibObject | undefined, sectionId: string): DeckProgress | undefined {
  // Both come from one reactive read, so section and quiz belong to the same content.
  const { quiz, section } = useReactive(
    () => {
      // With no saved note the content is undefined, the exams become an empty list, and section
      // and quiz both stay undefined.
      const content = savedZib && getLearningContentReactive(savedZib);
      const quizzes = examProgressBySection(Object.fromEntries(content?.exams ?? []));
      return { section: content?.sections.get(sectionId), quiz: quizzes.get(sectionId) };
    },
    [savedZib, sectionId],
    "deckProgress",
  );
  // Hooks can't be called conditionally, so this runs without a saved deck as well; the current
  // knowledge base then fills in for the owner.
  const counts = useDeckCounts(savedZib?.owner ?? currentKnowledgeBaseId(), section?.flashcardsDocZibId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what follows from answers is written once for each count
  useEffect(() => {
    // Skipped while the counts are unknown or the total is 0. The update is not awaited, so
    // drawing does not wait for it.
    if (savedZib && section && counts?.total) void updateFlashcardMastery(savedZib, section);
  }, [counts]);
  // Has to stay below the hooks above, whose number must not vary between renders.
  if (!section) return undefined;
  // The due count is undefined until the cards are counted, so progress is available before the
  // counts are.
  const progress = progressOfSection(section, { quiz, dueCount: counts?.due, hasFlashcardFeatures: true });
  return { section, progress, counts, quiz };
}

/**
 * The labels are functions so that they are translated when drawn, not when the module loads.
 */
const looks: Record<MasteryLevel, { dot: string; label(): string }> = {
  demonstrated_application: { dot: "bg-(--hue-green)", label: () => translate("Mastered") },
  demonstrated_recall: { dot: "bg-(--hue-blue)", label: () => translate("Remembered") },
  got_wrong: { dot: "bg-(--hue-orange)", label: () => translate("To review") },
  not_learned: { dot: "bg-(--hue-gray)", label: () => translate("Not asked yet") },
};

export function TopicProgressList({ section }: { section: LearnPdfSection }): ReactElement | null {
  // A topic that is not counted is still listed, but greyed, without a coloured dot and marked
  // "Skipped" whatever its level. The path serves as key, so two topics may share a title.
  const topics = topicProgressIn(topicTreeOf(section));
  // Leaves out the heading as well when there are no topics.
  if (topics.length === 0) return null;
  return (
    <section className="border-b py-8">
      <h2 className="mb-2 font-semibold text-ui">{translate("Your progress")}</h2>
      <ul>
        {topics.map(({ isCounted, level, path, title }) => (
          <li
            key={path}
            className={`flex items-center gap-3 py-1 text-base ${isCounted ? "" : "zq-clr-content-tertiary"}`}
          >
            <span aria-hidden className={`size-2 shrink-0 rounded-full ${isCounted ? looks[level].dot : ""}`} />
            <span className="min-w-0 flex-1 truncate">{title}</span>
            <span className="text-ui zq-clr-content-secondary">
              {isCounted ? looks[level].label() : translate("Skipped")}
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}
