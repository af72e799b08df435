/*
 * Shows one exchange of an oral exam: a student's answer as a bubble, an examiner's words as plain
 * text with the hint and then the explanation boxed below.
 */
import type { ReactElement } from "react";
import { QuestionText, StudentText } from "../questions/question_text.tsx";
import type { OralExamExchange } from "./oral_exam_calls.ts";

/** What was said: the examiner at the left, the student at the right. */
export function OralExchange({ exchange }: { exchange: OralExamExchange }): ReactElement {
  const { explanation, hint, role, text } = exchange;
  if (role === "student") {
    return (
      <div className="max-w-[85%] self-end rounded-lg px-4 py-2.5 text-base zq-clr-background-tertiary">
        <StudentText>{text}</StudentText>
      </div>
    );
  }
  // Student turns have returned above. A hint or explanation that is missing or empty leaves no
  // box.
  return (
    <div className="flex flex-col gap-2 text-base">
      <QuestionText>{text}</QuestionText>
      {[hint, explanation].map(
        (extra) =>
          extra && (
            <div key={extra} className="rounded-md px-4 py-2.5 text-md zq-clr-background-accent">
              <QuestionText>{extra}</QuestionText>
            </div>
          ),
      )}
    </div>
  );
}
