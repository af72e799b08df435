/*
 * Starts practising the flashcards of a section and has cards written where there are none. A
 * saved deck is practised directly; otherwise a section that stands for the whole scope is
 * resolved into its real sections, and any other goes to `SectionActions`. The lesson modules are
 * imported when the whole scope is practised, not when this module loads.
 */
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { SavedStudyDeck } from "../../needs.ts";
import { isAiCallError } from "../../plan/pipeline/learning_prompt.ts";
import {
  isWholeScopeSectionId,
  learnPdfPageGetSectionsInOrder,
  sectionsOfWholeScope,
} from "../../plan/state/plan_sections.ts";
import { SectionActions } from "../section_actions.ts";
import { practiseDeckAfterWait } from "../section_cards.ts";

/** All cards of its sections. Where none has any, those of the first one are written. */
async function practiseWholeScope(source: ZibObject, { sectionId }: LearnPdfSection): Promise<void> {
  const sections = sectionsOfWholeScope(sectionId, (await learnPdfPageGetSectionsInOrder(source._id)) ?? []);
  const { allCardsOfSections, practiceSectionFlashcards } = await import("../../lessons/sections/practise_sections.ts");
  // One card in any of the sections is enough to go on with what there is. If there is no section
  // at all, nothing happens.
  if ((await allCardsOfSections(source, sections)).length > 0) {
    const { readPdfLessonState } = await import("../../lessons/sections/lesson_states.ts");
    await practiceSectionFlashcards(source, sections, readPdfLessonState(await source.childrenZibAsync()));
  } else if (sections[0]) await new SectionActions(source, sections[0]).practise();
}

/** With its cards, which are written first where there are none. */
export async function practiseSection(
  source: ZibObject,
  section: LearnPdfSection,
  studyDeck?: SavedStudyDeck,
): Promise<void> {
  if (!studyDeck) {
    return isWholeScopeSectionId(section.sectionId)
      ? practiseWholeScope(source, section)
      : new SectionActions(source, section).practise();
  }
  void recordUsage("LearnPDFPageClickedFlashcards");
  // Taken before the cards are awaited, so that `practiseDeckAfterWait` gets the visit during
  // which the click was made and not a later one.
  const visit = pages().visit();
  // Covers the saved deck alone. Failures of the two ways above reach the caller through the
  // returned promise.
  try {
    await practiseDeckAfterWait(await studyDeck.ensureFlashcards(), visit);
  } catch (error) {
    // Whoever makes the call tells of its failure.
    if (!isAiCallError(error)) toast.error((error as Error).message);
  }
}
