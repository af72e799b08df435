/*
 * Replays a card's answers through the FSRS engine and turns the resulting card into a next date.
 * A state starts from an empty card and takes the entries one by one, oldest first, since each
 * result builds on the one before. The date is read from the state afterwards, without changing
 * it. A full replay and a simulation that feeds single answers share these steps, and each new
 * state builds its engine from the scheduler's settings.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { toasts } from "#client/model/needs.ts";
import { NextTimeExplanationType, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { isPassingScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { type SchedulerConfig, withSchedulerDefaults } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS, ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import {
  clearGlobalDateOverrides,
  currentTimeMs,
  restoreGlobalDateOverride,
} from "#client/runtime/waiting/app_clock.ts";
import {
  createEmptyCard,
  createFsrsEngine,
  type FsrsCard,
  FsrsCardState,
  type FsrsEngine,
  scoreToFsrsRating,
} from "./fsrs_engine.ts";
import { orderHistoryByDate, prepareGradedHistory } from "./graded_history.ts";
import type { NextDate } from "./schedule_request.ts";

/** A card after its answers so far. Simulations keep one for each card and give it one answer at a time. */
export interface FsrsSchedulerState {
  readonly schedulerConfig: SchedulerConfig;
  readonly engine: FsrsEngine;
  /** Never changed in place. */
  card: FsrsCard;
  historyLength: number;
  lastInteraction?: RepetitionInteraction;
  answeredSuccessfully: boolean;
  /** The same before the newest answer. */
  answeredSuccessfullyBeforeLast: boolean;
}

type History = readonly RepetitionInteraction[];

const NUMBER_OF_WEIGHTS = 21;
const DEFAULT_RETENTION = 0.9;

let hasReportedWeights = false;

export function fsrsNextDate(
  fallbackTime: number | undefined,
  history: History,
  fuzz: boolean,
  config: SchedulerConfig,
): NextDate {
  // Manual edits are folded into the answer after them here, but nothing is sorted: the caller
  // must pass the history in date order.
  const state = createFsrsSchedulerState(prepareGradedHistory(history), config, fuzz);
  return fsrsSchedulerStateNextDate(fallbackTime, state);
}

export function fsrsSchedulerStateNextDate(fallbackTime: number | undefined, state: FsrsSchedulerState): NextDate {
  const { card, lastInteraction, schedulerConfig } = state;
  if (!lastInteraction) return { nextDate: fallbackTime ?? currentTimeMs() };
  // The limit counts from the newest entry, and holds for a due date set by hand too.
  const longest = lastInteraction.date + withSchedulerDefaults(schedulerConfig).maxDays * ONE_DAY_MS;
  let nextDate = Math.min(card.due.getTime(), longest);
  const wasNeverKnown = lastInteraction.score === RepetitionScore.AGAIN && !state.answeredSuccessfullyBeforeLast;
  // In the Learning state the engine's own learning step has set the due date. Otherwise a card
  // that was never answered well comes back after the interval for forgotten cards, one minute if
  // none is set.
  if (wasNeverKnown && card.state !== FsrsCardState.Learning) {
    nextDate = lastInteraction.date + ONE_MINUTE_MS * (schedulerConfig.forgotIntervalMinutes ?? 1);
  }
  if (Number.isNaN(nextDate)) {
    console.error("FSRS found no next date", card);
    toasts().error(translate("Can't find next date. If this keeps happening, please contact support"), {
      id: "noNextDate",
    });
  }
  const text = `FSRS on ${state.historyLength} interactions`;
  return { nextDate, explanation: { type: NextTimeExplanationType.NormalRepetition, text } };
}

/** The history is in date order. */
export function createFsrsSchedulerState(history: History, config: SchedulerConfig, fuzz = false): FsrsSchedulerState {
  const state: FsrsSchedulerState = {
    schedulerConfig: config,
    engine: engineFor(config, fuzz),
    card: createEmptyCard(history[0]?.date ?? currentTimeMs()),
    historyLength: 0,
    answeredSuccessfully: false,
    answeredSuccessfullyBeforeLast: false,
  };
  // The history has real dates. A test date would stand between them.
  clearGlobalDateOverrides();
  // The replay is synchronous, so no other code runs while the override is off, and the override
  // comes back even if the engine throws.
  try {
    for (const entry of history) applyInteractionToFsrsSchedulerState(state, entry);
  } finally {
    restoreGlobalDateOverride();
  }
  return state;
}

