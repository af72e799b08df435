/*
 * Names the ways in which writing a quiz can end without questions, and turns each into a message.
 * The error carries the reason and the counts from where the writer gave up to where the failure
 * is described. Describing isn't free of effects: for rejected questions it also sends a report,
 * so it should be called once for each failure.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";

export type QuizGenerationFailure = "nothing_to_cover" | "no_questions_generated" | "all_questions_rejected";

export interface RejectionSummary {
  iterationCount: number;
  generatedQuestionCount: number;
  rejectedQuestionCount: number;
  /** By quality class. */
  rejectionCounts: Readonly<Record<string, number>>;
}

/** A run of the writer ended without one good question. */
export class QuizNoQuestionsError extends Error {
  /**
   * The reason also becomes the error's `message`. That is a code for logs; the words for the user
   * come from `describeQuizGenerationFailure`.
   */
  constructor(
    readonly reason: QuizGenerationFailure,
    readonly summary?: RejectionSummary,
    /** By their paths: questions were written about them, and none was good. */
    readonly topicsWithoutGoodQuestions: readonly string[] = [],
  ) {
    super(reason);
  }
}

interface QuizOfFailure {
  learnPdfZibId: string;
  isSectionQuiz: boolean;
  /**
   * May be missing, which counts as an ordinary text and is reported as "none".
   */
  sourceClassification?: string;
}

/** For the user, and whether the makers should hear of it. */
export function describeQuizGenerationFailure(
  reason: QuizGenerationFailure,
  summary: RejectionSummary | undefined,
  { isSectionQuiz, learnPdfZibId, sourceClassification }: QuizOfFailure,
): { message: string; isReportable: boolean } {
  // Such a text is expected to yield no questions, so two of the three failures below aren't
  // reported for it.
  const isNonsense = sourceClassification === "NONSENSE";
  // Each reason returns, so there is no default. With strict checks, a reason added to the type
  // without a case here is a compile error.
  switch (reason) {
    case "nothing_to_cover":
      return {
        message: isSectionQuiz
          ? translate("There's nothing in this section we can quiz you on.")
          : translate("There's nothing in this document we can quiz you on."),
        isReportable: true,
      };
    case "no_questions_generated":
      return {
        message: isSectionQuiz
          ? translate("This section doesn't have enough readable content to make questions from.")
          : translate("This document doesn't have enough readable content to make questions from."),
        isReportable: !isNonsense,
      };
    case "all_questions_rejected":
      if (!isNonsense) {
        // Sent from here because the counts belong in it. The fixed fingerprint makes Sentry group
        // these reports as one issue, whatever their tags.
        reportErrorToSentry("Learn PDF quiz rejected every question it wrote", {
          level: "warning",
          fingerprint: ["learn-pdf-quiz-all-questions-rejected"],
          tags: {
            quizKind: isSectionQuiz ? "section" : "document",
            sourceClassification: sourceClassification ?? "none",
          },
          extra: { learnPdfZibId, ...summary },
        });
      }
      // Not reportable, since the report has gone out above and a second from the caller would
      // double it.
      return {
        message: isSectionQuiz
          ? translate(
              "We couldn't write good questions for these topics, so we've skipped them. You can move on to the next section.",
            )
          : translate("We couldn't write good questions from this document."),
        isReportable: false,
      };
  }
}
