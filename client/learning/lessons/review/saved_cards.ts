import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LessonCardCluster } from "#client/records/lessons/lesson.ts";
import type { SavedLessonCard } from "#client/records/lessons/lesson_zib.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__ as makeCardsOfNewLines } from "#client/storage/locks/consumer_jobs.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { waitForWorkerWrites } from "#client/storage/worker/wait_for_worker_writes.ts";
import { resolveLearningSourceFileParent } from "../../plan/source_text/notes_of_source.ts";
import { learnPdfPageGetSectionById, learnPdfPageSetSectionDidFlashcards } from "../../plan/state/plan_sections.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { checkClusterTitleGivesAway } from "./card_names.ts";
import { titleGivesAway } from "./kept_clusters.ts";

const { INTERACTIVE_LEARN_SAVED_CARD: MARK, KEY, VALUE } = ZibFieldKeys;
const { AIGeneratedFlashcardSection, CardCluster, DisableCards } = BuiltInPowerupCode;
/** The lesson writes them by itself: Ctrl+Z is for what somebody has typed. */
const unseen = { dontAddToUndoRedo: true };
const LONGEST_NAMING_MS = 5000;

/** How the names of kept figures begin. */
export const LESSON_FIGURE = "image-occlusion";

const clusterNodeId = (generationId: string, blockId: string) => `cluster:${generationId}:${blockId}`;
const questionNodeId = (generationId: string, blockId: string, index: number) =>
  `question:${generationId}:${blockId}:${index}`;

/**
 * Keeps the cards of a lesson as notes, in the deck of its section: one line for each slide, its questions below. What is there already
 * is not made again, also after a kill or by a second window; it is asked again if `removeLessonCards` has switched it off. Cards of an
 * earlier lesson go, unless somebody has practised or edited them.
 */
export async function saveLessonCards(
  source: LessonSource,
  generationId: string,
  clusters: readonly LessonCardCluster[],
): Promise<void> {
  if (clusters.length === 0) return;
  // A model may take its time: nobody waits for it within the write.
  const named = await Promise.all(clusters.map(async (cluster) => ({ cluster, name: await nameFor(source, cluster) })));
  await changeDeck(source, async (deck, lines) => {
    for (const { cluster, name } of named) {
      const nodeId = clusterNodeId(generationId, cluster.blockId);
      const saved = lines.find((line) => line[MARK]?.nodeId === nodeId);
      if (!saved?.[MARK]?.complete) await saveCluster(source, deck, generationId, { ...cluster, title: name }, saved);
      if (saved?.hasPowerup(DisableCards)) {
        await writeGuarantee("enableLessonCard", { pauseUndoRedo: true }, () =>
          saved.removePowerupByCode(DisableCards),
        );
      }
    }
    await removeStale(lines, source.section.sectionId, generationId);
  });
}

/** Takes back cards that the student doesn't want after all. Those that somebody has practised or edited stay, and are switched off. */
export async function removeLessonCards(
  source: LessonSource,
  generationId: string,
  blockIds: readonly string[],
): Promise<void> {
  const nodeIds = blockIds.map((blockId) => clusterNodeId(generationId, blockId));
  await changeDeck(source, async (_, lines) => {
    for (const line of lines) {
      if (!nodeIds.includes(line[MARK]?.nodeId ?? "")) continue;
      if (await isUntouched(line)) await removeCard(line);
      else
        await writeGuarantee("disableLessonCard", { pauseUndoRedo: true }, () => line.addPowerupByCode(DisableCards));
    }
  });
}

const removeCard = (line: ZibObject) =>
  writeGuarantee("removeStaleLessonCard", { pauseUndoRedo: true }, () =>
    line.remove(RemoveReason.INTERACTIVE_LEARN_STALE_CARDS),
  );

/** Changes the deck of the section, which is made where there is none. Only one at a time does, in all windows. */
export async function changeDeck(
  source: LessonSource,
  change: (deck: ZibObject, lines: readonly ZibObject[]) => Promise<void>,
): Promise<void> {
  await navigator.locks.request(`lessonCards.${source.section.sectionId}`, async () => {
    await waitForWorkerWrites();
    const deck = (await findDeck(source)) ?? (await makeDeck(source));
    await change(deck, await deck.childrenZibAsync());
    await waitUntilFinishedAllWriteGuarantees("saveLessonCards");
  });
  await makeCardsOfNewLines(source.zib.owner);
}

