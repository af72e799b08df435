/*
 * Ties each repetition score to its button, with a name, a label and two shortcuts, in one list
 * that gradeOf searches.
 */
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";

export interface GradeDescription {
  score: Grade;
  name: "AGAIN" | "HARD" | "GOOD" | "EASY";
  label: string;
  /** The first one is the one that is shown. */
  keys: readonly [ShortcutActionId, ShortcutActionId];
}

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;

/** In the order of their buttons. */
export const grades: readonly GradeDescription[] = [
  { score: AGAIN, name: "AGAIN", label: "Again", keys: ["QueueDontKnowIt", "QueueDontKnowIt2"] },
  { score: HARD, name: "HARD", label: "Hard", keys: ["QueueHard", "QueueHard2"] },
  { score: GOOD, name: "GOOD", label: "Good", keys: ["QueueMediumKnowIt", "QueueMediumKnowIt2"] },
  { score: EASY, name: "EASY", label: "Easy", keys: ["QueueKnowIt", "QueueKnowIt2"] },
];

/**
 * Relies on the list having an entry for each Grade. A score added without one would come back as
 * undefined and fail only where its description is used.
 */
export const gradeOf = (score: Grade): GradeDescription => grades.find((grade) => grade.score === score)!;
