/*
 * Keeps a shared study deck as a note of the user's and hangs its cards and quizzes on it. A
 * setting maps the deck's id to the note, the note holds one section, and the section remembers
 * the document with the cards. Saving and writing cards each run under a named lock and first look
 * for what exists, so both can be called repeatedly. The note has to be saved before cards or a
 * quiz can be made, as both take it as `savedZib`.
 */
import type { GeneratedCardItem } from "#client/ai/cards/generated_cards.ts";
import { saveGeneratedCards } from "#client/ai/cards/save_cards.ts";
import { changeSection, learnPdfPageGetSectionById } from "#client/learning/plan/state/plan_sections.ts";
import {
  learnPdfPageSetContentFamiliarity,
  learnPdfPageSetGeneratedContent,
} from "#client/learning/plan/state/source_state.ts";
import { newPracticeExamId } from "#client/learning/quizzes/exam/exam_operations.ts";
import { isPracticeExamFinished } from "#client/learning/quizzes/exam/exam_progress.ts";
import { examStore } from "#client/learning/quizzes/exam/exam_store.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__ as makeCardsOfNewLines } from "#client/storage/locks/consumer_jobs.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { saveAsNote } from "../saved_note.ts";
import {
  buildStudyDeckQuizExam,
  type StudyDeck,
  splitStudyDeckCardsByPriority,
  studyDeckSectionId,
  studyDeckToLearnSection,
} from "./study_deck.ts";

const { AIGeneratedFlashcardSection } = BuiltInPowerupCode;
const { APPLIED_POWERUPS, KEY, LEARN_PDF_SOURCE_INFO, SHOW_AI_FLASHCARD_EXPLANATION } = ZibFieldKeys;

/** By deck, the note that it was saved as. Each knowledge base has its own. */
const savedStudyDecks = createNestedSetting<string>({
  key: "savedStudyDecks",
  syncType: SettingSyncType.SyncKB,
  defaultValue: {},
});

/** Reactive. Nothing for a deck that is not saved, or whose note is gone. */
export function findSavedStudyDeckZib(studyDeckId: string): ZibObject | undefined {
  // The setting can outlive the note, so an id found here doesn't yet mean that the deck is saved.
  const id = savedStudyDecks.getNested(studyDeckId);
  return id ? getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(id) : undefined;
}

/**
 * The same lookup, read once, for use inside the steps of a save.
 */
async function savedZibOf(studyDeckId: string): Promise<ZibObject | undefined> {
  const id = savedStudyDecks.getNested(studyDeckId);
  return id ? getZibCollection(currentKnowledgeBaseId()).findOneAsync(id) : undefined;
}

interface DeckToSave {
  studyDeck: StudyDeck;
  /**
   * Passed on to `saveAsNote` as the folder.
   */
  destinationFolder?: ZibObject;
}

/**
 * Takes a deck into the notes, where it is a source to learn from with one section. Saving it again brings the section up to date, and
 * touches nothing that the user has changed or learnt.
 */
export function ensureCommunityV2StudyDeckSaved({ destinationFolder, studyDeck }: DeckToSave): Promise<ZibObject> {
  // One lock per deck: two saves of the same deck run one after the other, so the second finds the
  // first one's entry. Different decks don't wait for each other.
  return withLock(`savedStudyDeck:${studyDeck._id}`, async () => {
    const known = await savedZibOf(studyDeck._id);
    const { _id: id, title } = studyDeck;
    const saved = await saveAsNote(BuiltInPowerupCode.SavedStudyDeck, { id, title, known, folder: destinationFolder });
    // The note's writes are finished before the setting points to it.
    await waitUntilFinishedAllWriteGuarantees("ensureCommunityV2StudyDeckSaved");
    await savedStudyDecks.setNested(studyDeck._id, saved._id, NOT_FOR_UNDO);
    await storeSection(saved, studyDeck);
    // Only for a deck that had no note. On a later save this would overwrite what the user has
    // since said or learnt.
    if (!known) await learnPdfPageSetContentFamiliarity(saved._id, "not_learned");
    return saved;
  });
}

/** What was learnt and made of the section stays with it. */
async function storeSection(saved: ZibObject, studyDeck: StudyDeck): Promise<void> {
  const { storedPrunedFlashcards } = splitStudyDeckCardsByPriority(studyDeck);
  // Carries `notBegun` as its progress, which suits a new section only; the update below therefore
  // puts the old progress back.
  const fresh = { ...studyDeckToLearnSection(studyDeck), storedPrunedFlashcards };
  if (await learnPdfPageGetSectionById(saved._id, fresh.sectionId)) {
    // The order of the spreads matters: `fresh` replaces title and outline, fields that only `old`
    // has, such as `flashcardsDocZibId`, survive, and the last two win over both. Once cards are
    // written, the old pruned cards stay too, as they are the remainder of those very cards.
    await changeSection(saved._id, fresh.sectionId, (old) => ({
      ...old,
      ...fresh,
      progress: old.progress,
      storedPrunedFlashcards: old.flashcardsDocZibId ? old.storedPrunedFlashcards : storedPrunedFlashcards,
    }));
    return;
  }
  // A `createdAt` of 0 means that the deck gave no usable time, and the present is taken.
  const plan = { generatedAt: studyDeck.createdAt || currentTimeMs() };
  await learnPdfPageSetGeneratedContent(saved._id, { sections: [fresh], plan, replacesOld: false });
}

interface SavedDeck {
  savedZib: ZibObject;
  studyDeck: StudyDeck;
}

