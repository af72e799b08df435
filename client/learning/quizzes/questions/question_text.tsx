import { createContext, type ReactElement, useContext } from "react";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import type { ExplainedText } from "#client/ui/needs.ts";
import { withLiteralSigns } from "./literal_signs.ts";

/** Around a question whose answer is shown: people can have its words explained. Before that, it would help with the answer. */
export const ExplainedQuestion = createContext<ExplainedText | undefined>(undefined);

interface QuestionTextProps {
  children: string;
  /** An option of one line: "- 5" is a number there, and no list. */
  isOption?: boolean;
  className?: string;
}

/** A question, an option or a right answer, with its formulas, tables and pictures. */
export function QuestionText({ children, isOption = false, className }: QuestionTextProps): ReactElement {
  const explained = useContext(ExplainedQuestion);
  return (
    <ReplyView
      inline={isOption && !children.trim().includes("\n")}
      className={`question-text ${className ?? ""}`}
      explained={explained}
    >
      {withLiteralSigns(children)}
    </ReplyView>
  );
}

/** What the student has typed: it is no Markdown, but for formulas. */
export function StudentText({ children, className }: { children: string; className?: string }): ReactElement {
  return (
    <ReplyView isPlain inline className={`whitespace-pre-wrap ${className ?? ""}`}>
      {children}
    </ReplyView>
  );
}
