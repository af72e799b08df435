import type { ZibObject } from "#client/model/zib/zib_object.ts";
import {
  BACKWARD_CARD_TYPE,
  type CardDocument,
  type CardFields,
  type CardType,
  FORWARD_CARD_TYPE,
  MasteryLevelKind,
} from "#client/records/card_fields.ts";
import { computeStaleTime } from "#client/records/card_rules.ts";
import { DELETED_AT, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Cards } from "../card/card_collection.ts";
import type { Card } from "../card/card_object.ts";
import { removeCard } from "../card/card_removal.ts";
import {
  cardTypesInZib,
  cardTypesInZibForActiveNextTime,
  cardTypesInZibThatShouldExist,
  hasOnlyEmptyAnswerLines,
  needsInternet,
} from "./card_types.ts";

/** Ids follow from note and type, so that two windows or devices that make a card at the same time make the same one. */
export const cardIdFor = (zibId: string, cardType: CardType): string => `${zibId}.${cardType}`;

/**
 * Makes the cards of a note what its content and settings say: makes missing ones, wakes or rests others, and retires those
 * that the note no longer gives. A card with a history is never removed. Writes nothing where nothing has to change.
 */
export async function ensureCardsExistForZib(zib: ZibObject): Promise<void> {
  // The tests below answer from memory.
  await zib.getSlotThisRepresentsAsync();
  if ((await changesFor(zib)).length === 0) return;
  await withLock(`cardsOfZib:${zib.owner}:${zib._id}`, () =>
    writeGuarantee("ensureCardsExistForZib", async () => {
      const current = zib.refind({ reactive: false });
      if (!current) return;
      for (const { card, type, fields } of await changesFor(current)) {
        if (!fields) {
          await removeCard(card!, { dontAddToUndoRedo: true });
        } else if (card) {
          await card.update(fields, { dontAddToUndoRedo: true });
        } else await insertCard(current, type, fields);
      }
    }),
  );
}

/** The same for many notes of one knowledge base. */
export async function ensureCardsExistForZibs(zibs: readonly ZibObject[]): Promise<void> {
  const changes = await Promise.all(
    zibs.map(async (zib) => (await changesFor(zib)).filter(({ card }) => !card).map(({ type }) => ({ zib, type }))),
  );
  const missing = changes.flat();
  if (missing.length > 0) {
    // Each insert would look its id up in the database for itself, and wait for the one before it.
    const linker = await Cards(missing[0]!.zib.owner).getTinyGraphLinker();
    const ids = missing.map(({ type, zib }) => cardIdFor(zib._id, type));
    const documents = missing.map(({ zib }) => ({ zibId: zib._id }));
    const options = { allowAllocateNumberIds: true };
    await linker?.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(ids, documents, "Present", "mutate", options);
  }
  await Promise.all(zibs.map((zib) => ensureCardsExistForZib(zib)));
}

/** The cards of a note in any state, also of types that it no longer gives. */
export async function allCardsOf(zib: ZibObject): Promise<Card[]> {
  const graph = await zib.getTinyGraphAsync();
  return Cards(zib.owner).findManyFromNumberIdsAsync(graph.cardNumberIdsInZib(zib[X_NUMBER_ID] ?? 0));
}

interface CardChange {
  type: CardType;
  /** Nothing while the card has to be made. */
  card?: Card;
  /** Nothing when the card has to go. */
  fields?: Partial<CardFields>;
}

