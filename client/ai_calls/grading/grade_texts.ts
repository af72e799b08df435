import type { AiDecisionReply } from "../calls/decisions.ts";
import { extractTaggedSections } from "../replies/tagged_sections.ts";

/** What a model says about an answer. While more of it comes, the grade is missing until it is whole: "R" is not "wrong". */
export interface GradeResult {
  grade?: string;
  isRight?: boolean;
  textToDisplay?: string;
  rightPart?: string;
  wrongPart?: string;
  /** What the grader thinks is wrong with the card itself. */
  cardCorrectness?: string;
}

export function parseGradeResult(output: string): GradeResult {
  const { GRADE } = extractTaggedSections(output, ["GRADE"], { removeAfterUnclosedTags: true });
  const texts = extractTaggedSections(output, ["TEXT", "RIGHT_PART", "WRONG_PART", "CARD_CORRECTNESS"]);
  const textOf = (name: keyof typeof texts) => texts[name]?.trim() || undefined;
  const grade = GRADE?.trim().toUpperCase() || undefined;
  return {
    grade,
    isRight: grade?.startsWith("RIGHT"),
    textToDisplay: textOf("TEXT"),
    rightPart: textOf("RIGHT_PART"),
    wrongPart: textOf("WRONG_PART"),
    cardCorrectness: textOf("CARD_CORRECTNESS"),
  };
}

/** How much of the answer is there. */
export interface GradingDecision {
  /** "COMPLETE", "PARTIAL" or "WRONG". */
  choice: string;
  facets: {
    /** "conflicting" when the answer says something else. */
    core?: string;
    /** Which details are missing. */
    details?: string;
  };
}

export function readGradingDecision({ answers }: AiDecisionReply): GradingDecision {
  const choice = answers.assessment?.choice;
  if (!choice) throw new Error("The answer holds no assessment.");
  return { choice, facets: { core: answers.core?.choice, details: answers.details?.choice } };
}

/** An equal answer needs no AI. */
export function decideLocally(payload: {
  correct_answer?: unknown;
  student_answer?: unknown;
}): GradingDecision | undefined {
  const [correct, given] = [payload.correct_answer, payload.student_answer].map((text) =>
    typeof text === "string" ? text.trim().toLowerCase() : "",
  );
  return correct !== "" && correct === given ? { choice: "COMPLETE", facets: {} } : undefined;
}

export interface AnswerExplanation {
  /** The parts of the right answer that were not said. */
  missing: string[];
  /** How the answer conflicts with the right one. */
  note?: string;
  /** The text had another form than it should. */
  malformed?: { category: string; detail: string };
  facets: GradingDecision["facets"];
}

export function parseAnswerExplanation(
  output: string,
  facets: GradingDecision["facets"],
  isPartial: boolean,
): AnswerExplanation {
  const { MISSING, NOTE } = extractTaggedSections(output, ["MISSING", "NOTE"]);
  const missing = (MISSING ?? "").split("\n").flatMap((line) => line.replace(/^\s*[-*]\s+/, "").trim() || []);
  const hasForm = MISSING !== undefined || NOTE !== undefined;
  const malformed = isPartial || hasForm ? undefined : { category: "no-sections", detail: output.slice(0, 100) };
  return { missing, note: NOTE?.trim() || undefined, ...(malformed && { malformed }), facets };
}
