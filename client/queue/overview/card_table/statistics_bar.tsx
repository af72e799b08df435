import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { getTinyGraph } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Figure } from "./card_table.tsx";
import { QuickFilterChips } from "./filter_bar.tsx";
import { MasteryProgress } from "./mastery_progress.tsx";
import { useCardList } from "./use_card_list.ts";

/** How many cards there are, and of which sorts. What is chosen here is the filter of the table too. */
export function StatisticsPageCardFilterBar(): ReactElement {
  const knowledgeBaseId = useReactive(currentKnowledgeBaseId, [], "owner");
  const filter = FastSession.cardTableFilter.useHook();
  const { list } = useCardList(knowledgeBaseId, filter, undefined);
  if (!list) return <CenteredSpinner />;
  return (
    <>
      <MasteryProgress counts={getTinyGraph(knowledgeBaseId).masteryLevelsOf(list.cards)} />
      <div className="mt-4 flex flex-wrap items-center gap-x-4 gap-y-2">
        <Figure label={translate("Enabled Cards")} count={list.enabled} />
        <Figure label={translate("Disabled Cards")} count={list.disabled} />
        <div className="flex min-w-0 flex-[1_1_240px] flex-wrap gap-1.5">
          <QuickFilterChips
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
