/*
 * Sums up the cards that match the table's filter: mastery levels, enabled and disabled totals,
 * and quick filters to press. The filter lives in FastSession and is shared with the table, so a
 * press here writes there, the hook renders this component again, and useCardList brings the
 * matching list.
 */
import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { getTinyGraph } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Figure, Figures } from "../streaks/practice_statistics.tsx";
import { getDefaultCardTableFilter, isFiltered, type QuickFilter } from "./card_filter.ts";
import { QuickFilterChips } from "./filter_bar.tsx";
import { MasteryProgress } from "./mastery_progress.tsx";
import { useCardList } from "./use_card_list.ts";

/** How many cards there are, and of which sorts. What is chosen here is the filter of the table too. */
export function StatisticsPageCardFilterBar(): ReactElement {
  const knowledgeBaseId = useReactive(currentKnowledgeBaseId, [], "owner");
  const filter = FastSession.cardTableFilter.useHook();
  // No sort is passed because only counts are shown, which spares the sorting step.
  const { list } = useCardList(knowledgeBaseId, filter, undefined);
  if (!list) return <CenteredSpinner />;
  const { quickFilter } = filter;
  // Three sorts are on offer, plus the current one if it is another, so that it can be taken back
  // here. With stale chosen there are four chips; with due chosen the Set keeps it at three.
  const offered = new Set<QuickFilter>(["due", "new", "struggling", ...(quickFilter ? [quickFilter] : [])]);
  return (
    <>
      {isFiltered({ ...filter, quickFilter: null }) && (
        <div className="mb-4 flex flex-wrap items-center gap-3 text-sm zq-clr-content-secondary">
          {translate("Only the cards that are chosen in the table")}
          <Button size="small" onClick={() => FastSession.cardTableFilter.set(getDefaultCardTableFilter())}>
            {translate("Clear filters")}
          </Button>
        </div>
      )}
      <MasteryProgress counts={getTinyGraph(knowledgeBaseId).masteryLevelsOf(list.cards)} />
      <div className="h-3" />
      <Figures>
        <Figure value={translate("{{count, number}}", { count: list.enabled })}>{translate("Enabled Cards")}</Figure>
        <Figure value={translate("{{count, number}}", { count: list.disabled })}>{translate("Disabled Cards")}</Figure>
      </Figures>
      <div className="mt-4 flex flex-wrap items-center gap-2">
        <div className="flex min-w-0 flex-1 flex-wrap gap-1.5">
          <QuickFilterChips
            offered={[...offered]}
            filter={filter.query ? { ...filter, quickFilter: null } : filter}
            list={list}
            onChoose={(quickFilter) => FastSession.cardTableFilter.set({ ...filter, quickFilter, query: null })}
          />
        </div>
        <Button size="small" onClick={() => pages().open("Cards", {})}>
          {translate("Show the cards")}
        </Button>
      </div>
    </>
  );
}