export function cloneFsrsSchedulerState(state: FsrsSchedulerState): FsrsSchedulerState {
  // A shallow copy is enough: applying an entry replaces the card and never writes into it, so the
  // clone and its source can go separate ways with one engine.
  return { ...state };
}

export function applyInteractionToFsrsSchedulerState(state: FsrsSchedulerState, entry: RepetitionInteraction): void {
  const { engine } = state;
  let { card } = state;
  // A new ease comes with the answer behind it. An empty card has no stability yet, and the engine refuses one with a
  // difficulty alone.
  if (entry.forceEase !== undefined && card.state !== FsrsCardState.New) {
    card = { ...card, difficulty: difficultyForEase(entry.forceEase, card.stability, engine.parameters.w) };
  }
  // An entry without a rating leaves the stability as it is; at most it moves the due date.
  const rating = scoreToFsrsRating(entry.score);
  if (rating !== undefined) state.card = engine.next(card, entry.date, rating).card;
  else state.card = entry.forceNextRevealDate ? { ...card, due: new Date(entry.forceNextRevealDate) } : card;
  // Must run before the next line, or a first success would already count as an earlier one.
  state.answeredSuccessfullyBeforeLast = state.answeredSuccessfully;
  state.answeredSuccessfully ||= isPassingScore(entry.score);
  state.lastInteraction = entry;
  state.historyLength++;
}

/**
 * Sorted but not prepared: an ease set by hand reaches the state as an entry of its own, even with
 * no answer after it.
 */
export function getFsrsStability(history: History, config: SchedulerConfig): number {
  return createFsrsSchedulerState(orderHistoryByDate(history), config).card.stability;
}

export function getFsrsDifficulty(history: History, config: SchedulerConfig): number {
  return createFsrsSchedulerState(orderHistoryByDate(history), config).card.difficulty;
}

/** From days, separated by commas, to the engine's steps in minutes. */
function parseFsrsSteps(text: string | null | undefined): string[] {
  // "0.5,1" becomes 720m and 1440m. Empty text parses to NaN, which the filter drops, so no steps
  // remain.
  return (text ?? "")
    .split(",")
    .map((days) => Math.round(24 * 60 * Number.parseFloat(days)))
    .filter((minutes) => minutes > 0)
    .map((minutes) => `${minutes}m`);
}

function engineFor(config: SchedulerConfig, fuzz: boolean): FsrsEngine {
  const retention = config.targetRetention ?? DEFAULT_RETENTION;
  // The negated form refuses NaN too, which passes neither comparison.
  if (!(retention > 0 && retention <= 1)) throw new Error("Target retention rate must be between 0 and 1");
  const { maxDays, fsrsRelearningSteps } = withSchedulerDefaults(config);
  return createFsrsEngine({
    retention,
    weights: usableWeights(config.w),
    learningSteps: parseFsrsSteps(config.fsrsLearningSteps),
    relearningSteps: parseFsrsSteps(fsrsRelearningSteps),
    longestDays: maxDays,
    fuzz,
  });
}

function usableWeights(weights: readonly number[] | null | undefined): readonly number[] | undefined {
  if (!weights) return undefined;
  // Another length or a single NaN rejects the whole set, and the engine uses its built-in
  // weights. The flag keeps replays of many cards from reporting this again and again.
  if (weights.length === NUMBER_OF_WEIGHTS && weights.every(Number.isFinite)) return weights;
  if (!hasReportedWeights) reportErrorToSentry("Unusable FSRS weights", { level: "warning", extra: { weights } });
  hasReportedWeights = true;
  return undefined;
}

/**
 * The difficulty at which a successful answer at 90 per cent retrievability would multiply the stability by the ease.
 */
function difficultyForEase(ease: number, stability: number, w: readonly number[]): number {
  // Solved from ease = 1 + growth * (11 - difficulty), where 0.1 is one minus the retrievability.
  // With a growth of 0.3, an ease of 2.5 gives 11 - 1.5 / 0.3 = 6; an ease of 1 gives 11, which is
  // held at 10.
  const growth = Math.exp(w[8]!) * stability ** -w[9]! * (Math.exp(0.1 * w[10]!) - 1);
  const difficulty = Math.round((11 - (ease - 1) / growth) * 100) / 100;
  return Math.min(10, Math.max(1, difficulty));
}
