import { queueSettings } from "../../queue_settings.ts";
import { compareAnswers, type Verdict } from "./answer_comparison.ts";

/** One thing that the card asks for, beside what was typed for it. */
export interface TypedLine {
  correct: string;
  typed: string;
  verdict: Verdict;
  ai?: AiVerdict;
}

/** What an AI says of an answer. */
export interface AiVerdict {
  /** "COMPLETE", "PARTIAL" or "WRONG". Anything else leaves it open. */
  choice: string;
  /** What matters was there, though details are missing. */
  countsAsRecalled?: boolean;
  /** What is missing or conflicts, as soon as it is known. */
  remark?: string;
  /** What may be wrong with the card itself. */
  doubtAboutCard?: string;
}

export interface TypedAnswer {
  /** In the order of the correct answers. */
  lines: readonly TypedLine[];
  /** The user wants an AI to judge what is not the same letter by letter, and none did. */
  aiGradeUnavailable: boolean;
  /** An AI is looking at it. Until then the comparison of the texts stands. */
  isChecking?: boolean;
  /** It was asked once more, and still could not tell. */
  hasFailedAgain?: boolean;
}

/** Of several answers each may be typed in any place: first those are paired that agree, then the rest in their order. */
export function gradeTypedAnswer(
  typed: readonly string[],
  correct: readonly string[],
  fuzziness = queueSettings.typeInAnswerFuzziness.getNonReactive(),
): TypedAnswer {
  // Small slips need no AI.
  const ownFuzziness = fuzziness === "ai" ? "fuzzy_match" : fuzziness;
  const unpaired = typed.filter((text) => text.trim() !== "");
  const paired = new Map<number, TypedLine>();
  for (const verdict of ["match", "match-typos", "mismatch"] as const) {
    correct.forEach((text, i) => {
      const found = paired.has(i)
        ? -1
        : unpaired.findIndex((each) => compareAnswers(each, text, ownFuzziness) === verdict);
      if (found >= 0) paired.set(i, { correct: text, typed: unpaired.splice(found, 1)[0]!, verdict });
    });
  }
  const lines = correct.map((text, i): TypedLine => paired.get(i) ?? { correct: text, typed: "", verdict: "mismatch" });
  return { lines, aiGradeUnavailable: fuzziness === "ai" && lines.some(isOpen) };
}

/** A part of a picture need not have a label. Then only the user can tell whether the answer is right. */
export const isComparable = ({ correct }: Pick<TypedLine, "correct">): boolean => correct !== "";

/** The texts differ, and no AI has judged it yet. */
export const isOpen = ({ ai, correct, typed, verdict }: TypedLine): boolean =>
  typed !== "" && verdict === "mismatch" && !ai && isComparable({ correct });

export function withAiVerdict(answer: TypedAnswer, place: number, ai: AiVerdict): TypedAnswer {
  const verdict = ai.choice === "COMPLETE" || ai.countsAsRecalled ? "match-typos" : "mismatch";
  return { ...answer, lines: answer.lines.with(place, { ...answer.lines[place]!, ai, verdict }) };
}

/** What no AI has judged by now stays as the texts compare. */
export function afterChecking({ lines }: TypedAnswer, isSecondTry: boolean): TypedAnswer {
  const aiGradeUnavailable = lines.some(isOpen);
  return { lines, aiGradeUnavailable, hasFailedAgain: aiGradeUnavailable && isSecondTry };
}

/** Or nobody can say otherwise, as long as something was typed. */
export const isRight = (line: TypedLine): boolean =>
  isComparable(line) ? line.verdict !== "mismatch" : line.typed.trim() !== "";
