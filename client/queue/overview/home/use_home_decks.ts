import { useEffect, useState } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { deckStatusChanged } from "#client/model/decks/deck_status.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { recentlyPracticedFolders } from "../../practice/controller/deck_practice.ts";
import { flattenAllRowsInTree, type HomeDecks } from "./home_decks.ts";

/** Cards change in bursts, and all decks are counted each time. */
const RECOUNT_DELAY_MS = 3000;
const MOST_RECENT = 12;

export const getFlashcardHomeData = registerHeavyFunction<[knowledgeBaseId: string], HomeDecks>(
  "getFlashcardHomeData",
  {
    mayRepeat: true,
  },
);

export interface DecksOfHome extends HomeDecks {
  /** Those that are named. A deck that has gone since has no note. */
  zibs: ReadonlyMap<string, ZibObject>;
  recent: string[];
}

/** Nothing until they were counted for the first time. */
export function useHomeDecks(): DecksOfHome | undefined {
  const knowledgeBaseId = useReactive(() => currentKnowledgeBaseId(), [], "knowledgeBaseOfHome");
  // Another window, or the heavy worker, may have set up one.
  const exams = useReactive(() => JSON.stringify(coreUserSettings.upcomingExams.get()), [], "examsOfHome");
  const [loaded, setLoaded] = useState<{ knowledgeBaseId: string; decks: DecksOfHome }>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: with other exams the decks are grouped anew
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    const load = async () => {
      const decks = await loadHomeDecks(knowledgeBaseId);
      if (!isOver) setLoaded({ knowledgeBaseId, decks });
    };
    const stopListening = Cards(knowledgeBaseId).ReactiveStore.changes.addListener(() => {
      timer ??= setTimeout(() => {
        timer = undefined;
        void load();
      }, RECOUNT_DELAY_MS);
    });
    // The heavy worker, which tells the decks, has to hear of it first.
    const stopHearingOfDecks = deckStatusChanged.addListener(async () => {
      await waitUntilFinishedAllWriteGuarantees("decksOfHome");
      void load();
    });
    void load();
    return () => {
      isOver = true;
      clearTimeout(timer);
      stopListening();
      stopHearingOfDecks();
    };
  }, [knowledgeBaseId, exams]);
  return loaded?.knowledgeBaseId === knowledgeBaseId ? loaded.decks : undefined;
}

async function loadHomeDecks(knowledgeBaseId: string): Promise<DecksOfHome> {
  const decks = await getFlashcardHomeData(knowledgeBaseId);
  const { active, exams, maintaining, others, paused } = decks;
  const recent = recentlyPracticedFolders.getNonReactive().slice(0, MOST_RECENT);
  const counted = flattenAllRowsInTree([...exams, ...active, ...maintaining]).map(({ zibId }) => zibId);
  const ids = new Set([...counted, ...paused, ...others, ...recent]);
  const zibs = await getZibCollection(knowledgeBaseId).findManyAsync([...ids]);
  return { ...decks, recent, zibs: new Map(zibs.map((zib) => [zib._id, zib])) };
}
