/*
 * Finds a card's next date by replaying its answers, oldest first, through a small state of phase,
 * step and ease. Each answer changes that state in place: first the ease, then the phase, then the
 * longest scheduled interval, and at last the days until the next repetition, which are calculated
 * from all of these. The date is the newest answer's date plus those days, capped and perhaps
 * fuzzed. The phase and the ease can also be read alone, each by a replay of its own.
 */
import { toasts } from "#client/model/needs.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { gradeOf, labelsOf } from "#client/records/grades.ts";
import { type Grade, isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import {
  type CompleteSchedulerConfig,
  type SchedulerConfig,
  withSchedulerDefaults,
} from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { fuzzDays } from "./fuzz.ts";
import { prepareGradedHistory, removeResponsesBeforeEarlyResponses } from "./graded_history.ts";

/** Learning steps, then intervals that grow by the card's ease; after forgetting, relearning steps. */
export const SchedulerPhase = { Learning: 0, Exponential: 1, Relearning: 2 } as const;
export type SchedulerPhase = (typeof SchedulerPhase)[keyof typeof SchedulerPhase];

/**
 * The step index belongs to the list of the current phase. On leaving the steps it keeps its last
 * value, which the exponential phase doesn't read; entering relearning sets it to 0.
 */
export interface PhaseState {
  phase: SchedulerPhase;
  /** In the list of steps of the phase; -1 before the first. */
  currentFixedIntervalI: number;
  /** The newest answer led out of a list of steps. */
  isInitialAfterFixed: boolean;
  /** The real time before the newest answer of the exponential phase. */
  lastExponentialIntervalDays: number | null;
}

/** A card after its answers so far. Simulations keep one for each card and give it one answer at a time. */
export interface PhaseSchedulerState {
  readonly schedulerConfig: CompleteSchedulerConfig;
  historyLength: number;
  phaseState: PhaseState;
  ease: number;
  /**
   * Counts planned intervals, not real ones. 0 means that there has been none since the last
   * failure.
   */
  largestScheduledIntervalAfterLastForget: number;
  /**
   * Empty right after a failure, so the short wait from the failure to the next answer doesn't
   * count as an interval.
   */
  lastInteractionAfterForget?: RepetitionInteraction;
  lastInteraction?: RepetitionInteraction;
  /** Until the next repetition. */
  days: number;
  daysExplanation: string;
}

type History = readonly RepetitionInteraction[];

const SECONDS_PER_DAY = 86_400;
const DAY_MS = SECONDS_PER_DAY * 1000;
/**
 * One minute as a part of a day, the least that a learning step gives unless the answer was a
 * failure.
 */
const SHORTEST_LEARNING_DAYS = 1 / 60 / 24;

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;

interface IntervalChange {
  multiplier(state: PhaseSchedulerState): number;
  overduenessBonus(config: CompleteSchedulerConfig): number;
}

/** Once a card is past its steps. */
const intervalChanges: Readonly<Record<Grade, IntervalChange>> = {
  [AGAIN]: { multiplier: () => 1, overduenessBonus: () => 0 },
  [HARD]: { multiplier: () => 1.2, overduenessBonus: (config) => config.overduenessBonusHard },
  [GOOD]: { multiplier: (state) => roundedEase(state), overduenessBonus: (config) => config.overduenessBonusGood },
  [EASY]: {
    // An easy bonus below 1 counts as 1, so an easy answer never grows the interval less than a
    // good one does by its multiplier.
    multiplier: (state) => roundedEase(state) * Math.max(1, state.schedulerConfig.easyBonus),
    overduenessBonus: (config) => config.overduenessBonusEasy,
  },
};

/**
 * The fallback time matters only when no answers are left after the history has been prepared.
 */
export function phaseSchedulerNextDate(
  fallbackTime: number | undefined,
  history: History,
  fuzz: boolean,
  config: SchedulerConfig,
): { date: number; explanationText: string } {
  const answers = removeResponsesBeforeEarlyResponses(prepareGradedHistory(history));
  return phaseSchedulerStateNextDate(fallbackTime, fuzz, createPhaseSchedulerState(answers, config));
}

function phaseSchedulerStateNextDate(
  fallbackTime: number | undefined,
  fuzz: boolean,
  state: PhaseSchedulerState,
): { date: number; explanationText: string } {
  if (!state.lastInteraction) return { date: fallbackTime ?? currentTimeMs(), explanationText: "No history" };
  const { date } = state.lastInteraction;
  let delay = Math.min(state.schedulerConfig.maxDays, state.days);
  // Checked after the cap, because `Math.min` passes on NaN from either of its arguments. The card
  // is then due at once instead of failing.
  if (Number.isNaN(delay)) {
    console.error("Invalid daysDelay", state);
    const text = "Invalid daysDelay for sm2 scheduler. If this keeps happening, please contact support.";
    toasts().error(translate(text));
    delay = 0;
  }
  // A failure while learning gives 0 days, so the date is that of the answer itself.
  if (delay <= 0) return { date, explanationText: `Next review immediate. \n${state.daysExplanation}` };
  // Cut to whole seconds, so 2.5 days without fuzz are 216,000 seconds.
  const seconds = Math.floor(SECONDS_PER_DAY * (fuzz ? fuzzDays(delay) : delay));
  const explanationText = `Delaying ${delay.toFixed(3)} days. \n${state.daysExplanation}`;
  return { date: date + seconds * 1000, explanationText };
}

/** The history holds answers only, as `prepareGradedHistory` leaves them. */
function createPhaseSchedulerState(history: History, config: SchedulerConfig): PhaseSchedulerState {
  const schedulerConfig = withSchedulerDefaults(config);
  const state: PhaseSchedulerState = {
    schedulerConfig,
    historyLength: 0,
    phaseState: {
      phase: schedulerConfig.initialFixedSteps.length > 0 ? SchedulerPhase.Learning : SchedulerPhase.Exponential,
      currentFixedIntervalI: -1,
      isInitialAfterFixed: false,
      lastExponentialIntervalDays: null,
    },
    ease: schedulerConfig.startingEase,
    largestScheduledIntervalAfterLastForget: 0,
    days: 0,
    daysExplanation: "No history",
  };
  // Order matters: each answer is judged by the phase, ease and interval that the ones before it
  // left behind.
  for (const answer of history) applyInteractionToPhaseSchedulerState(state, answer);
  return state;
}

export function clonePhaseSchedulerState(state: PhaseSchedulerState): PhaseSchedulerState {
  // The phase is copied too, since it is changed in place and a shared one would tie both states
  // together. The configuration and the answers can be shared, as they are only read here.
  return { ...state, phaseState: { ...state.phaseState } };
}

function applyInteractionToPhaseSchedulerState(state: PhaseSchedulerState, answer: RepetitionInteraction): void {
  const previous = state.lastInteraction;
  // A forced ease replaces the old one before the answer's own change. Outside learning the sum is
  // then held between 1.3 and 2.5, so a forced 3 becomes 2.5 on a good answer that changes
  // nothing.
  if (answer.forceEase !== undefined) state.ease = answer.forceEase;
  // Looks at the phase before the move below. A good answer that completes the learning steps thus
  // leaves the ease alone, while an easy one changes it even while learning.
  if (state.phaseState.phase !== SchedulerPhase.Learning || answer.score === EASY) {
    state.ease = Math.min(2.5, Math.max(1.3, state.ease + (gradeOf(answer.score)?.easeChange ?? 0)));
  }
  moveToNextPhase(state.phaseState, answer, previous, state.schedulerConfig);

  if (answer.score === AGAIN) {
    state.largestScheduledIntervalAfterLastForget = 0;
    state.lastInteractionAfterForget = undefined;
  } else {
    const before = state.lastInteractionAfterForget;
    // Measured up to the planned date. If an answer was planned after 10 days and came after 12,
    // 10 count here and the other 2 become days late. Without a planned date nothing is added.
    const scheduledDays = before && answer.scheduled ? daysBetween(before.date, answer.scheduled) : 0;
    state.largestScheduledIntervalAfterLastForget = Math.max(
      state.largestScheduledIntervalAfterLastForget,
      scheduledDays,
    );
    state.lastInteractionAfterForget = answer;
  }
  state.lastInteraction = answer;
  state.historyLength++;
  // `state.days` still holds the former value during this call, and `daysUntilNext` needs it when
  // no interval has been recorded since a failure.
  [state.days, state.daysExplanation] = daysUntilNext(state, answer, previous);
}

export function getPhaseState(history: History, config: SchedulerConfig): PhaseState {
  return createPhaseSchedulerState(history, config).phaseState;
}

/**
 * Rounded just as in the multiplier, so the ease shown is the one that intervals are calculated
 * with.
 */
export function cardEase(history: History, config: SchedulerConfig): number {
  return roundedEase(createPhaseSchedulerState(history, config));
}

function moveToNextPhase(
  state: PhaseState,
  { score, date }: RepetitionInteraction,
  previous: RepetitionInteraction | undefined,
  { initialFixedSteps, relearningFixedSteps }: CompleteSchedulerConfig,
): void {
  const leaveSteps = () => {
    state.phase = SchedulerPhase.Exponential;
    state.isInitialAfterFixed = true;
  };
  if (state.phase === SchedulerPhase.Learning) {
    // A failure goes back before the first step, a hard answer stays on its step or enters the
    // first, and a good one moves on. With two steps, good answers lead to step 0, then to step 1,
    // and the third leaves the list.
    if (score === AGAIN) state.currentFixedIntervalI = -1;
    else if (score === HARD) state.currentFixedIntervalI = Math.max(0, state.currentFixedIntervalI);
    else if (score === EASY || state.currentFixedIntervalI >= initialFixedSteps.length - 1) leaveSteps();
    else state.currentFixedIntervalI++;
  } else if (state.phase === SchedulerPhase.Exponential) {
    // The flag lasts for one answer only, so the interval from before a failure is credited once.
    state.isInitialAfterFixed = false;
    if (previous) state.lastExponentialIntervalDays = daysBetween(previous.date, date);
    // Without relearning steps the card stays in the exponential phase even after a failure.
    if (score === AGAIN && relearningFixedSteps.length > 0) {
      state.phase = SchedulerPhase.Relearning;
      state.currentFixedIntervalI = 0;
    }
  } else {
    // Moves on before the score is looked at, so a hard answer advances here, unlike in learning.
    // With a single step, the card enters at 0 and the next answer that isn't a failure reaches 1,
    // the length of the list, and leaves.
    state.currentFixedIntervalI++;
    if (score === AGAIN) state.currentFixedIntervalI = 0;
    else if (score === EASY || state.currentFixedIntervalI >= relearningFixedSteps.length) leaveSteps();
  }
}

function daysUntilNext(
  state: PhaseSchedulerState,
  answer: RepetitionInteraction,
  previous: RepetitionInteraction | undefined,
): [days: number, explanation: string] {
  const { phaseState, schedulerConfig: config, historyLength } = state;
  const { phase, currentFixedIntervalI: step } = phaseState;
  const { score } = answer;
  if (phase === SchedulerPhase.Learning) {
    const label = labelsOf(score)?.reasonLabel;
    const explanation = `Initial intervals. Step ${step}. Last response ${label}. Full history length: ${historyLength}`;
    // Also keeps -1 from being used as an index into the steps.
    if (score === AGAIN || step === -1) return [0, explanation];
    // A hard answer waits half of its step: 5 minutes for one of 10.
    const days = config.initialFixedSteps[step]! * (score === HARD ? 0.5 : 1);
    return [Math.max(days, SHORTEST_LEARNING_DAYS), explanation];
  }
  if (phase === SchedulerPhase.Relearning) {
    // The index is within the list, because reaching its length has already ended this phase.
    return [config.relearningFixedSteps[step]!, `Relearning intervals step ${step}`];
  }

  const shortest = score === EASY ? config.easyInterval : 0;
  // With no earlier answer there is nothing to multiply: the card gets one day, or the easy
  // interval if that is longer.
  if (!previous) return [Math.max(shortest, 1), `First interaction. ${score === EASY ? "Easy interval" : ""}`];
  // Right after forgetting there is no interval yet: the one that led here stands in for it.
  const scheduledInterval = state.largestScheduledIntervalAfterLastForget || state.days;
  // An early answer counts as 0 days late, not as a negative number that would shorten the
  // interval.
  const daysLate = Math.max(0, daysBetween(previous.date, answer.date) - scheduledInterval);
  // Some callers give the whole history: an event lets nothing grow.
  const change = intervalChanges[isGradeScore(score) ? score : AGAIN];
  const overduenessBonus = change.overduenessBonus(config);
  // At least 1 throughout, so neither a low ease nor an interval multiplier below 1 makes the
  // interval shrink.
  const multiplier = Math.max(1, change.multiplier(state) * Math.max(1, config.intervalMultiplier));
  const formerInterval = (phaseState.lastExponentialIntervalDays ?? 0) * config.relearningNewIntervalMultiplier;
  // Divided here because the next line multiplies again, so the former interval isn't grown a
  // second time. With 10 days before the failure, a share of 0.5 and an overdueness bonus of 1,
  // exactly 5 days are added. A card fresh from learning has no former interval and gets 0.
  const bonus = phaseState.isInitialAfterFixed ? formerInterval / multiplier : 0;
  // For example, 10 planned days, 2 days late, an overdueness bonus of 0.5 and a multiplier of 2
  // give (10 + 1) * 2 = 22 days.
  const days = Math.max(shortest, (scheduledInterval + (daysLate + bonus) * overduenessBonus) * multiplier);
  const explanation = [
    `New interval: ${scheduledInterval.toFixed(2)} days. `,
    `Days late: ${daysLate.toFixed(2)}.`,
    `Bonus: ${bonus}.`,
    `Overdueness bonus: ${overduenessBonus}.`,
    `Multiplier: ${multiplier}`,
  ];
  return [days, explanation.join("\n")];
}

/**
 * Two decimals drop the tiny remainders that repeated additions to the ease leave behind.
 */
const roundedEase = ({ ease }: PhaseSchedulerState): number => Math.round(ease * 100) / 100;
const daysBetween = (from: number, to: number): number => (to - from) / DAY_MS;
