import { conceptGroupsOf, type GeneratedCardItem, getCardTargetRange } from "#client/ai/cards/generated_cards.ts";
import { enablePrunedCards } from "#client/ai/cards/pruned_cards.ts";
import { saveGeneratedCards } from "#client/ai/cards/save_cards.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { pages } from "#client/model/decks/needs.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib, idForOnly } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { derivedId } from "#client/storage/ids/document_id.ts";
import { tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__ as makeCardsOfNewLines } from "#client/storage/locks/consumer_jobs.ts";
import { openAfterWait } from "#client/ui/popups/after_wait.ts";
import { learningPlace } from "../needs.ts";
import { numberedOutlineOfWantedTopics, outlineOfWantedTopics } from "../plan/pipeline/key_topics.ts";
import { runLearningPrompt } from "../plan/pipeline/learning_prompt.ts";
import { resolveLearningSourceFileParent } from "../plan/source_text/notes_of_source.ts";
import {
  changeSection,
  learnPdfPageGetSectionById,
  learnPdfPageSetSectionDidFlashcards,
} from "../plan/state/plan_sections.ts";
import { learnPdfPageGetState } from "../plan/state/source_state.ts";
import { listOutlineBullets } from "../plan/state/topic_tree.ts";

const { AIGeneratedFlashcardSection } = BuiltInPowerupCode;

/** While cards are written, by section. Whoever asks again meanwhile waits for the same ones. */
const runsBySection = new ReactiveMap<string, Promise<ZibObject | undefined>>("learnPdfCardRuns");

/** Reactive. */
export const areCardsBeingWritten = (sectionId: string): boolean => runsBySection.has(sectionId);

/** Opens the cards of a section for practice. They are written first where there are none. */
export async function runLearnPdfFlashcardsForSection({
  source,
  section,
  shouldOpenFlashcardQueue = true,
  onOpened,
}: {
  source: ZibObject;
  section: Pick<LearnPdfSection, "sectionId">;
  shouldOpenFlashcardQueue?: boolean;
  /** Practice has begun. */
  onOpened?(): Promise<void>;
}): Promise<ZibObject | undefined> {
  const visit = pages().visit();
  const known = await findDeck(source, section.sectionId);
  if (known) offerDiagramCards(source, section.sectionId, known);
  const deck = known ?? (await writeOnce(source, section.sectionId));
  if (deck && shouldOpenFlashcardQueue) await practiseDeckAfterWait(deck, visit, onOpened);
  return deck;
}

/** `visit`: where the user asked for it. */
export const practiseDeckAfterWait = (deck: ZibObject, visit: object, onOpened?: () => Promise<void>): Promise<void> =>
  practiseAfterWait(visit, async () => {
    await practiseDeck(deck);
    await onOpened?.();
  });

/** They take so long that people look away. */
export const practiseAfterWait = (visit: object, practise: () => Promise<void> | void): Promise<void> =>
  openAfterWait(visit, practise, {
    text: translate("Your flashcards are ready."),
    label: translate("Practice"),
    autoClose: false,
  });

/** What is due, or everything when nothing is. Whoever asks for the deck learns now what an exam's plan would bring later. */
async function practiseDeck(deck: ZibObject): Promise<void> {
  const due = await deck.allCardsInDeck({ onlyDueCards: true, includeNeedToLearnCards: true });
  learningPlace().hideUntilBack();
  if (due.some((card) => card.notYetLearned)) {
    const cardIds = due.map(({ _id }) => _id);
    openFilteredQueue(cardIds, deck.owner, { all: true });
  } else if (due.length > 0) deck.practiceWithSRS();
  else deck.practiceAll();
}

async function findDeck(source: ZibObject, sectionId: string): Promise<ZibObject | undefined> {
  const section = await learnPdfPageGetSectionById(source._id, sectionId);
  const isKnown = section?.flashcardsDocZibId !== undefined;
  const deckId = isKnown ? section.flashcardsDocZibId : await derivedId(nameOfDeck(sectionId));
  const deck = await getZibCollection(source.owner).findOneAsync(deckId);
  if (!deck || !(await hasCards(deck))) return undefined;
  // The window was closed just when the cards were there: without this they would be written a second time.
  if (!isKnown) await learnPdfPageSetSectionDidFlashcards(source._id, sectionId, deck._id);
  return deck;
}

/** Also those that rest in a paused folder. */
const hasCards = async (deck: ZibObject) =>
  (await deck.allCardIdsInDeck({ includeNeedToLearnCards: true })).length > 0 ||
  (await deck.countOfActiveCardsInDeckFromTinyGraphIncludePausedCards()) > 0;

/** The first deck of a section has an id that follows from this. */
const nameOfDeck = (sectionId: string) => `learnPdfCards.${sectionId}`;

function writeOnce(source: ZibObject, sectionId: string): Promise<ZibObject | undefined> {
  const running = runsBySection.getNonReactive(sectionId);
  if (running) return running;
  // Another window may be at it. What it has made is found then.
  const run = navigator.locks
    .request(`learnPdfCards.${sectionId}`, async () => {
      return (await findDeck(source, sectionId)) ?? (await write(source, sectionId));
    })
    .finally(() => runsBySection.delete(sectionId));
  runsBySection.set(sectionId, run);
  return run;
}