async function changesFor(zib: ZibObject): Promise<CardChange[]> {
  const cards = await allCardsOf(zib);
  const existing = cardTypesInZibThatShouldExist(zib);
  const active = new Set(cardTypesInZibForActiveNextTime(zib));
  // One that only its surroundings keep from being asked rests until they change: the notes in them hear nothing of that.
  const ignored = { ignorePausing: true, ignoreEditLater: true, ignoreDisabledAbove: true };
  const enabled = cardTypesInZib(zib, ignored);
  const worksOffline = !needsInternet(zib);
  const changes: CardChange[] = [];

  // A type that was never switched on gets no card: most notes are asked in one direction only.
  const missing = enabled.filter((type) => !cards.some((card) => card.cardType === type));
  const isUnanswered = missing.length > 0 && (await hasOnlyEmptyAnswerLines(zib));
  for (const type of missing) {
    if (isUnanswered && (type === FORWARD_CARD_TYPE || type === BACKWARD_CARD_TYPE)) continue;
    const now = currentTimeMs();
    const activeNextTime = active.has(type) ? now : null;
    const fields = { nextTime: now, activeNextTime, offlineActiveNextTime: worksOffline ? activeNextTime : null };
    changes.push({ type, fields });
  }
  const seen = new Set<CardType>();
  // A merge can bring two cards of one type. The one that was practised more goes on, unless it rests since its answer was removed.
  const isInUse = ({ h, noLongerNeeded }: Card) => !!h?.length && !noLongerNeeded;
  const order = (one: Card, other: Card) =>
    Number(isInUse(other)) - Number(isInUse(one)) || (other.h?.length ?? 0) - (one.h?.length ?? 0);
  for (const card of cards.toSorted(order)) {
    const type = card.cardType;
    const isWanted = existing.includes(type) && !seen.has(type);
    seen.add(type);
    if (!isWanted && !card.h?.length) {
      changes.push({ type, card });
      continue;
    }
    const activeNextTime = isWanted && active.has(type) ? card.nextTime : null;
    const fields = {
      activeNextTime,
      offlineActiveNextTime: worksOffline ? activeNextTime : null,
      noLongerNeeded: !isWanted,
    };
    const differing = Object.entries(fields).filter(([key, value]) => {
      return (card[key as keyof typeof fields] || null) !== (value || null);
    });
    if (differing.length > 0) changes.push({ type, card, fields: Object.fromEntries(differing) });
  }
  return changes;
}

async function insertCard(zib: ZibObject, cardType: CardType, fields: Partial<CardFields>): Promise<void> {
  const collection = Cards(zib.owner);
  const id = cardIdFor(zib._id, cardType);
  // After a merge the card of that id may belong to another note.
  const graph = zib.getTinyGraph();
  const numberId = await graph.cardIdToNumberIdMapper.getPresentNumberIdAsync(id);
  const isTaken = numberId !== undefined && graph.cardHasPresentLinkedZib(numberId);
  const answered = isTaken ? undefined : await removedWithAnswers(zib, id);
  if (answered?.zibId === zib._id) {
    const { nextTime } = answered;
    const activeNextTime = fields.activeNextTime && nextTime;
    const offlineActiveNextTime = fields.offlineActiveNextTime && nextTime;
    const card = { ...answered, activeNextTime, offlineActiveNextTime, noLongerNeeded: false };
    await collection.insert(card, { dontAddToUndoRedo: true });
    return;
  }
  const isMarked = zib.is_or_was_need_to_learn_card;
  const toLearn = isMarked && (await (await import("../card/need_to_learn.ts")).learningOfNewCard(zib));
  const card: Partial<CardFields> = {
    // One that has left with another note comes back with it.
    ...(isTaken || answered ? {} : { _id: id }),
    ...fields,
    zibId: zib._id,
    cardType,
    createdAt: currentTimeMs(),
    h: [],
    mastery: MasteryLevelKind.New,
    staleTime: computeStaleTime(fields.nextTime!, undefined),
    notYetLearned: false,
    ...toLearn,
  };
  await collection.insert(card, { dontAddToUndoRedo: true });
}

/**
 * Cards with answers only ever go with their note. If that is this one, it has come back: another device, which had not heard of its
 * removal, has written on in it.
 */
async function removedWithAnswers(zib: ZibObject, cardId: string): Promise<CardDocument | undefined> {
  const [removed] = (await Cards(zib.owner).recallRemovals?.([cardId])) ?? [];
  if (!removed?.h?.length) return undefined;
  const { [DELETED_AT]: _deletedAt, [X_NUMBER_ID]: _numberId, ...fields } = removed as CardDocument;
  return fields as CardDocument;
}
