/*
 * Keeps a list of cards in step with a filter, a sort order and changes to the cards themselves.
 * One hook finds the cards and the other sorts what was found, each aborting its running work when
 * its input changes. Filter and sort are compared by identity, so callers must pass the same
 * object until something really changes.
 */
import { useEffect, useState } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { CardTableFilter } from "#client/settings/fast_session.ts";
import { type CardList, type CardTableSort, loadCardTableCards, sortCards } from "./card_list.ts";

/** Cards come and go in bursts, while somebody writes or practises. */
const RELOAD_DELAY_MS = 1000;

/** The list as it stands now. While the next one is made, the last one stays. */
export function useCardList(
  knowledgeBaseId: string,
  filter: CardTableFilter,
  sort: CardTableSort | undefined,
): { list?: CardList; isLoading: boolean } {
  const { found, isLoading } = useFoundCards(knowledgeBaseId, filter);
  const [sorted, setSorted] = useState<{ list: CardList; found: CardList; sort: CardTableSort }>();

  useEffect(() => {
    if (!found || !sort) return;
    const running = new AbortController();
    sortCards(knowledgeBaseId, found, sort, running.signal).then(
      (list) => list && setSorted({ list, found, sort }),
      captureException,
    );
    return () => running.abort();
  }, [knowledgeBaseId, found, sort]);

  if (!sort || !found) return { list: found, isLoading };
  // A sorted list is current only if it was made from this very found list and this sort. Until
  // then the earlier one is shown and isLoading is true.
  const isSorted = sorted?.found === found && sorted.sort === sort;
  return { list: sorted?.list ?? found, isLoading: isLoading || !isSorted };
}

function useFoundCards(knowledgeBaseId: string, filter: CardTableFilter): { found?: CardList; isLoading: boolean } {
  const [found, setFound] = useState<CardList>();
  const [loadedFilter, setLoadedFilter] = useState<CardTableFilter>();

  useEffect(() => {
    let running: AbortController | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Once a full list has arrived for this filter, partial results of later reloads are ignored.
    let isListed = false;
    const load = async () => {
      running?.abort();
      const { signal } = (running = new AbortController());
      // Some of them would take the place of all, which somebody may have selected.
      const onFound = (some: CardList) => signal.aborted || isListed || setFound(some);
      try {
        const loaded = await loadCardTableCards({ knowledgeBaseId, filter, signal, onFound });
        if (loaded) {
          setFound(loaded);
          isListed = true;
        }
      } catch (error) {
        captureException(error);
      }
      // Also reached after a failure, so loading ends and the previous list stays. An aborted run
      // must not report its filter as loaded.
      if (!signal.aborted) setLoadedFilter(filter);
    };
    const stopListening = Cards(knowledgeBaseId).ReactiveStore.changes.addListener(() => {
      clearTimeout(timer);
      // Changes at 0, 400 and 900 ms lead to one reload, at 1900 ms.
      timer = setTimeout(load, RELOAD_DELAY_MS);
    });
    void load();
    return () => {
      running?.abort();
      clearTimeout(timer);
      stopListening();
    };
  }, [knowledgeBaseId, filter]);
  return { found, isLoading: loadedFilter !== filter };
}
