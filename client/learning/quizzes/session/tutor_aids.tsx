/*
 * Helps with a question whose answer is shown, by an explanation in steps and by the pages it came
 * from. TutorAids decides which of the two appear. The Refresher finds the source, streams a
 * prompt's reply through the parser into its state, marks the quoted passages in the question and
 * passes the words on to its parent. The thumbnails and showerOfSource share pagesOfQuestion, so
 * both lead to the same place in the source.
 */
import { type ReactElement, type RefObject, useEffect, useRef, useState } from "react";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SentenceExplanationSkeleton } from "#client/ui/display/tutor_chat.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { LightbulbOutlineIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceReading } from "../../needs.ts";
import { runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import { PageThumbnails } from "../../plan/source_text/page_thumbnails.tsx";
import { findSource } from "../exam/exam_store.ts";
import { type NormalizedExamQuestion, textOfSelectedAnswer } from "../questions/exam_questions.ts";
import { QuestionText } from "../questions/question_text.tsx";
import { type ExplanationSteps, parseExplanationSteps } from "./explanation_steps.ts";
import { showQuotedPassages } from "./quoted_passages.ts";
import { watchScrolling } from "./scrolled_away.ts";

interface TutorAidsProps {
  exam: PracticeExam;
  question: NormalizedExamQuestion;
  section?: LearnPdfSection;
  hasTutor: boolean;
  isMissed: boolean;
  /** Where the question stands on the page. */
  asked: RefObject<HTMLElement | null>;
  /** With the words of an explanation that stands there now. */
  onExplained(texts: readonly string[]): void;
}

/** Below a question whose answer is shown: what was missed in steps, and where it stands in the source. */
export function TutorAids({ hasTutor, isMissed, ...props }: TutorAidsProps): ReactElement {
  const { exam, question, section } = props;
  const pages = pagesOfQuestion(exam, question, section);
  return (
    <div className="mx-auto flex w-full max-w-[720px] flex-col gap-6 px-4 pb-10">
      {hasTutor && isMissed && <Refresher {...props} />}
      {pages.length > 0 && (
        <QuizSourcePages sourceId={exam.learnPdfZibId} pages={pages} correctAnswer={question.sampleAnswer} />
      )}
    </div>
  );
}

const MOST_PAGES = 6;

/** Those of its bullets where they are known, else of its section. Many pages say nothing. */
function pagesOfQuestion(exam: PracticeExam, { index }: NormalizedExamQuestion, section?: LearnPdfSection): number[] {
  // A question that is not stored, or one without bullets, gives an empty list here, and the
  // section's pages are used.
  const bullets = exam.questions[index]?.outlineBulletNumbers ?? [];
  // Bullets 2 and 3 on pages [4, 5] and [5, 6] give 4, 5, 5, 6; the Set on the next line leaves 4,
  // 5, 6.
  const own = bullets.flatMap((bullet) => exam.sourcePageNumbersByBulletNumber?.[bullet] ?? []);
  // The section's pages only stand in when the bullets yield no page at all. The two lists are
  // never merged.
  const pages = [...new Set(own.length > 0 ? own : (section?.pageNumbers ?? []))];
  // Seven pages give an empty list, not the first six, so no thumbnails are drawn.
  return pages.length <= MOST_PAGES ? pages : [];
}

/** Leads from words of a question to its PDF. Nothing for another source. */
export function showerOfSource(
  source: ZibObject,
  exam: PracticeExam,
  question: NormalizedExamQuestion,
  section?: LearnPdfSection,
): ((words: string) => void) | undefined {
  // Answers undefined instead of a function that does nothing, so a caller can tell beforehand
  // that there is nothing to open.
  if (!source.hasPowerup(BuiltInPowerupCode.UploadedFile)) return undefined;
  // The first page of the list, which need not be the lowest. An empty list means page 1, also
  // when it is empty because there were too many pages.
  const [page = 1] = pagesOfQuestion(exam, question, section);
  return (words) =>
    void sourceReading()
      .openAtPage(source, page, words)
      .catch((error) => {
        console.warn("A question's PDF could not be opened", error);
        toast.error(translate("Could not open the source PDF"));
      });
}

type RefresherProps = Pick<TutorAidsProps, "asked" | "exam" | "question" | "section" | "onExplained">;

/**
 * Each partial reply replaces the whole explanation. The button gives way to the steps as soon as
 * the first explanation is set, and comes back into use if a run fails before that.
 */
function Refresher({ asked, exam, onExplained, question, section }: RefresherProps): ReactElement {
  // The step under the pointer, counted from 0; undefined when the pointer has left.
  const [activeStep, setActiveStep] = useState<number>();
  const place = useRef<HTMLDivElement>(null);
  const [explanation, setExplanation] = useState<ExplanationSteps>();
  const [isRunning, setRunning] = useState(false);
  // A ref, since no rendering depends on it. It lets the cleanup below reach whichever run was
  // started last.
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);
  const steps = explanation?.steps;
  useEffect(() => {
    // Nothing is marked before there are steps. What showQuotedPassages returns becomes the
    // effect's cleanup, which React runs before the next marking and on unmount.
    if (!steps || !asked.current) return;
    return showQuotedPassages(
      asked.current,
      steps.map(({ text }) => text),
      activeStep,
    );
  }, [asked, steps, activeStep]);
  const ask = async () => {
    const run = new AbortController();
    running.current = run;
    setRunning(true);
    // Finds the scrolling ancestor by its class name. If no ancestor carries that class there is
    // no watch, and the end of the run scrolls to the steps in any case.
    const container = place.current?.closest(".overflow-y-auto");
    // Begun before the source is looked up, so that scrolling at any time during the run counts.
    const scrolling = container && watchScrolling(container);
    try {
      const source = await findSource(exam.learnPdfZibId);
      // Called for each partial reply and once for the finished one.
      const show = (explanation: ExplanationSteps) => {
        setExplanation(explanation);
        // Title before text, step after step, as they stand on the page. The parent gets all words
        // so far each time, not only the new ones.
        const texts = explanation.steps.flatMap(({ text, title }) => [title, text]);
        onExplained([...texts, explanation.remember ?? ""]);
      };
      // Without a source nothing is asked, and the run ends like one that had no reply.
      if (source) await runQuizRefresher(source, { exam, question, section }, show, run.signal);
    } catch (error) {
      // The abort comes from unmounting, so there is nothing to report, set or scroll. The finally
      // block still stops the watch on this way out.
      if (run.signal.aborted) return;
      reportErrorToSentry("Quiz tutor request failed", { extra: { error } });
      toast.error(messageOf(error) || translate("AI could not answer. Please try again."));
    } finally {
      scrolling?.stop();
    }
    // Reached after success and after a reported failure alike, since the catch does not throw
    // again.
    setRunning(false);
    // Who reads something else by now is left there.
    if (!scrolling?.hasScrolled()) place.current?.scrollIntoView({ block: "nearest", behavior: "smooth" });
  };
  return (
    <div ref={place} className="flex flex-col gap-3 text-base">
      {!explanation && (
        <Button
          className="self-start"
          startEnhancer={LightbulbOutlineIcon}
          isLoading={isRunning}
          onClick={() => void ask()}
        >
          {translate("Go through it step by step")}
        </Button>
      )}
      {isRunning && !explanation && <SentenceExplanationSkeleton />}
      {explanation?.steps.map(({ text, title }, n) => (
        <div key={title} onPointerMove={() => setActiveStep(n)} onPointerLeave={() => setActiveStep(undefined)}>
          <div className="font-semibold">{`${n + 1}. ${title}`}</div>
          <QuestionText>{text}</QuestionText>
        </div>
      ))}
      {isRunning && explanation?.writingTitle && (
        <div className="animate-pulse font-semibold zq-clr-content-secondary">{explanation.writingTitle}</div>
      )}
      {explanation?.remember && (
        <div className="rounded-md px-4 py-3 zq-clr-background-accent">
          <QuestionText>{explanation.remember}</QuestionText>
        </div>
      )}
    </div>
  );
}

