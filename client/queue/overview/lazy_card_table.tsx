import { lazyComponent } from "#client/ui/controls/lazy_component.ts";

/** All cards, or those of the documents that the filter names. */
export const CardTable = lazyComponent<{ figuresPlace?: HTMLElement | null }>(
  async () => (await import("./card_table/card_table.tsx")).CardTable,
  null,
);

export const StatisticsPageCardFilterBar = lazyComponent<object>(
  async () => (await import("./card_table/statistics_bar.tsx")).StatisticsPageCardFilterBar,
  null,
);
