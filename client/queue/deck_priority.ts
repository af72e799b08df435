/*
 * Describes the priorities a deck can have and builds the menu that changes them. Choosing an
 * entry either opens the exam setup or goes through changePriority, which stores the status, waits
 * for the jobs that follow from it and then computes today's goal anew. The menu reads the status
 * when it is built, so it has to be built again to show a change.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { translate } from "#client/runtime/translate.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import {
  CheckCircleActiveIcon,
  CircleIcon,
  ExamPadFilledIcon,
  LayersIcon,
  PauseOutlineIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { flashcardScreens } from "./needs.ts";

export interface DeckPriority {
  status: DeckStatus;
  name: string;
  description: string;
  icon: Icon;
}

/** How much the user wants to practise a deck, from most to least. */
export const deckPriorities = (): DeckPriority[] => [
  {
    status: DeckStatus.UpcomingExam,
    name: translate("Exam"),
    description: translate("Spread over the days until its date"),
    icon: ExamPadFilledIcon,
  },
  {
    status: DeckStatus.Active,
    name: translate("Currently Studying"),
    description: translate("Comes first each day"),
    icon: CheckCircleActiveIcon,
  },
  {
    status: DeckStatus.Maintaining,
    name: translate("Maintaining"),
    description: translate("Comes when the others are done"),
    icon: LayersIcon,
  },
  {
    status: DeckStatus.Paused,
    name: translate("Paused"),
    description: translate("Its cards are not practiced"),
    icon: PauseOutlineIcon,
  },
  {
    status: DeckStatus.NoPriority,
    name: translate("No Priority"),
    description: translate("Practiced like cards of no deck"),
    icon: CircleIcon,
  },
];

/** Today's goal is about the decks as they are now, not as they were this morning. */
async function changePriority(zib: ZibObject, status: DeckStatus): Promise<void> {
  await zib.setDeckStatus(status);
  // If the deck does not report the new status after the write, the goal is left as it is.
  if (zib.getDeckStatus() !== status) return;
  // Cards rest and wake behind what their decks say.
  await waitUntilFinishedAllConsumerJobs();
  // Imported on demand, so the goal code is loaded only once a priority has really changed.
  const { resetAndComputeTodaysDailyGoalParts } = await import("#client/cards/todays_goal/todays_goal.ts");
  await resetAndComputeTodaysDailyGoalParts({ nonExam: true, reason: "deck_priority_changed" }, zib.owner);
}

/** Chooses the priority of a document. */
export function priorityMenu(zib: ZibObject): MenuEntry {
  const present = zib.getDeckStatus();
  return {
    label: translate("Priority"),
    description: deckPriorities().find(({ status }) => status === present)?.name,
    options: priorityOptions(zib),
  };
}

/** An exam needs its date first. */
export function priorityOptions(zib: ZibObject): MenuEntry[] {
  const present = zib.getDeckStatus();
  // The exam entry opens the setup even when the deck is an exam already, and does nothing where
  // no such screen is provided. Any other entry that is already selected is ignored, which spares
  // the wait and the new goal. Errors are reported here, as the menu does not wait for the change.
  const choose = (status: DeckStatus) => {
    if (status === DeckStatus.UpcomingExam) flashcardScreens().openExamSetup?.(zib);
    else if (status !== present) void changePriority(zib, status).catch(captureException);
  };
  return deckPriorities().map(({ description, icon, name, status }) => ({
    label: name,
    description,
    artwork: icon,
    isSelected: status === present,
    action: () => choose(status),
  }));
}
