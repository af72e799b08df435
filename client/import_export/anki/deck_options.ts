/*
 * Brings deck options from two stored forms, numbered protobuf fields and JSON, into one
 * AnkiDeckOptions shape, and turns that into a scheduler configuration. Both readers feed the same
 * converter, which picks FSRS or SM2 by a flag from its caller. In the JSON reader a missing
 * number becomes 0 and a missing list becomes empty, and the converter leaves out most settings
 * that hold such values.
 */
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import type { ProtobufMessage } from "./protobuf.ts";
import type { AnkiDeckOptions } from "./records.ts";

/** As newer collections keep them. */
export function readDeckOptions(name: string, options: ProtobufMessage): AnkiDeckOptions {
  // The weights may stand in field 6, 5 or 3; the first list that is not empty wins, in that
  // order.
  return {
    name,
    learnSteps: options.floats(1),
    relearnSteps: options.floats(2),
    graduatingIntervalGood: options.number(18),
    graduatingIntervalEasy: options.number(19),
    initialEase: options.number(11),
    easyMultiplier: options.number(12),
    lapseMultiplier: options.number(14),
    intervalMultiplier: options.number(15),
    maximumReviewInterval: options.number(16),
    desiredRetention: options.number(37),
    fsrsParams: [6, 5, 3].map((field) => options.floats(field)).find((list) => list.length > 0) ?? [],
  };
}

interface JsonDeckOptions {
  name?: string;
  new?: { delays?: number[]; ints?: number[]; initialFactor?: number };
  rev?: { ease4?: number; ivlFct?: number; maxIvl?: number };
  lapse?: { delays?: number[]; mult?: number };
  desiredRetention?: number;
  fsrsParams6?: number[];
  fsrsParams5?: number[];
  fsrsWeights?: number[];
}

/** As older ones do. */
export function readJsonDeckOptions(options: JsonDeckOptions): AnkiDeckOptions {
  // The initial factor is stored in thousandths, so 2500 becomes 2.5. An empty weight list counts
  // as missing, and the next one is tried.
  const { new: fresh = {}, rev = {}, lapse = {}, fsrsParams6, fsrsParams5, fsrsWeights } = options;
  return {
    name: options.name ?? "",
    learnSteps: fresh.delays ?? [],
    relearnSteps: lapse.delays ?? [],
    graduatingIntervalGood: fresh.ints?.[0] ?? 0,
    graduatingIntervalEasy: fresh.ints?.[1] ?? 0,
    initialEase: (fresh.initialFactor ?? 0) / 1000,
    easyMultiplier: rev.ease4 ?? 0,
    lapseMultiplier: lapse.mult ?? 0,
    intervalMultiplier: rev.ivlFct ?? 0,
    maximumReviewInterval: rev.maxIvl ?? 0,
    desiredRetention: options.desiredRetention ?? 0,
    fsrsParams: [fsrsParams6, fsrsParams5, fsrsWeights].find((list) => list?.length) ?? [],
  };
}

const MINUTES_OF_A_DAY = 1440;
/** Only the newest lists have the weights that our engine knows. Without them it has its own. */
const WEIGHT_COUNT = 21;

/** A scheduler that goes on as the deck's options would. */
export function schedulerFromAnkiDeckOptions(options: AnkiDeckOptions, usesFsrs: boolean): SchedulerConfig {
  // Steps come in minutes and leave in days, rounded to six places: 10 minutes become 0.006944.
  const inDays = (minutes: number[]) => minutes.map((step) => Number((step / MINUTES_OF_A_DAY).toFixed(6)));
  const { name, learnSteps, relearnSteps, desiredRetention, fsrsParams } = options;
  // A retention of 0 or 1 is left out, and so is a weight list of any length but 21.
  if (usesFsrs) {
    return {
      name,
      schedulerType: SchedulerType.FSRS,
      fsrsLearningSteps: inDays(learnSteps).join(","),
      fsrsRelearningSteps: inDays(relearnSteps).join(","),
      ...(desiredRetention > 0 && desiredRetention < 1 && { targetRetention: desiredRetention }),
      ...(fsrsParams.length === WEIGHT_COUNT && { w: fsrsParams }),
    };
  }
  const given = {
    startingEase: options.initialEase,
    easyBonus: options.easyMultiplier,
    easyInterval: options.graduatingIntervalEasy,
    intervalMultiplier: options.intervalMultiplier,
    maxDays: options.maximumReviewInterval,
  };
  // The graduating interval is already in days and becomes the last step, at least 1 when it is 0:
  // steps of 1 and 10 minutes give 0.000694, 0.006944, 1. The lapse multiplier stands outside the
  // filter, so its 0 is kept, while a 0 among the given values drops that key.
  return {
    name,
    schedulerType: SchedulerType.SM2,
    initialFixedSteps: [...inDays(learnSteps), options.graduatingIntervalGood || 1],
    relearningFixedSteps: inDays(relearnSteps),
    relearningNewIntervalMultiplier: options.lapseMultiplier,
    ...Object.fromEntries(Object.entries(given).filter(([, value]) => value > 0)),
  };
}
