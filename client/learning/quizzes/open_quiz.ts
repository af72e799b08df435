import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { enableOct2026PDFAITutorRightSidebar } from "#client/settings/experiments/feature_switches.ts";
import { openAfterWait } from "#client/ui/popups/after_wait.ts";

/** How other screens come to a quiz. Small, so that they can load it with themselves. */

interface OpeningOptions {
  initialQuestionIndex?: number;
  /** Also when there are open questions before it. */
  forceInitialQuestionIndex?: boolean;
  fromEmail?: boolean;
}

/** One question after another. */
export function openOneByOneTextPracticeExamPDF(
  examId: string,
  learnPdfZibId?: string,
  options: OpeningOptions = {},
): void {
  if (learnPdfZibId && enableOct2026PDFAITutorRightSidebar()) {
    pages().open("Next.quiz", { examId }, { learnPdfZibId });
  } else openPracticeExamWithOptions(examId, learnPdfZibId, options);
}

/** `visit`: where the user asked for it. It takes so long that people look away. */
export const openQuizAfterWait = (visit: object, open: () => void): Promise<void> =>
  openAfterWait(visit, open, { text: translate("Your quiz is ready."), label: translate("Open"), autoClose: false });

/** For links to one of its questions. */
export function openPracticeExamWithOptions(
  examId: string,
  learnPdfZibId: string | undefined,
  { forceInitialQuestionIndex, fromEmail, initialQuestionIndex }: OpeningOptions,
): void {
  const query = {
    ...(learnPdfZibId && { learnPdfZibId }),
    ...(initialQuestionIndex !== undefined && { initialQuestionIndex: String(initialQuestionIndex) }),
    ...(forceInitialQuestionIndex && { forceInitialQuestionIndex: "1" }),
    ...(fromEmail && { fromEmail: "1" }),
  };
  pages().open("OneByOneTextPracticeExamPDF", { examId }, Object.keys(query).length > 0 ? query : undefined);
}

export interface SessionQuizPart {
  examId: string;
  learnPdfZibId: string;
}

/** Guided, with a tutor beside it. The address leads back there after a reload. */
export function openSessionQuiz([part]: readonly SessionQuizPart[], _kind = "practice", _source = "pdf"): void {
  if (part) pages().open("Next.quiz", { examId: part.examId }, { learnPdfZibId: part.learnPdfZibId, session: "1" });
}

/** A quiz on a source: guided, where the tutor may be asked about it. */
export function openQuizOfSource(examId: string, source: ZibObject): void {
  const isGuided = Tracker.nonreactive(() => mayUseAi([source], AiFeature.AiTutor));
  if (isGuided) openSessionQuiz([{ examId, learnPdfZibId: source._id }]);
  else openOneByOneTextPracticeExamPDF(examId, source._id);
}

/** With a set-up it begins at once, else it asks for one. */
export function openOralExam(
  sourceIds: readonly string[],
  sectionId?: string,
  setup?: Readonly<Record<string, string>>,
): void {
  const sources = [...new Set(sourceIds)].join(",");
  pages().open("Next.oralExam", {}, { sources, ...(sectionId && { sectionId }), ...setup });
}
