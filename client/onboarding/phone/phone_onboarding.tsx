/*
 * Runs the onboarding for real: it keeps the visited pages and the answers in state, and builds a
 * new step from them on each render. Slides and buttons act through that step, which either adds a
 * page to the trail or, when pageAfter finds none, leaves. Leaving waits for an uploaded file,
 * reports the finish, opens a screen and then sets the reminders. A step sees the answers of its
 * own render, so an answer given in the same handler as a jump isn't yet known to that jump.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import type { StudyReminderSchedule } from "#client/settings/study_reminders.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import {
  firstPageOf,
  GENERAL_FLOW,
  getOnboardingPageKey,
  type PhoneOnboardingRoutingState,
  pageAfter,
} from "./onboarding_flow.ts";
import { OnboardingFrame } from "./onboarding_frame.tsx";
import type {
  OnboardingStep,
  PhoneOnboardingDefinition,
  PhoneOnboardingSelectionState,
  UsageRecord,
} from "./onboarding_step.ts";

interface PhoneOnboardingProps {
  definition: PhoneOnboardingDefinition;
  /** From now on nobody is sent here. */
  onFinish(how: "COMPLETED" | "SKIPPED"): Promise<unknown>;
  onRemind(schedule: StudyReminderSchedule): Promise<unknown>;
}

/** Leads through the pages, from the first one of all. */
export function PhoneOnboarding({ definition, onFinish, onRemind }: PhoneOnboardingProps): ReactElement {
  /** All pages so far, with the one on screen at the end. */
  const [trail, setTrail] = useState<readonly PhoneOnboardingRoutingState[]>([{ flow: null, flowProgress: 0 }]);
  const [selectionState, setSelectionState] = useState<PhoneOnboardingSelectionState>({ selectedFlows: [] });
  // A ref and not state, because a second call has to see the change at once, without waiting for
  // a render.
  const isLeaving = useRef(false);
  const routingState = trail.at(-1)!;
  const { flow, flowProgress } = routingState;
  const page = definition.flows[flow ?? GENERAL_FLOW]!.pages[flowProgress]!;

  const leave = async (how: "COMPLETED" | "SKIPPED") => {
    const { selectedStudyReminders: reminders, uploadedPdfZibId } = selectionState;
    // Who skips doesn't want to wait for it, and may do so meanwhile.
    const pdfId = how === "COMPLETED" ? await uploadedPdfZibId : undefined;
    // Checked after the wait and not before: whoever presses Skip during a slow upload gets out,
    // and the first call then stops here when the upload is through.
    if (isLeaving.current) return;
    isLeaving.current = true;
    try {
      const pdf = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(pdfId);
      await onFinish(how);
      if (pdf) await pdf.zoomIntoZib();
      else pages().open("MobileHome", {});
    } catch (error) {
      // Or there would be no way out.
      isLeaving.current = false;
      throw error;
    }
    // Comes after the new screen is opened, and for those who skip as well, if they had chosen
    // days. An empty list of days sets nothing. A failure here no longer reopens the way out.
    if (reminders?.days.length) await onRemind(reminders);
  };
  const goTo = (next: PhoneOnboardingRoutingState | undefined) => {
    if (!next) return leave("COMPLETED");
    // Compares by identity with the page this step was made for. Two quick presses on page 0 both
    // ask for page 1; the second finds page 1 at the end already and changes nothing.
    setTrail((before) => (before.at(-1) === routingState ? [...before, next] : before));
  };
  // `given` is spread last, so a slide can report a page name of its own. A specific event is sent
  // by itself and also named within the general one.
  const record = (generalEvent: string | undefined, { specificTrackable, ...given }: UsageRecord) => {
    const where = { page: getOnboardingPageKey({ ...page, ...routingState }), flow, flowProgress };
    if (generalEvent) void recordUsage(generalEvent, { ...where, ...given, specificTrackable });
    if (specificTrackable) void recordUsage(specificTrackable);
  };
  const jump = (numPages: number) => goTo(pageAfter(definition, routingState, selectionState.selectedFlows, numPages));
  const step: OnboardingStep = {
    isPreview: false,
    routingState,
    selectionState,
    // Merges into the latest state, so several answers in one handler add up instead of
    // overwriting one another.
    updateSelectionState: (answers) => setSelectionState((before) => ({ ...before, ...answers })),
    advanceOnboardingPage: () => jump(1),
    jumpOnboardingPages: jump,
    startOnboardingFlow: (key) => void goTo(firstPageOf(key)),
    recordOnboardingPageSeen: (given) => record(definition.generalEvents?.seen, given),
    recordOnboardingButtonClick: (given) => record(definition.generalEvents?.clicked, given),
    recordUsage: (event) => void recordUsage(event),
    copyText,
    webSite: webAppBaseUrl ? new URL(webAppBaseUrl) : undefined,
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each time that a page is shown
  useEffect(() => {
    // Going back puts an earlier routing object at the end again, so that page is counted once
    // more. New answers leave the object as it is and count nothing.
    if (!page.recordsItself) step.recordOnboardingPageSeen({ specificTrackable: page.trackable });
  }, [routingState]);
  return (
    <OnboardingFrame
      definition={definition}
      step={step}
      onBack={() => setTrail((before) => (before.length > 1 ? before.slice(0, -1) : before))}
      onSkip={() => {
        step.recordOnboardingButtonClick({ button: "Skip" });
        void leave("SKIPPED");
      }}
    />
  );
}

async function copyText(text: string): Promise<boolean> {
  try {
    // Inside the try also because browsers offer no clipboard object on insecure pages; the error
    // from that becomes false like a refusal.
    await navigator.clipboard.writeText(text);
    return true;
  } catch (error) {
    console.error(messageOf(error));
    return false;
  }
}
