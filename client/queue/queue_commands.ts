import type { CommandAction, CommandActions } from "#client/editor/commands/command_action.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;

/** What the commands for practice do. */
export const queueCommands: CommandActions = {
  answerDueAgain: answerAll(AGAIN),
  answerDueHard: answerAll(HARD),
  answerDueGood: answerAll(GOOD),
  answerDueEasy: answerAll(EASY),
  answerGoalAgain: answerAll(AGAIN, true),
  answerGoalHard: answerAll(HARD, true),
  answerGoalGood: answerAll(GOOD, true),
  answerGoalEasy: answerAll(EASY, true),
};

function answerAll(score: Grade, limitToCurrentGoalRemaining = false): CommandAction {
  return {
    async run() {
      const { answerDueCardsInOpenQueue } = await import("./screen/bulk_answers.ts");
      await answerDueCardsInOpenQueue({ score, limitToCurrentGoalRemaining });
    },
  };
}
