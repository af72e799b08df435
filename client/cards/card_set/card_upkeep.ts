import { whenZibsMerge } from "#client/model/merging/merging.ts";
import { beforeZibsAreRemoved } from "#client/model/removal/removal.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { registerConsumer } from "#client/storage/locks/consumer_runner.ts";
import { Cards } from "../card/card_collection.ts";
import { removeCard } from "../card/card_removal.ts";
import { allCardsOf, ensureCardsExistForZibs } from "./ensure_cards.ts";

const { Deck, DisableCards, MultiLineCard } = BuiltInPowerupCode;

/**
 * Keeps the cards of all notes up to date: a second or two after a note was written, where the database is written. So a
 * card is made whichever way its note came about, and also when the application was killed meanwhile.
 */
export function keepCardsUpToDate(): void {
  registerConsumer({
    topic: "cardsOfNotes",
    collectionName: "quanta",
    async run({ knowledgeBaseId, ids }) {
      const changed = await getZibCollection(knowledgeBaseId).findManyAsync(ids, { reactive: false });
      const concerned = new Map(changed.map((zib) => [zib._id, zib]));
      for (const zib of changed) {
        for (const other of await othersConcernedBy(zib)) concerned.set(other._id, other);
      }
      await ensureCardsExistForZibs([...concerned.values()]);
    },
  });

  beforeZibsAreRemoved(async (removed) => {
    const cards = (await Promise.all(removed.map(allCardsOf))).flat();
    await Promise.all(cards.map((card) => removeCard(card)));
  });

  whenZibsMerge(async (survivor, merged) => {
    const cards = (await Promise.all(merged.map(allCardsOf))).flat();
    for (const card of cards) await card.update({ zibId: survivor._id });
    const areToBeLearned = cards.some((card) => card.notYetLearned);
    if (areToBeLearned && !survivor.is_or_was_need_to_learn_card) {
      await survivor.update({ is_or_was_need_to_learn_card: true });
    }
  });
}

/** Which cards a deck, or a switch for everything below a Zib, rested when it was last seen. */
const seenRestOf = new Map<string, string>();

async function othersConcernedBy(zib: ZibObject): Promise<ZibObject[]> {
  const powerups = zib.applied_powerups ?? {};
  // A powerup that was taken off stays here as an entry.
  const parent = MultiLineCard in powerups ? await zib.parentZibAsync({ reactive: false }) : undefined;
  const others = parent ? [parent] : [];
  if (!(Deck in powerups) && !(DisableCards in powerups)) return others;
  // A deck is also written with each answer, for its counts.
  const rest = `${zib.getPowerupProperty(Deck, PowerupSlotCodes.Deck.Status)}.${zib.hasPowerup(DisableCards)}`;
  if (seenRestOf.get(zib._id) === rest) return others;
  seenRestOf.set(zib._id, rest);
  return [...others, ...(await zibsWithCardsBelow(zib))];
}

async function zibsWithCardsBelow(zib: ZibObject): Promise<ZibObject[]> {
  const graph = await zib.getTinyGraphAsync();
  const now = Date.now();
  const cardIds = await graph.getCardsInDeck(zib[X_NUMBER_ID]!, false, true, now, now / 1000, {
    includeDisabled: true,
  });
  const cards = await Cards(zib.owner).findManyAsync(cardIds.filter((id) => id !== undefined));
  return getZibCollection(zib.owner).findManyAsync([...new Set(cards.map((card) => card.zibId))]);
}
