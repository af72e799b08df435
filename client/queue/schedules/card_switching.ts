/*
 * Switches chosen cards off or on by changing the notes they belong to. Both exported actions
 * first turn card number ids into per-note groups with notesOf, then write inside writeGuarantee,
 * and finally wait in untilCardsFollow for the queued jobs, with a loading popup over the slow
 * steps. A note has one switch for all its cards, the FORGET field, and one per card type.
 * Enabling has more to settle before it writes, because clearing FORGET can wake cards that were
 * not chosen.
 */
import { Cards } from "#client/cards/card/card_collection.ts";
import type { Card } from "#client/cards/card/card_object.ts";
import { clozesBackOn } from "#client/model/card_settings/clozes_back_on.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { toast } from "#client/ui/popups/toast.ts";

const { FORGET } = ZibFieldKeys;

/** The chosen cards of one note. */
interface NoteOfCards {
  zib: ZibObject;
  types: string[];
  /** All that the note has. */
  areAll: boolean;
}

/** A note of which all cards are chosen is switched off as a whole: cards that it gets later are off too. */
export async function disableSelectedCards(knowledgeBaseId: string, cards: readonly number[]): Promise<void> {
  await runWithLoadingSpinnerPopup(translate("Disabling Cards"), async () => {
    const notes = await notesOf(knowledgeBaseId, cards);
    await writeGuarantee("disableSelectedCards", async () => {
      for (const { zib, types, areAll } of notes) {
        // A note with forward and backward cards gets just FORGET when both are chosen. When
        // forward alone is chosen, that type is switched off and the note's own switch stays
        // untouched.
        if (areAll) await zib.update({ [FORGET]: true });
        else for (const type of types) await zib.setEnableCardType(type, false);
      }
    });
    await untilCardsFollow("disableSelectedCards");
  });
}

/** Asks before it writes: nothing may wait for a person inside a write. */
export async function enableSelectedCards(knowledgeBaseId: string, cards: readonly number[]): Promise<void> {
  const title = translate("Enabling Cards");
  const notes = await runWithLoadingSpinnerPopup(title, () => notesOf(knowledgeBaseId, cards));
  // Notes under this powerup are left out of the write altogether, since their own switches would
  // not lift it. They count towards the warning at the end.
  const isOffAbove = ({ zib }: NoteOfCards) => zib.hasRecursivePowerup(BuiltInPowerupCode.DisableCards);
  const possible = notes.filter((note) => !isOffAbove(note));
  // Clearing FORGET brings back the whole note, so the question is needed just where some of its
  // cards were not chosen.
  const partly = possible.filter(({ zib, areAll }) => zib[FORGET] && !areAll);
  // Declining ends the entire action, including for notes that needed no question.
  if (partly.length > 0 && !(await mayEnableWhole(partly))) return;
  await runWithLoadingSpinnerPopup(title, async () => {
    await writeGuarantee("enableSelectedCards", async () => {
      for (const { zib, types } of possible) {
        // The switch of the whole note is cleared before the single types are set, and the fields
        // from clozesBackOn go into the same update.
        if (zib[FORGET]) await zib.update({ [FORGET]: false, ...clozesBackOn(zib) });
        for (const type of types) await zib.setEnableCardType(type, true);
      }
    });
    await untilCardsFollow("enableSelectedCards");
  });
  // With three notes of which one is blocked, two are enabled and the warning follows. If all are
  // blocked, the loop has nothing to write and the warning still appears.
  if (possible.length < notes.length)
    toast.warning(translate("Some cards are disabled by a folder above. Enable them there first."));
}

function mayEnableWhole(notes: readonly NoteOfCards[]): Promise<boolean> {
  const lines = notes.length;
  const text =
    lines === 1
      ? translate("All cards of its line are disabled. Do you want to enable the whole line?")
      : translate("{{lines, number}} lines are disabled as a whole. Do you want to enable them?", { lines });
  return confirmUser(text, { title: translate("Enable cards?"), acceptButtonLabel: translate("Enable") });
}

async function notesOf(knowledgeBaseId: string, cards: readonly number[]): Promise<NoteOfCards[]> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const chosen = await Cards(knowledgeBaseId).findManyFromNumberIdsAsync([...cards]);
  const byNote = new LazyKeyedMap<string, Card[]>(() => []);
  // Cards no longer needed are dropped here, so a note chosen solely through such cards never
  // enters the map. The map makes an empty list on the first get of a key.
  for (const card of chosen) if (!card.noLongerNeeded) byNote.get(card.zibId).push(card);
  const zibs = await getZibCollection(knowledgeBaseId).findManyAsync([...byNote.entries()].map(([id]) => id));
  return Promise.all(
    zibs.map(async (zib) => {
      const types = typesOf(byNote.get(zib._id));
      // A note without a cached number id throws, which rejects the whole lookup before anything
      // is written.
      const own = graph.cardNumberIdsInZib(graph.zibIdToNumberIdMapper.getNumberIdFromCacheOrThrow(zib._id, "cards"));
      const all = typesOf(await Cards(knowledgeBaseId).findManyFromNumberIdsAsync(own));
      // Compared by type: chosen [forward] against own [forward, backward] gives false.
      return { zib, types, areAll: all.every((type) => types.includes(type)) };
    }),
  );
}

const typesOf = (cards: readonly Card[]) => [
  ...new Set(cards.filter((card) => !card.noLongerNeeded).map((card) => card.cardType)),
];

/** The cards themselves rest and wake behind what their notes say. */
export async function untilCardsFollow(name: string): Promise<void> {
  await flushAllBackgroundJobs(name);
  await waitUntilFinishedAllConsumerJobs();
}
