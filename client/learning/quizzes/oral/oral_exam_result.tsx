/*
 * Shows the grade of a finished oral exam: the band, the marks for each criterion, strengths and
 * weaknesses, and the questions that were asked. `OralExamResult` joins the grade with the
 * questions by their number, and each joined pair becomes a row that opens to show what was said.
 * The lists go through `Part`, which leaves out a section with nothing in it. The page changes
 * nothing in the exam; the only state is whether a row is open.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { QuestionText } from "../questions/question_text.tsx";
import { ResultMark } from "../screen/review_list.tsx";
import type { AskedOralQuestion, OralExamGrade } from "./oral_exam_calls.ts";
import { formatOf, type OralExamSetup } from "./oral_exam_tables.ts";
import { OralExchange } from "./oral_exchange.tsx";

/**
 * Functions and not texts, so that `translate` runs when the page is rendered and not when the
 * module is loaded. The labels of the verdicts do the same.
 */
const bands: Record<OralExamGrade["band"], () => string> = {
  distinction: () => translate("Distinction"),
  merit: () => translate("Merit"),
  pass: () => translate("Pass"),
  fail: () => translate("Not passed yet"),
};

type Verdict = OralExamGrade["questions"][number]["verdict"];

/**
 * A partial answer is neither right nor wrong, so it carries the "ungraded" mark; its label tells
 * it apart from a question without a grade.
 */
const verdicts: Record<Verdict, { label(): string; result: "right" | "wrong" | "ungraded" }> = {
  strong: { label: () => translate("Known"), result: "right" },
  partial: { label: () => translate("Partly known"), result: "ungraded" },
  weak: { label: () => translate("To repeat"), result: "wrong" },
};

const notGraded = { label: () => translate("Not graded"), result: "ungraded" as const };

/** Each criterion is marked out of these. */
const MOST_POINTS = 10;

interface OralExamResultProps {
  grade: OralExamGrade;
  setup: OralExamSetup;
  questions: readonly AskedOralQuestion[];
  onAgain(): void;
  onBackToSections(): void;
}

export function OralExamResult({ grade, questions, setup, ...props }: OralExamResultProps): ReactElement {
  // The grade names its criteria by id, and the format of the set-up has the labels for them. An
  // id that the format doesn't know is shown as it is. A score of 7 fills the bar to (100 * 7) /
  // 10 = 70%.
  const { criteria } = formatOf(setup);
  return (
    <Page>
      <PageTitle>{bands[grade.band]()}</PageTitle>
      <p className="text-base zq-clr-content-secondary">{grade.verdict}</p>
      <div className="mt-6 flex flex-wrap gap-2">
        <Button kind="primary" size="large" onClick={props.onAgain}>
          {translate("New oral exam")}
        </Button>
        <Button kind="quiet" size="large" onClick={props.onBackToSections}>
          {translate("Back To Sections")}
        </Button>
      </div>
      <Part title={translate("Criteria")}>
        {grade.criteria.map(({ feedback, id, score }) => (
          <li key={id} className="flex flex-col gap-1 py-1.5">
            <span className="flex items-center gap-3 text-ui">
              <span className="min-w-0 flex-1 font-medium">
                {criteria.find((criterion) => criterion.id === id)?.label ?? id}
              </span>
              <ProgressBar aria-hidden percentage={(100 * score) / MOST_POINTS} className="w-24!" />
              <span className="w-16 text-end tabular-nums">
                {translate("{{points, number}} of {{most, number}}", { points: score, most: MOST_POINTS })}
              </span>
            </span>
            <span className="text-base zq-clr-content-secondary">{feedback}</span>
          </li>
        ))}
      </Part>
      <Part title={translate("What went well")}>
        {grade.strengths.map((strength) => (
          <li key={strength} className="py-1 text-base">
            {strength}
          </li>
        ))}
      </Part>
      <Part title={translate("What to work on")}>
        {grade.weaknesses.map(({ feedback, topic }) => (
          <li key={topic} className="py-1 text-base">
            {translate("<topic></topic>: {{feedback}}", {
              feedback,
              // Given as an element, so that each translation can put the bold topic where its
              // sentence needs it.
              topic: () => <strong key="topic">{topic}</strong>,
            })}
          </li>
        ))}
      </Part>
      <Part title={translate("Questions")}>
        {questions.flatMap((question, i) => {
          // Grades count questions from 1 and the array from 0: the question at `i` 0 has the
          // grade with `index` 1. Matching by number still works when some questions have no
          // grade.
          const graded = grade.questions.find(({ index }) => index === i + 1);
          // A question that the exam never reached has neither a grade nor an exchange, and is
          // left out. One that was asked but not graded still gets its row.
          const isAsked = graded || question.exchanges.length > 0;
          // The empty array makes `flatMap` add nothing. A null would count as a child, and `Part`
          // would show the heading over an empty list.
          return isAsked ? (
            <ReviewedQuestion key={question.question} {...graded} index={i + 1} question={question} />
          ) : (
            []
          );
        })}
      </Part>
    </Page>
  );
}

interface ReviewedQuestionProps {
  /** From 1. */
  index: number;
  question: AskedOralQuestion;
  /** Nothing for one that got no grade of its own. */
  verdict?: Verdict;
  /**
   * Comes from the same grade as `verdict`, so without a grade both are missing.
   */
  note?: string;
}

/** Opens what was said, and what belongs to the answer. */
function ReviewedQuestion({ index, note, question, verdict }: ReviewedQuestionProps): ReactElement {
  // Kept in each row, so several questions can be open at once.
  const [isOpen, setOpen] = useState(false);
  const { label, result } = verdict ? verdicts[verdict] : notGraded;
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex min-h-10 w-full items-center gap-3 text-start text-base hover:zq-clr-background-tertiary"
      >
        <ResultMark result={result} label={label()} />
        <span className="w-6 text-end text-sm zq-clr-content-secondary">{index}</span>
        <span className={`min-w-0 flex-1 truncate ${isOpen ? "font-semibold" : ""}`}>
          {question.topic || question.question}
        </span>
        <span className="text-sm zq-clr-content-secondary">{label()}</span>
        <ChevronRightIcon size={16} className={`transition-transform ${isOpen ? "rotate-90" : "rtl:-scale-x-100"}`} />
      </button>
      {isOpen && (
        <div className="ms-[60px] flex flex-col gap-4 pt-1 pb-5">
          {question.stem && <QuestionText className="text-base">{question.stem}</QuestionText>}
          {question.exchanges.map((exchange, n) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: what was said doesn't change any more
            <OralExchange key={n} exchange={exchange} />
          ))}
          {note && <p className="rounded-md px-4 py-2.5 text-md zq-clr-background-accent">{note}</p>}
          {question.keyPoints.length > 0 && (
            <div>
              <div className="font-medium text-ui zq-clr-content-secondary">
                {translate("What belongs to the answer")}
              </div>
              <ul className="list-disc ps-5 text-base">
                {question.keyPoints.map((point) => (
                  <li key={point}>{point}</li>
                ))}
              </ul>
            </div>
          )}
        </div>
      )}
    </li>
  );
}

function Part({ title, children }: { title: string; children: readonly ReactNode[] }): ReactElement | null {
  // Its only child in the JSX is the mapped list, so `children` is that array itself and its
  // length is the number of rows.
  if (children.length === 0) return null;
  return (
    <section className="mt-7 border-t pt-5">
      <h2 className="mb-1 font-semibold text-ui">{title}</h2>
      <ul>{children}</ul>
    </section>
  );
}
