/*
 * Gathers the flashcards of a source's sections for practice, offers the rest of a lesson that was
 * begun, removes generated cards without any history, and estimates how many cards an exam's
 * sources will still bring. Sections lead to their cards through the deck id that each may hold.
 * Practice widens its search until it finds cards, then hands the chosen ids to the offer so that
 * they are not announced as still to come. The estimate starts from a flat number for each open
 * section and takes off the cards that exist.
 */
import { getLearningProjectDocumentGroups } from "#client/cards/learning_plan/project_cards.ts";
import type { ContentWish } from "#client/cards/needs.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { learningPlace } from "../../needs.ts";
import { getAllSourcesOfProject } from "../../plan/state/project_sections.ts";
import {
  getLearnPdfSectionsInDocumentOrder,
  hasGeneratedLearnPdfContent,
  isLeftOutWith,
  mergeLearnPdfState,
} from "../../plan/state/source_state.ts";
import { openLessonSection } from "../open_lesson.ts";
import { type LessonStates, summarizeSectionLearning } from "./lesson_states.ts";

async function cardsOfSections(
  source: ZibObject,
  sections: readonly LearnPdfSection[],
  options: { onlyDueCards: boolean; includeNeedToLearnCards?: boolean },
) {
  const decks = await decksOfSections(source, sections);
  const cards = (await Promise.all(decks.map((deck) => deck.allCardsInDeck(options)))).flat();
  // A card reached through two decks counts once; the counts in `offerRestOfLesson` rely on this.
  return [...new Set(cards.map(({ _id }) => _id))];
}

function decksOfSections(source: ZibObject, sections: readonly LearnPdfSection[]) {
  // A section that has no deck yet adds no id and so no cards.
  const deckIds = sections.flatMap(({ flashcardsDocZibId }) => flashcardsDocZibId ?? []);
  return getZibCollection(source.owner).findManyAsync(deckIds);
}

/** Also those that rest in a paused folder, and those that an exam's plan brings later. */
export async function allCardsOfSections(source: ZibObject, sections: readonly LearnPdfSection[]): Promise<string[]> {
  const options = { onlyDueCards: false, includeNeedToLearnCards: true, includePaused: true };
  const decks = await decksOfSections(source, sections);
  const items = (await Promise.all(decks.map((deck) => deck.allCramItems(options)))).flat();
  return [...new Set(items.map(({ cardId }) => cardId))];
}

/**
 * Those that are due, or where none is, all that were begun. An exam's plan has the others learnt, unless there are no more; then even
 * those of a paused folder come. A lesson that was left in the middle is offered again.
 */
export async function practiceSectionFlashcards(
  source: ZibObject,
  sections: readonly LearnPdfSection[],
  lessons: LessonStates,
): Promise<void> {
  const find = (options: Parameters<typeof cardsOfSections>[2]) => cardsOfSections(source, sections, options);
  // Each wider search runs only when the one before found nothing. `due` keeps its own name
  // because the queue needs to know later whether any card was due.
  const due = await find({ onlyDueCards: true });
  const begun = due.length > 0 ? due : await find({ onlyDueCards: false });
  const active = begun.length > 0 ? begun : await find({ onlyDueCards: false, includeNeedToLearnCards: true });
  const cardIds = active.length > 0 ? active : await allCardsOfSections(source, sections);
  // Meanwhile the student may have gone to another source.
  if (learningPlace().currentSource()?._id !== source._id) return;
  // This comes after the check of the current source, so that the message does not appear over
  // another one.
  if (cardIds.length === 0) {
    toast.info(translate("There are no flashcards of these sections yet."));
    return;
  }
  void recordUsage("LearnPDFFlashcardsPracticeStarted");
  // With nothing due, the queue holds cards from one of the wider searches, and `all` says so.
  openFilteredQueue(cardIds, source.owner, { all: due.length === 0 });
  // The wider searches may have put cards into the queue that were not begun before, so the offer
  // needs to know the ids.
  await offerRestOfLesson(source, sections, lessons, new Set(cardIds));
}

/** After a lesson that was left in the middle more cards are to come. `practised`: those that are in front of the student already. */
export async function offerRestOfLesson(
  source: ZibObject,
  sections: readonly LearnPdfSection[],
  lessons: LessonStates,
  practised: ReadonlySet<string>,
): Promise<void> {
  const learning = summarizeSectionLearning(sections, lessons);
  // Quizzes are not counted here, so a section with only a quiz done is still open. Begun sections
  // are resumed first, so `started` is false only when no open section has a lesson under way.
  if (learning.kind === "learned" || !learning.started) return;
  const { resume } = learning;
  const all = await cardsOfSections(source, [resume], { onlyDueCards: false, includeNeedToLearnCards: true });
  const begun = new Set(await cardsOfSections(source, [resume], { onlyDueCards: false }));
  // With 12 cards in all, 4 of them begun and 3 of the others in the queue, 5 are still to come.
  // At 0 the lesson is offered all the same, without a number.
  const count = all.filter((id) => !begun.has(id) && !practised.has(id)).length;
  const { title } = resume;
  const text =
    count === 0
      ? translate("More cards of “{{title}}” come with the rest of its lesson.", { title })
      : count === 1
        ? translate("1 more card of “{{title}}” comes with the rest of its lesson.", { title })
        : translate("{{count, number}} more cards of “{{title}}” come with the rest of its lesson.", { count, title });
  toast.info(text, {
    action: { label: translate("Continue lesson"), run: () => void openLessonSection(source, resume) },
  });
}

