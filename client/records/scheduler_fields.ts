import type { StoredDocument } from "./document_fields.ts";

export const SCHEDULER_COLLECTION_NAME = "spaced_repetition_scheduler";

/** Stored: never change or reuse one. */
export const SchedulerType = {
  /** Doubles the interval with each good answer. Who has chosen nothing gets FSRS, not this one. */
  DEFAULT: "default",
  /** Learning steps, then intervals that grow by the card's ease. */
  SM2: "sm2",
  FSRS: "fsrs",
  /** Another one that a plugin brings. */
  PLUGIN: "plugin",
} as const;
export type SchedulerType = (typeof SchedulerType)[keyof typeof SchedulerType];

/** An absent value means the default, where there is one. Steps and intervals are in days unless they say otherwise. */
export interface SchedulerConfig {
  schedulerType?: SchedulerType | null;
  name?: string | null;
  initialFixedSteps?: number[] | null;
  relearningFixedSteps?: number[] | null;
  startingEase?: number | null;
  easyBonus?: number | null;
  easyInterval?: number | null;
  intervalMultiplier?: number | null;
  /** How much of the interval before it was forgotten a card gets back. */
  relearningNewIntervalMultiplier?: number | null;
  maxDays?: number | null;
  forgotIntervalMinutes?: number | null;
  /** How much of the time that a card was late counts toward its next interval. */
  overduenessBonusHard?: number | null;
  overduenessBonusGood?: number | null;
  overduenessBonusEasy?: number | null;
  /** The share of cards to be remembered when they are due, from 0 to 1. */
  targetRetention?: number | null;
  /** The 21 weights of FSRS. */
  w?: number[] | null;
  /** Days, separated by commas. */
  fsrsLearningSteps?: string | null;
  fsrsRelearningSteps?: string | null;
  pluginId?: string | null;
  pluginName?: string | null;
  pluginSchedulerParams?: Record<string, PluginSchedulerParameter> | null;
}

/** What can be set, without what belongs to the stored document. */
export const schedulerConfigKeys = [
  "schedulerType",
  "initialFixedSteps",
  "relearningFixedSteps",
  "startingEase",
  "easyBonus",
  "easyInterval",
  "intervalMultiplier",
  "relearningNewIntervalMultiplier",
  "maxDays",
  "forgotIntervalMinutes",
  "overduenessBonusHard",
  "overduenessBonusGood",
  "overduenessBonusEasy",
  "targetRetention",
  "w",
  "fsrsLearningSteps",
  "fsrsRelearningSteps",
  "pluginId",
  "pluginName",
  "pluginSchedulerParams",
] as const satisfies readonly (keyof SchedulerConfig)[];

/** As the plugin has declared it, with what the user has set. */
export interface PluginSchedulerParameter {
  value?: unknown;
  defaultValue?: unknown;
  description?: string;
}

export type SchedulerDocument = StoredDocument & SchedulerConfig & { createdAt?: number };

/** 0.0069 days are ten minutes. */
export const phaseSchedulerDefaults = {
  initialFixedSteps: [0.0069, 1],
  relearningFixedSteps: [0.0069],
  startingEase: 2.5,
  easyBonus: 1.3,
  easyInterval: 4,
  intervalMultiplier: 1,
  relearningNewIntervalMultiplier: 1,
  maxDays: 1825,
};

export const otherSchedulerDefaults = {
  overduenessBonusHard: 0.25,
  overduenessBonusGood: 0.5,
  overduenessBonusEasy: 1,
  // Without relearning steps a forgotten card would come back after a day or two.
  fsrsRelearningSteps: "0.0069",
};

/** A default stands in for every value that is not set: without a longest interval all cards would be due at once. */
export function withSchedulerDefaults(config: SchedulerConfig) {
  const set = Object.entries(config).filter(([, value]) => value !== undefined && value !== null);
  return {
    ...phaseSchedulerDefaults,
    ...otherSchedulerDefaults,
    ...Object.fromEntries(set),
  } as CompleteSchedulerConfig;
}

export type CompleteSchedulerConfig = { [Key in keyof SchedulerConfig]?: NonNullable<SchedulerConfig[Key]> } & {
  [Key in keyof typeof phaseSchedulerDefaults | keyof typeof otherSchedulerDefaults]: NonNullable<SchedulerConfig[Key]>;
};
