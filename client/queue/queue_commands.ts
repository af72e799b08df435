/*
 * Maps the practice commands to their actions: switching the display, opening screens and grading
 * many cards at once. The editors and the bulk grading are imported when a command runs. The eight
 * answer commands share answerAll and differ only in score and scope.
 */
import type { CommandAction, CommandActions } from "#client/editor/commands/command_action.ts";
import { pages } from "#client/model/decks/needs.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { isBeautifulQueueDisplayMode, setQueueDisplayMode } from "./display_mode.ts";

/**
 * Must stand above queueCommands, whose answerAll calls read these constants while the module
 * loads.
 */
const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;

/** What the commands for practice do. */
export const queueCommands: CommandActions = {
  beautifulQueue: {
    isOn: isBeautifulQueueDisplayMode,
    run() {
      // Holds the new state, read before the mode is set, so that the mode and the message agree.
      const isOn = !isBeautifulQueueDisplayMode();
      setQueueDisplayMode(isOn ? "beautiful" : "compact");
      toast.info(isOn ? translate("Queue variant set to Beautiful.") : translate("Queue variant set to Compact."));
    },
  },
  flashcardsHome: { run: () => pages().open("Flashcards.home", {}) },
  editLaterQueue: {
    opens: true,
    run: async () => (await import("./schedules/edit_later_list.tsx")).openEditLaterList(),
  },
  editSrsData: {
    opens: true,
    run: async (lookup) => (await import("./schedules/srs_data_editor.tsx")).editSrsData(lookup),
  },
  answerDueAgain: answerAll(AGAIN),
  answerDueHard: answerAll(HARD),
  answerDueGood: answerAll(GOOD),
  answerDueEasy: answerAll(EASY),
  answerGoalAgain: answerAll(AGAIN, true),
  answerGoalHard: answerAll(HARD, true),
  answerGoalGood: answerAll(GOOD, true),
  answerGoalEasy: answerAll(EASY, true),
};

/**
 * Fixes score and scope when the command is built. By default the answers are not limited to what
 * remains of the current goal; the answerGoal commands pass true for that.
 */
function answerAll(score: Grade, limitToCurrentGoalRemaining = false): CommandAction {
  return {
    async run() {
      const { answerDueCardsInOpenQueue } = await import("./practice_screens/screen/bulk_answers.ts");
      // Awaited so that the promise of run settles, or fails, together with the grading.
      await answerDueCardsInOpenQueue({ score, limitToCurrentGoalRemaining });
    },
  };
}
