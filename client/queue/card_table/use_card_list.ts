/*
 * Loads the cards of a table at once, and again a second after the last change to the cards. Each
 * load aborts the one before it, and its own signal keeps a late result from overwriting a newer
 * one.
 */
import { useEffect, useState } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { CardTableFilter } from "#client/settings/fast_session.ts";
import { type CardList, type CardTableSort, loadCardTableCards } from "./card_list.ts";

/** Cards come and go in bursts, while somebody writes or practises. */
const RELOAD_DELAY_MS = 1000;

/** The list as it stands now. While the next one is made, the last one stays. */
export function useCardList(
  knowledgeBaseId: string,
  filter: CardTableFilter,
  sort: CardTableSort | undefined,
): { list?: CardList; isLoading: boolean } {
  const [list, setList] = useState<CardList>();
  const [isLoading, setLoading] = useState(true);

  // Filter and sort are compared by identity. An object made anew on each render would restart the
  // loading each time.
  useEffect(() => {
    let running: AbortController | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const load = async () => {
      running?.abort();
      const { signal } = (running = new AbortController());
      setLoading(true);
      // Shows what has been found so far, before the load is complete.
      const onFound = (found: CardList) => signal.aborted || setList(found);
      try {
        const loaded = await loadCardTableCards({ knowledgeBaseId, filter, sort, signal, onFound });
        if (loaded && !signal.aborted) setList(loaded);
      } catch (error) {
        captureException(error);
      } finally {
        // An aborted load leaves the flag alone, as its successor may still be running.
        if (!signal.aborted) setLoading(false);
      }
    };
    const stopListening = Cards(knowledgeBaseId).ReactiveStore.changes.addListener(() => {
      // Changes at 0, 400 and 900 ms lead to a single load at 1900 ms.
      clearTimeout(timer);
      timer = setTimeout(load, RELOAD_DELAY_MS);
    });
    void load();
    return () => {
      running?.abort();
      clearTimeout(timer);
      stopListening();
    };
  }, [knowledgeBaseId, filter, sort]);
  return { list, isLoading };
}
