import { generateId } from "#client/storage/ids/document_id.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { ExperimentStorageKind } from "./experiment_definitions.ts";
import { type ExperimentKey, ExperimentKeys } from "./experiment_keys.ts";

/** Everybody is in one of its arms. */
export interface AbNTest {
  type: ExperimentStorageKind;
  arms: readonly ExperimentKey[];
}

/** By name. A name decides who is in which arm: never change one. */
export const AB_N_TESTS: Readonly<Record<string, AbNTest>> = {
  marketingComputerPage: againstControl(ExperimentKeys.MarketingComputerPage),
  marketingEngineeringPage: againstControl(ExperimentKeys.MarketingEngineeringPage),
  marketingLawPage: againstControl(ExperimentKeys.MarketingLawPage),
  marketingMedicinePage: againstControl(ExperimentKeys.MarketingMedicinePage),
  marketingPhdPage: againstControl(ExperimentKeys.MarketingPhdPage),
  marketingProductivityPage: againstControl(ExperimentKeys.MarketingProductivityPage),
  learnSidebarOrder: {
    type: ExperimentStorageKind.Sync,
    arms: [ExperimentKeys.Nov2026LearnSidebarFlashcardsFirst, ExperimentKeys.Nov2026LearnSidebarQuizFirst],
  },
};

function againstControl(key: ExperimentKey): AbNTest {
  return { type: ExperimentStorageKind.Local, arms: [ExperimentKeys.CONTROL, key] };
}

/** With those that have ended. */
export async function getAllAbNTests(): Promise<Record<string, AbNTest>> {
  const { ENDED_AB_N_TESTS } = await import("./ended_ab_tests.ts");
  return { ...ENDED_AB_N_TESTS, ...AB_N_TESTS };
}

const VISITOR_KEY = "localExperimentVisitorId";
let visitorId: string | undefined;

/** Random, and the same for as long as the device keeps its local storage. It says nothing about the account. */
export function getLocalExperimentVisitorId(): string {
  visitorId ??= readLocalStorage(VISITOR_KEY) ?? undefined;
  if (!visitorId) {
    visitorId = generateId();
    localStorageIfAny()?.setItem(VISITOR_KEY, visitorId);
  }
  return visitorId;
}

export function getLocalTestGroup(testName: string, visitor: string): ExperimentKey {
  const { arms } = AB_N_TESTS[testName];
  return arms[Math.floor(getExperimentRolloutFraction(testName, visitor) * arms.length)];
}

/**
 * Where an account stands in a staged release, from 0 up to 1: the same on every device, spread evenly over accounts and
 * different for each experiment.
 */
export function getExperimentRolloutFraction(key: string, userId: string): number {
  let hash = 0x811c9dc5;
  for (const character of `${key}:${userId}`) hash = Math.imul(hash ^ character.codePointAt(0)!, 0x01000193);
  // The last characters reach only the lower bits so far, and ids often differ in nothing else.
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32;
}
