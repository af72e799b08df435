/*
 * Estimates how much practice a deck, or a given set of cards, will ask for up to some day. The
 * question about the exam is turned into a number of days and handed to the one about the next
 * month, which loads the cards and calls computeCardBurden.
 */
import { defineZibMethods } from "#client/model/zib/zib_object.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { loadQueueCards } from "../card_set/queue_card_data.ts";
import { examSimulation } from "../needs.ts";
import type { CardBurden, CardBurdenOptions } from "../scheduling/card_burden.ts";

type BurdenQuestion = (
  includeNeedToLearnCards: boolean,
  days?: number,
  cardIds?: readonly string[],
  options?: CardBurdenOptions,
) => Promise<CardBurden>;

/** How much practice the cards of a deck, or the given ones, will ask for. */
export interface DeckBurden {
  cardBurdenOverNextMonth: BurdenQuestion;
  /** Until two days after the earliest exam. Without one, over the given days. */
  cardBurdenUntilExamDate: BurdenQuestion;
}

declare module "#client/model/zib/zib_object.ts" {
  interface ZibObject extends DeckBurden {}
}

defineZibMethods<DeckBurden>(
  {},
  {
    async cardBurdenOverNextMonth(includeNeedToLearnCards, days = 30, cardIds, options) {
      // The simulation of the exam answers for the whole deck as it is configured, so it is left
      // out once the caller names cards or options.
      const planned = !cardIds && !options && this.getExamConfig() && (await examSimulation().burdenOf(this));
      if (planned) return planned;
      const end = new Date(currentTimeMs());
      end.setDate(end.getDate() + days);
      const items = await (cardIds
        ? loadQueueCards(cardIds, this.owner)
        : this.allCramItems({ onlyDueCards: false, includeNeedToLearnCards }));
      // One scheduler serves the whole list: that of the first card's note, or the deck's own if
      // there are no cards.
      const scheduler = await (items[0]?.q ?? this).getSpacedRepetitionScheduler();
      const args = await this.getNextSpacingDateArgs([this, ...(await this.getDecksInSlowAsync())]);
      const { computeCardBurden } = await import("../scheduling/card_burden.ts");
      const cards = items.map(({ card }) => card);
      return computeCardBurden(scheduler, cards, end, args, this.owner, { pushStartDatesAfterToday: true, ...options });
    },
    async cardBurdenUntilExamDate(includeNeedToLearnCards, days, cardIds, options) {
      const { examDate } = await this.earliestExamDateDeckInSlowAsync();
      // An exam in 3.6 days gives 3 + 2 = 5 days. Without an exam the given days hold, and 30 if
      // there are none.
      const untilExam = examDate && Math.trunc((examDate.getTime() - currentTimeMs()) / ONE_DAY_MS) + 2;
      return this.cardBurdenOverNextMonth(includeNeedToLearnCards, untilExam ?? days, cardIds, options);
    },
  },
);
