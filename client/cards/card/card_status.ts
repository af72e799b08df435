import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CardFields, RepetitionInteraction } from "#client/records/card_fields.ts";
import {
  computeStaleTime,
  countWrongInRow,
  lastRepetitionTimeOf,
  masteryLevelOfCard,
} from "#client/records/card_rules.ts";
import { U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { cardTypesInZibForActiveNextTime, needsInternet } from "../card_set/card_types.ts";
import { type SchedulingContext, schedulingContextOf } from "../schedulers/scheduling_context.ts";
import type { NextDate } from "../scheduling/schedule_request.ts";
import type { Card } from "./card_object.ts";

/** What a card's status follows from, besides its history. */
export interface CardContext {
  /** Nothing when it was removed. */
  zib?: ZibObject;
  decks: readonly ZibObject[];
  scheduling?: SchedulingContext;
}

export async function contextOfCard(card: Card): Promise<CardContext> {
  const zib = await card.getZibAsync();
  if (!zib) return { decks: [] };
  const decks = await zib.getDecksInSlowAsync();
  return { zib, decks, scheduling: await schedulingContextOf(zib, decks) };
}

interface StatusOptions {
  fuzz?: boolean;
  notYetLearned?: boolean;
  /** The next time is known already. */
  next?: NextDate;
  /** The user has just given an answer. It must not be lost because a plugin, which may not even load offline, gives no date. */
  isNewAnswer?: boolean;
}

export interface CardStatus {
  next: NextDate;
  changes: Partial<CardFields>;
}

/**
 * All derived fields of the card as they are after this history. They are never changed one by one. Rejects when no next
 * time can be found.
 */
export async function statusAfter(
  card: Card,
  history: readonly RepetitionInteraction[],
  { zib, scheduling }: CardContext,
  options: StatusOptions = {},
): Promise<CardStatus> {
  const { fuzz = true, notYetLearned = card.notYetLearned } = options;
  // The schedulers load with the first answer, not with the page.
  const { nextSpacingDateForScheduler, nextSpacingDateForSchedulerSync } = await import("../scheduling/next_date.ts");
  const find = async (context: SchedulingContext) => {
    const request = {
      scheduler: context.scheduler,
      args: context.nextSpacingDateArgs,
      fallbackTime: zib?.[U_LAST_UPDATE_TIME],
      history,
      fuzz,
      cardId: card._id,
      zibId: card.zibId,
    };
    try {
      return await nextSpacingDateForScheduler(request);
    } catch (error) {
      if (!options.isNewAnswer || context.scheduler.schedulerType !== SchedulerType.PLUGIN) throw error;
      return nextSpacingDateForSchedulerSync(request);
    }
  };
  const next = options.next ?? (scheduling ? await find(scheduling) : { nextDate: currentTimeMs() });
  const { nextDate, explanation, pluginData } = next;
  const lastRepetitionTime = lastRepetitionTimeOf(history);
  // A note that others were merged into keeps their cards as well, and asks one of each type.
  const isWanted = !!zib && !card.noLongerNeeded;
  const isActive = isWanted && cardTypesInZibForActiveNextTime(zib).includes(card.cardType);
  const changes: Partial<CardFields> = {
    mastery: masteryLevelOfCard(history, nextDate, lastRepetitionTime, notYetLearned),
    nextTime: nextDate,
    activeNextTime: isActive ? nextDate : null,
    offlineActiveNextTime: isActive && !needsInternet(zib) ? nextDate : null,
    staleTime: computeStaleTime(nextDate, lastRepetitionTime),
    nextTimeExplanation: explanation ?? null,
    lastRepetitionTime: lastRepetitionTime ?? null,
    timesWrongInRow: countWrongInRow(history) || null,
    notYetLearned: !!notYetLearned,
  };
  const takenBack = takenBackWith(card, history);
  if (takenBack) changes.takenBack = takenBack;
  // What is taken from elsewhere comes without it.
  return { next, changes: { ...changes, h: options.next ? [...history] : withPluginData(history, pluginData) } };
}

/** Nothing when that stays as it was. */
function takenBackWith(card: Card, history: readonly RepetitionInteraction[]): number[] | undefined {
  const times = new Set(history.map(({ date }) => date));
  const isGone = (time: number) => !times.has(time);
  const known = card.takenBack ?? [];
  const gone = card.history.map(({ date }) => date).filter(isGone);
  return gone.length > 0 || !known.every(isGone) ? [...known.filter(isGone), ...gone] : undefined;
}

/** Plugins find what they want to remember on the newest entry only. */
function withPluginData(history: readonly RepetitionInteraction[], pluginData: unknown): RepetitionInteraction[] {
  const newest = history.at(-1);
  if (!newest || newest.pluginData === pluginData) return [...history];
  const { pluginData: _, ...entry } = newest;
  return [...history.slice(0, -1), pluginData === undefined ? entry : { ...entry, pluginData }];
}