async function write(source: ZibObject, sectionId: string): Promise<ZibObject | undefined> {
  const section = await learnPdfPageGetSectionById(source._id, sectionId);
  if (!section) return undefined;
  const input = numberedOutlineOfWantedTopics(section);
  const bullets = listOutlineBullets(outlineOfWantedTopics(section));
  const [minCardTarget, maxCardTarget] = getCardTargetRange("balanced", bullets.length);
  const { output, wasCut } = await runLearningPrompt(source, {
    promptName: "learn_pdf_generate_flashcards",
    promptVersion: 1,
    args: {
      input,
      // Each of these becomes one line, which names the bullets that it was made of.
      enableQuestionAnswer: true,
      enableMultilineCard: true,
      enableCloze: true,
      enableConcept: false,
      enableDescriptor: false,
      levelOfDetail: "balanced",
      minCardTarget,
      maxCardTarget,
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
      includeCitations: true,
      customInstructions: "",
    },
    errorHandlers: {},
    dontReadCache: (await learnPdfPageGetState(source._id))?.bypassAiCacheAfterRegeneration,
  });
  const written = conceptGroupsOf(output, { isWhole: !wasCut }).flatMap(({ concept, flashcards }) =>
    flashcards
      .filter(({ type }) => type === "question_answer" || type === "multiline" || type === "cloze")
      .map((card): GeneratedCardItem => ({ concept, card, sectionIndex: "1", sectionTitle: "" })),
  );
  const ratedAs = (priority: string) => written.filter(({ card }) => card.priority === priority);
  const notUseful = ratedAs("BAD_NOT_EXTREMELY_USEFUL");
  const notForMemory = ratedAs("BAD_DOESNT_NEED_MEMORY");
  const good = written.filter((item) => !notUseful.includes(item) && !notForMemory.includes(item));
  // Less useful cards are better than none.
  const cards = [good, notUseful, notForMemory].find((list) => list.length > 0);
  if (!cards) throw new Error(translate("AI has written no flashcards for this section."));

  const keptBack = (list: typeof written) => (list === cards ? [] : list);
  // As lessons do: one may have begun the deck meanwhile, and the section knows only one.
  const deck = await navigator.locks.request(`lessonCards.${sectionId}`, async () => {
    await makeCardsOfNewLines(source.owner);
    const saved = await saveDeck(source, section, cards, await findDeck(source, sectionId));
    await changeSection(source._id, sectionId, (old) => ({
      ...old,
      flashcardsDocZibId: saved._id,
      progress: { ...old.progress, didFlashcards: true },
      storedPrunedFlashcards: {
        badNotExtremelyUsefulCards: keptBack(notUseful),
        badDoesntNeedMemoryCards: keptBack(notForMemory),
      },
    }));
    return saved;
  });
  await makeCardsOfNewLines(source.owner);
  offerDiagramCards(source, sectionId, deck, { isNew: true });
  return deck;
}

/** Nobody waits for it. */
function offerDiagramCards(source: ZibObject, sectionId: string, { _id }: ZibObject, { isNew = false } = {}): void {
  import("../lessons/review/quick_occlusions.ts")
    .then(({ offerQuickPdfOcclusions }) => offerQuickPdfOcclusions(source, sectionId, _id, { isNew }))
    .catch((error) => failures().report(error, "Quick diagram cards failed"));
}

/** Adds cards that were kept back when those of the section were written. Answers how many, and nothing when none are left. */
export function addExtraCards(source: ZibObject, sectionId: string): Promise<number | undefined> {
  return navigator.locks.request(`learnPdfCards.${sectionId}`, async () => {
    const section = await learnPdfPageGetSectionById(source._id, sectionId);
    const deck = await getZibCollection(source.owner).findOneAsync(section?.flashcardsDocZibId);
    const enabled = deck && (await enablePrunedCards(section?.storedPrunedFlashcards, deck));
    if (!enabled) return undefined;
    const { badDoesntNeedMemoryCards = [], badNotExtremelyUsefulCards = [] } = enabled.stored;
    await changeSection(source._id, sectionId, (old) => ({
      ...old,
      storedPrunedFlashcards: {
        badDoesntNeedMemoryCards: [...badDoesntNeedMemoryCards],
        badNotExtremelyUsefulCards: [...badNotExtremelyUsefulCards],
      },
    }));
    await makeCardsOfNewLines(source.owner);
    return enabled.enabledCardsCount;
  });
}

/**
 * In the deck that is there, else in a document of its own among the notes on the source. It may come a minute after the press: the next
 * undo is for what was written since.
 */
async function saveDeck(
  source: ZibObject,
  { sectionId, title }: LearnPdfSection,
  cards: readonly GeneratedCardItem[],
  begun: ZibObject | undefined,
): Promise<ZibObject> {
  const { parentZib: notes } = await resolveLearningSourceFileParent({ parentZib: source });
  const id = await idForOnly(source.owner, nameOfDeck(sectionId));
  const { result } = await undoHistory.apart("saveLearnPdfCards", async () => {
    const deck =
      begun ??
      (await createChildZib(notes, {
        ...id,
        [ZibFieldKeys.KEY]: [translate("Flashcards for {{title}}", { title })],
        [ZibFieldKeys.APPLIED_POWERUPS]: { [AIGeneratedFlashcardSection]: { v: true } },
      }));
    if (!begun) await deck.setIsDocument(true);
    const lines = await saveGeneratedCards(cards, { parent: deck });
    for (const [index, line] of lines.entries()) {
      const outlineBulletNumbers = (cards[index]!.card.citation?.match(/\d+/g) ?? []).map(Number);
      await line.update({ [ZibFieldKeys.LEARN_PDF_SOURCE_INFO]: { pdfId: source._id, outlineBulletNumbers } });
    }
    return deck;
  });
  return result;
}
