import type { TutorGrading } from "#client/ai/queue_tutor/tutor_message.ts";
import type { TutorResult } from "#client/ui/registries/tutor_card.ts";

/** How an answer was judged, in the words in which the tutor is told of it. */
export function gradingOf({ lines, aiGradeUnavailable }: TutorResult): TutorGrading {
  // What is private has no words here.
  const missing = lines.flatMap(({ correct, typed }) => (typed === "" && correct) || []);
  const remarks = lines.flatMap(({ ai }) => ai?.remark ?? []);
  return {
    verdict: aiGradeUnavailable ? "unclear" : verdictOf(lines),
    ...(missing.length > 0 && { missing: missing.join(", ") }),
    ...(remarks.length > 0 && { note: remarks.join(" ") }),
  };
}

function verdictOf(lines: TutorResult["lines"]): TutorGrading["verdict"] {
  const wrong = lines.filter(({ verdict }) => verdict === "mismatch");
  if (wrong.length === 0) return lines.every(({ verdict }) => verdict === "match") ? "match" : "match-typos";
  return wrong.length < lines.length || wrong.some(({ ai }) => ai?.choice === "PARTIAL") ? "partial" : "mismatch";
}
