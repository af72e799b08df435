/*
 * Turns the outcome of an exam into a title and a subtitle. The branches run from the most special
 * case to the most general and the first match returns, so moving one changes which scores reach
 * those below it. The random number comes in as an argument, so the same outcome and number lead
 * to the same message. The texts are built inside functions, so they are translated at the time of
 * the call and not once at loading.
 */
import { translate } from "#client/runtime/translate.ts";

export interface ResultsMessage {
  title: string;
  subtitle: string;
}

interface Outcome {
  scorePercent: number;
  topicsNeedingReviewCount: number;
  /** The exam belongs to a section, whose topics it has changed. */
  showProgressUpdate: boolean;
}

/** What to say to a result. `pick` is from 0 to 1 and chooses among the variants. */
export function pickResultsMessage(
  { scorePercent, topicsNeedingReviewCount: count, showProgressUpdate }: Outcome,
  pick: number,
): ResultsMessage {
  // The remainder matters only when `pick` is exactly 1: with four variants 0.6 gives index 2,
  // while 1 gives 4, which wraps to 0 and does not run past the end. The list must not be empty,
  // as the `!` hides an undefined result.
  const one = <T>(variants: readonly T[]): T => variants[Math.floor(pick * variants.length) % variants.length]!;
  // A score of 100 alone is not enough. With two topics still to review it goes on to the topic
  // messages, and without a progress update to those for 90 and more.
  if (showProgressUpdate && count === 0 && scorePercent === 100) {
    return one([
      message(translate("Outstanding!"), translate("You really know your stuff! Are you a genius?")),
      message(translate("Flawless!"), translate("Every single question, nailed it!")),
      message(translate("Perfection!"), translate("You crushed it. Nothing more to say.")),
      message(translate("Incredible!"), translate("A perfect score! You've mastered this material.")),
    ]);
  }
  // Stands before the branch for topics, so that somebody with nothing right is encouraged and not
  // told how many topics are left.
  if (scorePercent === 0) {
    return one([
      message(translate("You've got this!"), translate("You're just getting started.")),
      message(translate("Don't worry!"), translate("Every expert was once a beginner.")),
      message(translate("Keep going!"), translate("This is your starting point, not your finish line.")),
      message(translate("It's a start!"), translate("Now you know what to focus on.")),
    ]);
  }
  if (showProgressUpdate && count > 0) {
    // Both draws use the same `pick` and lists of four, so they land on the same position: 0.3
    // gives the second title with the second subtitle. Lists of different lengths would break this
    // pairing.
    return message(
      one(scorePercent >= 80 ? goodTitles() : fairTitles()),
      one(count === 1 ? oneTopic() : topics(count)),
    );
  }
  if (scorePercent >= 90) {
    return one([
      message(
        translate("Outstanding work!"),
        translate("You really know this material. Keep practicing to lock it in."),
      ),
      message(
        translate("Impressive!"),
        translate("You've got a strong grip on this. A little more practice and it's locked in."),
      ),
      message(translate("Excellent!"), translate("Nearly flawless. Keep it up to make it stick.")),
      message(translate("Superb!"), translate("You're really nailing this material.")),
    ]);
  }
  if (scorePercent >= 70) {
    return one([
      message(
        translate("Great job, Keep going!"),
        translate("You are close. A few more questions will help reinforce the tricky parts."),
      ),
      message(translate("Nice work!"), translate("You're getting the hang of it. Keep pushing through.")),
      message(translate("Looking good!"), translate("A solid foundation. Focus on the gaps and you'll master it.")),
      message(
        translate("Well done!"),
        translate("You're on your way. A bit more practice on the tough spots will help."),
      ),
    ]);
  }
  // What is left are scores above 0 and below 70 with no topics to report.
  return one([
    message(translate("You've got this!"), translate("You're just getting started.")),
    message(translate("Keep at it!"), translate("Practice makes progress. Try again to improve.")),
    message(translate("Room to grow!"), translate("Every attempt brings you closer to mastery.")),
    message(translate("Don't give up!"), translate("Focus on the areas you missed and try again.")),
  ]);
}

const message = (title: string, subtitle: string): ResultsMessage => ({ title, subtitle });

const goodTitles = () => [
  translate("Great job, Keep going!"),
  translate("Almost there!"),
  translate("Strong work!"),
  translate("Well done!"),
];

const fairTitles = () => [
  translate("Nice progress, Keep going!"),
  translate("Solid effort!"),
  translate("You're building momentum!"),
  translate("On the right track!"),
];

const oneTopic = () => [
  translate("One topic still needs review to master this section."),
  translate("Just one topic left to review. You are almost there!"),
  translate("One more topic to go before you master this section."),
  translate("You're one topic away from mastering this section."),
];

/**
 * Used for two topics and more, since a count of 1 goes to `oneTopic`, which needs no number.
 */
const topics = (count: number) => [
  translate("{{count,number}} topics still need review to master this section.", { count }),
  translate("Review {{count,number}} more topics to master this section.", { count }),
  translate("{{count,number}} topics to go. Keep reviewing!", { count }),
  translate("You're {{count,number}} topics away from mastering this section.", { count }),
];