const { INTERACTIVE_LEARN_SAVED_CARD: SAVED_CARD, LEARN_PDF_RESULT, LEARN_PDF_SOURCE_INFO } = ZibFieldKeys;

/**
 * Cards that AI has written for a section and that nobody has ever practised. Those of lessons stay, and the person's own, also with
 * words of theirs below them. Answers how many lines went.
 */
export async function removeUnpracticedClassicFlashcards(source: ZibObject, section: LearnPdfSection): Promise<number> {
  const deck = await getZibCollection(source.owner).findOneAsync(section.flashcardsDocZibId);
  if (!deck) return 0;
  // Only the direct children of the deck can go; what lies below them is looked at but goes or
  // stays with its line.
  const lines = (await deck.childrenZibAsync()).filter((line) => !line[SAVED_CARD]);
  const unused = await Promise.all(
    lines.map(async (line) => {
      const below = [line, ...(await line.allDescendantsAsync())];
      // Paused and disabled cards are asked for too, because a history on one of them must also
      // keep the line.
      const ofLines = await Promise.all(
        below.map(async (zib) => ({ zib, cards: await zib.getCards({ ignorePausing: true, includeDisabled: true }) })),
      );
      const asked = ofLines.filter(({ cards }) => cards.length > 0);
      // One practised card, or one card on a line of the person's own, keeps the whole branch.
      // This is also true when there are no cards at all, hence the check of `asked.length` below.
      const isUnused = asked.every(
        ({ cards, zib }) => !isOwn(zib) && cards.every(({ history }) => history.length === 0),
      );
      // Finds the person's notes that have no cards and so are not in `asked`. Empty lines do not
      // count as words.
      const hasOwnWords = below.some((zib) => zib !== line && isOwn(zib) && !zib.isTextEmpty());
      return asked.length > 0 && isUnused && !hasOwnWords ? line : undefined;
    }),
  );
  const removed = unused.filter((line) => line !== undefined);
  await writeGuarantee("removeUnpracticedClassicFlashcards", async () => {
    for (const line of removed) await line.remove(RemoveReason.INTERACTIVE_LEARN_STALE_CARDS);
  });
  // Counts the lines taken from the deck, not the lines that were below them.
  return removed.length;
}

/**
 * Generated lines carry at least one of these two fields; a line with neither is taken as written
 * by the person.
 */
const isOwn = (zib: ZibObject): boolean => !zib[LEARN_PDF_RESULT] && !zib[LEARN_PDF_SOURCE_INFO];

/**
 * A flat guess for each section, whatever its length.
 */
const CARDS_PER_SECTION = 15;

/** What the sources of an exam will still bring, by the sections that nobody has learnt yet. */
export async function estimateCardsToComeFromGuidedLearnPdfs(
  project: ZibObject,
  wishes: readonly ContentWish[] = [],
): Promise<number> {
  // The stored choice goes in together with the wishes, so a choice that is not written yet
  // already changes the estimate.
  const sources = (await getAllSourcesOfProject(project)).filter(
    (source) =>
      !isLeftOutWith(wishes, !!source[ZibFieldKeys.LEARN_PDF_SKIP_LEARNING], source._id) &&
      hasGeneratedLearnPdfContent(mergeLearnPdfState(source._id, source)),
  );
  if (sources.length === 0) return 0;
  const groups = await getLearningProjectDocumentGroups(project, { includeLearnedCards: true });
  const expected = await Promise.all(
    sources.map(async (source) => {
      const open = (await wantedSections(source, wishes)).filter(({ progress }) => !progress.hasLearned).length;
      // A group belongs to the source if its document is the source itself or has it on its path.
      const own = groups.filter(({ documentZib, pathZibs }) =>
        [documentZib, ...pathZibs].some(({ _id }) => _id === source._id),
      );
      const made = own.reduce((sum, { cards }) => sum + cards.length, 0);
      // 3 open sections with 20 cards made leave 45 - 20 = 25. One open section with 20 made would
      // give -5; the floor of 0 keeps that surplus from lowering the share of another source.
      return Math.max(0, CARDS_PER_SECTION * open - made);
    }),
  );
  return expected.reduce((sum, count) => sum + count, 0);
}

/**
 * Whole files that are left out were dropped by the caller; this applies the same rule to single
 * sections, so the section id goes along.
 */
async function wantedSections(source: ZibObject, wishes: readonly ContentWish[]): Promise<LearnPdfSection[]> {
  const state = mergeLearnPdfState(source._id, source);
  const { sections } = await source.getLearningContent();
  return getLearnPdfSectionsInDocumentOrder(state, sections).filter(
    ({ dontWantToLearn, sectionId }) => !isLeftOutWith(wishes, !!dontWantToLearn, source._id, sectionId),
  );
}
