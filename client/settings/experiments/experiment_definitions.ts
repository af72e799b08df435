/*
 * Builds one complete definition for each experiment key by laying its few differences over a
 * common default. The definitions say who assigns the experiment, when it runs and for which
 * devices; the membership check in experiments.ts evaluates them. The table is built once, when
 * the module loads.
 */
import { type ExperimentKey, ExperimentKeys } from "./experiment_keys.ts";

/** Whose assignment it is: the device's, by its random visitor id, or the account's, which a backend tells. */
export const ExperimentStorageKind = { Local: "local", Sync: "sync" } as const;
export type ExperimentStorageKind = (typeof ExperimentStorageKind)[keyof typeof ExperimentStorageKind];

export interface ExperimentDefinition {
  name?: string;
  enabled: boolean;
  type: ExperimentStorageKind;
  /** In milliseconds. It runs from the first time up to the second. */
  activeFrom?: number;
  /**
   * This moment itself is already outside. Left out, the experiment has no end.
   */
  activeUntil?: number;
  /** What it changes was made for computers. */
  isForComputers?: boolean;
}

/**
 * An experiment without an entry in the differences gets just this: it is on, has no dates and is
 * assigned by account.
 */
const DEFAULT: ExperimentDefinition = { enabled: true, type: ExperimentStorageKind.Sync };
/**
 * Months count from 0 in Date.UTC, so 11 is December and the end is the start of 1 December 2023
 * in UTC.
 */
const ended = { activeUntil: Date.UTC(2023, 11, 1) };
const landingPage = (name: string) => ({ name, type: ExperimentStorageKind.Local });
/**
 * No type is given here, so the account type of the default stays.
 */
const forComputers = (name: string) => ({ name, isForComputers: true });

/**
 * Indexed by the property names of ExperimentKeys, not by their values; the lookup below uses the
 * name and files the result under the value.
 */
const differences: { [Name in keyof typeof ExperimentKeys]?: Partial<ExperimentDefinition> } = {
  CONTROL: { name: "Control group" },
  OldHomePageAug2023: { ...landingPage("Earlier home page"), ...ended },
  StudentHomePageAug2023: { ...landingPage("Home page for students"), ...ended },
  MarketingComputerPage: landingPage("Landing page: computer science"),
  MarketingEngineeringPage: landingPage("Landing page: engineering"),
  MarketingLawPage: landingPage("Landing page: law"),
  MarketingMedicinePage: landingPage("Landing page: medicine"),
  MarketingPhdPage: landingPage("Landing page: PhD"),
  MarketingProductivityPage: landingPage("Landing page: productivity"),
  Sep2026InteractiveLearn: forComputers("Interactive learning"),
  Oct2026InteractiveLearnAndInteractiveOnboarding: forComputers("Interactive learning and onboarding"),
  Oct2026InteractiveLearnVideoOnboarding: forComputers("Interactive learning, video onboarding"),
  Oct2026InteractiveLearnShortZibbyDemoFirstOnboarding: forComputers("Interactive learning, tutor first"),
  Oct2026AITutorAndBeautifulQueue: forComputers("Tutor and redesigned queue"),
  Oct2026AITutorBeautifulQueueAndInteractiveOnboarding: forComputers("Tutor, redesigned queue and onboarding"),
  Oct2026BeautifulQueueOnly: { name: "Redesigned queue" },
  Oct2026BeautifulQueueRollout: { name: "Redesigned queue, staged release", activeFrom: Date.UTC(2026, 9, 27) },
};

/** Made from the keys, so that none can be without one. */
export const EXPERIMENTS = Object.fromEntries(
  Object.entries(ExperimentKeys).map(([name, key]) => [
    key,
    { ...DEFAULT, ...differences[name as keyof typeof ExperimentKeys] },
  ]),
) as Record<ExperimentKey, ExperimentDefinition>;

/**
 * Only own properties count, so a text such as "toString", which every plain object inherits, is
 * no key.
 */
export function isExperimentKey(text: string): text is ExperimentKey {
  return Object.hasOwn(EXPERIMENTS, text);
}

export function getExperimentDisplayName(key: ExperimentKey): string {
  return EXPERIMENTS[key].name ?? key;
}