/** The cards to practise. They are written the first time. */
export function ensureCommunityV2StudyDeckFlashcards({ savedZib, studyDeck }: SavedDeck): Promise<ZibObject> {
  // Two quick clicks would write them twice.
  return withLock(`studyDeckFlashcards:${savedZib._id}`, async () => {
    const sectionId = studyDeckSectionId(studyDeck);
    const section = await learnPdfPageGetSectionById(savedZib._id, sectionId);
    // If the document can't be found any more, the cards are written anew.
    const written = await getZibCollection(savedZib.owner).findOneAsync(section?.flashcardsDocZibId ?? "");
    if (written) return written;
    const { cardsToEnableImmediately: cards } = splitStudyDeckCardsByPriority(studyDeck);
    // Thrown before anything is written, so no empty document is left behind.
    if (cards.length === 0) throw new Error(translate("No flashcards were available to save."));
    // Where it is missing, nothing would remember that the cards are written.
    if (!section) await storeSection(savedZib, studyDeck);
    // The document, its lines and their citations are made within one call to the undo history.
    const { result: document } = await undoHistory.apart("saveStudyDeckFlashcards", async () => {
      const deck = await createChildZib(savedZib, {
        [KEY]: [translate("Flashcards for {{studyDeckTitle}}", { studyDeckTitle: studyDeck.title })],
        [APPLIED_POWERUPS]: { [AIGeneratedFlashcardSection]: { v: true } },
        [SHOW_AI_FLASHCARD_EXPLANATION]: true,
      });
      // Before the lines are added, so that they go into a document.
      await deck.setIsDocument(true);
      const lines = await saveGeneratedCards(cards, { parent: deck }, { joinsPractice: true });
      // Needs `cards` and `lines` from the same call, since they are matched by position.
      await linkStudyDeckCardCitations(cards, lines, savedZib);
      return deck;
    });
    await waitUntilFinishedAllWriteGuarantees("saveStudyDeckFlashcards");
    // This link is what the next call looks for, so it is set only after the cards' writes are
    // finished.
    await changeSection(savedZib._id, sectionId, (old: LearnPdfSection) => ({
      ...old,
      flashcardsDocZibId: document._id,
      progress: { ...old.progress, didFlashcards: true },
    }));
    // The function's full name forbids calling it inside a write guarantee, hence its place at the
    // end, after the wait.
    await makeCardsOfNewLines(savedZib.owner);
    return document;
  });
}

/** An answer to a card also speaks for the lines of the outline that it cites. */
async function linkStudyDeckCardCitations(
  cards: readonly GeneratedCardItem[],
  lines: readonly ZibObject[],
  savedZib: ZibObject,
): Promise<void> {
  // Collected by line first: two definitions of one concept share a line, and writing card by card
  // would keep only the last one's numbers.
  const cited = new Map<ZibObject, Set<number>>();
  for (const [index, [line, child]] of placesOfCards(cards).entries()) {
    // A missing line or child gives undefined, and that card is passed over.
    const place = child === undefined ? lines[line] : (await lines[line]?.childrenZibAsync())?.[child];
    // Takes each run of digits: "1, 2" gives 1 and 2, but "3-5" gives 3 and 5 without the 4. No
    // citation gives an empty list.
    const numbers = (cards[index]!.card.citation?.match(/\d+/g) ?? []).map(Number);
    if (place) cited.set(place, new Set([...(cited.get(place) ?? []), ...numbers]));
  }
  for (const [zib, numbers] of cited) {
    await zib.update({ [LEARN_PDF_SOURCE_INFO]: { pdfId: savedZib._id, outlineBulletNumbers: [...numbers] } });
  }
}

/** In which line each card stands, or below which one: what belongs to a concept shares its line. */
function placesOfCards(
  cards: readonly Pick<GeneratedCardItem, "card" | "concept">[],
): [line: number, child?: number][] {
  // Must count as `saveGeneratedCards` lays out its lines. A question, then a definition and two
  // descriptors of "Wall", then another question give [0], [1], [1, 0], [1, 1] and [2].
  let lines = 0;
  const concepts = new Map<string, { line: number; children: number }>();
  return cards.map(({ card, concept }) => {
    if (!card.type.startsWith("concept_")) return [lines++];
    // `lines` moves on only when the concept is new; a later card finds its line here even if
    // other cards stood between.
    const place = concepts.get(concept) ?? { line: lines++, children: 0 };
    concepts.set(concept, place);
    // A definition sits on the concept's own line. Other concept cards go below it, numbered from
    // 0.
    return card.type === "concept_definition" ? [place.line] : [place.line, place.children++];
  });
}

/** The quiz that the user is in the middle of, else a new one. */
export async function getOrCreateStudyDeckQuizExam({
  forceNew,
  questionIds,
  savedZib,
  studyDeck,
}: SavedDeck & { questionIds?: readonly string[]; forceNew?: boolean }): Promise<string> {
  const exams = await examStore.readAll(savedZib._id);
  const running = Object.entries(exams).find(([, exam]) => !isPracticeExamFinished(exam));
  // Asking for certain questions always makes a new quiz, as the running one may hold others.
  if (running && !forceNew && !questionIds) return running[0];
  const exam = buildStudyDeckQuizExam({ studyDeck, questionIds, savedZibId: savedZib._id, now: currentTimeMs() });
  // Also reached when none of the wanted ids belongs to the deck. Nothing has been stored by then.
  if (exam.questions.length === 0) throw new Error(translate("This deck has no questions."));
  const examId = newPracticeExamId();
  await examStore.add(examId, exam);
  return examId;
}

export async function deleteSavedStudyDeck(savedZib: ZibObject): Promise<void> {
  // The usual question before a large deletion is skipped, so a caller that wants one must ask
  // first.
  await savedZib.remove(RemoveReason.DeleteDocument, { skipLargeDeletionConfirmation: true });
}
