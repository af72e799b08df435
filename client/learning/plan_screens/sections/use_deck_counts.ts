import { useEffect, useState } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";

export interface DeckCardCounts {
  due: number;
  total: number;
}

/** Answers come one after the other. */
const RECOUNT_DELAY_MS = 500;

/** Of the cards of a section. Nothing until they are counted; then it follows answers and edits. */
export function useDeckCounts(knowledgeBaseId: string, deckId: string | undefined): DeckCardCounts | undefined {
  const [changes, setChanges] = useState(0);
  useEffect(() => {
    if (!deckId) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stopListening = Cards(knowledgeBaseId).ReactiveStore.changes.addListener(() => {
      clearTimeout(timer);
      timer = setTimeout(() => setChanges((count) => count + 1), RECOUNT_DELAY_MS);
    });
    return () => {
      clearTimeout(timer);
      stopListening();
    };
  }, [knowledgeBaseId, deckId]);
  const counted = useAsync(async () => {
    const deck = await getZibCollection(knowledgeBaseId).findOneAsync(deckId);
    if (!deck) return { deckId, due: 0, total: 0 };
    const count = (onlyDueCards: boolean) => deck.allCardIdsInDeck({ onlyDueCards, includeNeedToLearnCards: true });
    const [all, due] = await Promise.all([count(false), count(true)]);
    // In a paused folder all of them rest.
    const total = all.length || (await deck.countOfActiveCardsInDeckFromTinyGraphIncludePausedCards());
    return { deckId, due: due.length, total };
  }, [knowledgeBaseId, deckId, changes]);
  // The counts of another deck stay until the new ones come.
  return deckId && counted?.deckId === deckId ? counted : undefined;
}
