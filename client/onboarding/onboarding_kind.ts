import { z } from "zod";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const KEY = "pre-selected-onboarding-kind";
const OnboardingKind = z.enum(["default", "ai_utility"]);
/** "ai_utility": for who comes for what AI makes of their PDF. They bring it first. */
export type OnboardingKind = z.infer<typeof OnboardingKind>;

/** For this device. The page's console has it too. */
export const selectOnboardingKind = (kind: OnboardingKind): void => localStorageIfAny()?.setItem(KEY, kind);

/** Whatever else is stored there, nobody's first steps may fail by it. */
export const getPreselectedOnboardingKind = (): OnboardingKind =>
  OnboardingKind.catch("default").parse(readLocalStorage(KEY));