/**
 * Hands over parsed steps while the reply grows and once more when it is complete. Nothing is
 * caught here, so failures and aborts reach the caller.
 */
async function runQuizRefresher(
  source: ZibObject,
  { exam, question, section }: Pick<RefresherProps, "exam" | "question" | "section">,
  onSteps: (steps: ExplanationSteps) => void,
  signal: AbortSignal,
): Promise<void> {
  // The question must be stored at this index; pagesOfQuestion tolerates a gap, this does not.
  const stored = exam.questions[question.index]!;
  const { correct_answer, wrong_answers = [] } = stored;
  // Lines "a" and "b" become "- a" and "- b" under each other. An empty list becomes "none", so
  // the prompt has no blank argument.
  const bulletList = (lines: readonly string[]) => lines.map((line) => `- ${line}`).join("\n") || "none";
  // Questions whose answer is still hidden. Only their wording goes into the prompt, without their
  // answers.
  const open = exam.questions.filter(({ answerRevealed }) => !answerRevealed);
  // A given section's outline wins; the learning content is read only when there is none.
  const outline = section?.outlineText ?? (await outlineOfQuestion(source, exam, stored));
  // For the student's answer a stored free response comes first, then the text of the selected
  // option, then "none". The options are listed for multiple choice only, with the right one
  // first.
  const { output } = await runLearningPrompt(source, {
    promptName: "interactive_learn_quiz_refresher",
    promptVersion: 1,
    args: {
      question: stored.question,
      options: question.type === "multiple_choice" ? bulletList([correct_answer ?? "", ...wrong_answers]) : "none",
      correctAnswer: question.sampleAnswer,
      studentAnswer:
        stored.freeResponseAnswer ?? textOfSelectedAnswer(question.answers, stored.selectedAnswerId) ?? "none",
      materialTitle: sharedName(source) || "none",
      source: outline.join("\n") || "none",
      unansweredQuestions: bulletList(open.map((each) => each.question)),
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
    errorHandlers: {},
    signal,
    // False while the reply is still coming; the finished output below is parsed with true.
    onMessage: (reply) => onSteps(parseExplanationSteps(reply.output, false)),
  });
  onSteps(parseExplanationSteps(output, true));
}

/** In a quiz on several sections: of those that it was written from. */
async function outlineOfQuestion(
  source: ZibObject,
  { sourceSectionIdByBulletNumber: ids = {} }: PracticeExam,
  { outlineBulletNumbers = [] }: PracticeExamQuestion,
): Promise<string[]> {
  const { sections } = await source.getLearningContent();
  // If bullets 1 and 2 belong to section A and bullet 3 to section B, the ids A, A, B shrink to A,
  // B and each outline is taken once, in that order. A section that is not found adds no lines.
  return [...new Set(outlineBulletNumbers.map((bullet) => ids[bullet]))].flatMap(
    (id) => sections.get(id ?? "")?.outlineText ?? [],
  );
}

interface QuizSourcePagesProps {
  sourceId: string;
  pages: readonly number[];
  correctAnswer: string;
}

/** The pages that the question was taken from. A press shows them in the source, and the right answer there. */
function QuizSourcePages({ correctAnswer, pages, sourceId }: QuizSourcePagesProps): ReactElement {
  // Looked up again when sourceId changes. Until a source is there, pressing a page does nothing.
  const source = useAsync(() => findSource(sourceId), [sourceId]);
  return (
    <PageThumbnails
      source={source}
      pages={pages}
      title={translate("In the source")}
      onOpen={(page) => source && void sourceReading().openAtPage(source, page, correctAnswer)}
    />
  );
}
