import { type ComponentType, createContext, useContext } from "react";
import type { StudyReminderSchedule } from "#client/settings/study_reminders.ts";
import type { PhoneOnboardingRoutingState } from "./onboarding_flow.ts";

/** What the slides have been told. */
export interface PhoneOnboardingSelectionState {
  readonly primaryDevice?: "laptop" | "phone" | "tablet";
  /** Keys of topics, in the order in which they are gone through. */
  readonly selectedFlows: readonly string[];
  /** What quizzes are to be made of. */
  readonly selectedGenQuizzesSubflow?: string;
  readonly currentGpa?: number | null;
  readonly goalGpa?: number | null;
  readonly selectedStudyReminders?: StudyReminderSchedule;
  /** It may still be read in when the last page is left. Nothing when that fails. */
  readonly uploadedPdfZibId?: Promise<string | undefined>;
}

export interface UsageRecord {
  /** What was pressed. */
  button?: string;
  /** When it isn't the page as the flow knows it. */
  page?: string;
  /** The event that stands for this alone. */
  specificTrackable?: string;
}

/** The page on screen, and all that it can do to the world around it. In the canvas of developers that is nothing. */
export interface OnboardingStep {
  readonly isPreview: boolean;
  readonly routingState: PhoneOnboardingRoutingState;
  readonly selectionState: PhoneOnboardingSelectionState;
  updateSelectionState(answers: Partial<PhoneOnboardingSelectionState>): void;
  /** These go on from this page only: pressed twice, they still lead to the next one. After the last page, leaving takes a moment. */
  advanceOnboardingPage(): Promise<void> | undefined;
  jumpOnboardingPages(numPages: number): Promise<void> | undefined;
  startOnboardingFlow(flow: string): void;
  recordOnboardingPageSeen(record: UsageRecord): void;
  recordOnboardingButtonClick(record: UsageRecord): void;
  recordUsage(event: string): void;
  /** Answers whether it worked. */
  copyText(text: string): Promise<boolean>;
  /** Where people on a computer find the application. Some servers have no such place. */
  readonly webSite?: URL;
}

/** A button below a page. */
export interface OnboardingAction {
  label: string;
  isQuiet?: boolean;
  /** The event that stands for this button alone. */
  trackable?: string;
  /** Stands on the button once `run` has answered true. It has done its work then. */
  doneLabel?: string;
  run(step: OnboardingStep): unknown;
}

export interface OnboardingPage {
  component: ComponentType;
  /** In usage records and in the canvas. The name of the function is another one in a build. */
  componentName: string;
  /** The event that stands for this page alone. */
  trackable?: string;
  /** It tells by itself what was seen of it. */
  recordsItself?: boolean;
  actions?: readonly OnboardingAction[];
  combineActionsIntoRow?: boolean;
}

export interface PhoneOnboardingDefinition {
  flows: Readonly<Record<string, { pages: readonly OnboardingPage[] }>>;
  /** The events that count every page and every button, beside those that stand for one alone. */
  generalEvents?: { seen: string; clicked: string };
}

export const OnboardingStepContext = createContext<OnboardingStep | undefined>(undefined);

export function useOnboardingStep(): OnboardingStep {
  return useContext(OnboardingStepContext)!;
}