/** That of the section where its own tells the answer. A bad line must not keep the cards from the notes. */
async function nameFor(source: LessonSource, cluster: LessonCardCluster): Promise<string> {
  const asked = orAfter(LONGEST_NAMING_MS, checkClusterTitleGivesAway(source, cluster));
  const isHidden = (await asked) ?? titleGivesAway(cluster);
  return isHidden ? source.section.title : cluster.title;
}

/** The note of one question, once it is there. */
export async function findSavedClusterQuestionZib(
  source: LessonSource,
  generationId: string,
  blockId: string,
  index: number,
): Promise<ZibObject | undefined> {
  const lines = (await (await findDeck(source))?.childrenZibAsync()) ?? [];
  const cluster = lines.find((line) => line[MARK]?.nodeId === clusterNodeId(generationId, blockId));
  const questions = (await cluster?.childrenZibAsync()) ?? [];
  return questions.find((zib) => zib[MARK]?.nodeId === questionNodeId(generationId, blockId, index));
}

export async function findDeck({ zib, section }: LessonSource): Promise<ZibObject | undefined> {
  const stored = await learnPdfPageGetSectionById(zib._id, section.sectionId);
  return getZibCollection(zib.owner).findOneAsync(stored?.flashcardsDocZibId);
}

/** Among the notes on the source, where it has some. */
async function makeDeck({ zib, section }: LessonSource): Promise<ZibObject> {
  const { parentZib: notes } = await resolveLearningSourceFileParent({ parentZib: zib });
  const deck = await writeGuarantee("makeLessonDeck", { pauseUndoRedo: true }, async () => {
    const made = await createChildZib(
      notes,
      {
        [KEY]: [translate("Flashcards for {{title}}", { title: section.title })],
        [ZibFieldKeys.APPLIED_POWERUPS]: { [AIGeneratedFlashcardSection]: { v: true } },
      },
      undefined,
      unseen,
    );
    await made.setIsDocument(true);
    return made;
  });
  await learnPdfPageSetSectionDidFlashcards(zib._id, section.sectionId, deck._id);
  return deck;
}

async function saveCluster(
  { section }: LessonSource,
  deck: ZibObject,
  generationId: string,
  cluster: LessonCardCluster,
  begun: ZibObject | undefined,
): Promise<void> {
  const { blockId, title, questions } = cluster;
  const { sectionId } = section;
  const mark: SavedLessonCard = { sectionId, nodeId: clusterNodeId(generationId, blockId), cluster: true };
  await writeGuarantee("saveLessonCard", { pauseUndoRedo: true }, async () => {
    const zib =
      begun ??
      (await createChildZib(
        deck,
        {
          [KEY]: richTextOfReply(title),
          [ZibFieldKeys.APPLIED_POWERUPS]: { [CardCluster]: { v: true } },
          [MARK]: mark,
        },
        undefined,
        unseen,
      ));
    const before = await zib.childrenZibAsync();
    for (const [index, { question, answer }] of questions.entries()) {
      const nodeId = questionNodeId(generationId, blockId, index);
      if (before.some((child) => child[MARK]?.nodeId === nodeId)) continue;
      const texts = { [KEY]: richTextOfReply(question), [VALUE]: richTextOfReply(answer) };
      await createChildZib(zib, { ...texts, [MARK]: { sectionId, nodeId, complete: true } }, undefined, unseen);
    }
    const generatedContentHash = await contentHashOf(zib);
    await zib.update({ [MARK]: { ...mark, generatedContentHash, complete: true } }, unseen);
  });
}

/** Changes with every word of the note and of all below it. */
export async function contentHashOf(zib: ZibObject): Promise<string> {
  const all = [zib, ...(await zib.allDescendantsAsync())];
  return murmurHash3(JSON.stringify(all.map((each) => [each[KEY], each[VALUE]]))).toString(36);
}

async function removeStale(lines: readonly ZibObject[], sectionId: string, generationId: string): Promise<void> {
  for (const line of lines) {
    const { nodeId = "", sectionId: ofSection } = line[MARK] ?? {};
    const [kind, generation] = nodeId.split(":");
    const isOfLesson = kind === "cluster" || kind === LESSON_FIGURE;
    const isOlder = isOfLesson && ofSection === sectionId && generation !== generationId;
    if (isOlder && (await isUntouched(line))) await removeCard(line);
  }
}

/** Nobody has edited it, or answered one of its cards. */
async function isUntouched(line: ZibObject): Promise<boolean> {
  if (line[MARK]?.generatedContentHash !== (await contentHashOf(line))) return false;
  const notes = [line, ...(await line.allDescendantsAsync())];
  const cards = await Promise.all(notes.map((note) => note.getCards({ includeDisabled: true })));
  return cards.flat().every(({ history }) => history.length === 0);
}
