/*
 * Lists, after a quiz, how many questions were answered right in each section of the source, with
 * a checkbox to leave the section out of the plan. The counts are worked out from the exam and its
 * score on each render, while titles and ticks come live from the source's learning content.
 * Ticking writes to that content through `changeSection`, and the reactive read brings the new
 * state back, so no copy is kept here. A press on a title opens the questions that were counted.
 */
import type { ReactElement } from "react";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { changeSection } from "../../plan/state/plan_sections.ts";
import type { ExamScore } from "../exam/exam_score.ts";
import { plainQuestion } from "../questions/plain_question.ts";

/**
 * A question that touches several sections is counted in each, so the numbers of all sections
 * together can exceed the number of questions.
 */
interface SectionResult {
  sectionId: string;
  questions: readonly string[];
  numCorrect: number;
  numWrong: number;
}

/** By the sections from which a quiz on the whole source has asked. */
function resultsBySection(
  { questions, sourceSectionIdByBulletNumber: sectionIds = {} }: PracticeExam,
  { results }: Pick<ExamScore, "results">,
): SectionResult[] {
  // A Map keeps the order of insertion, so sections are listed in the order in which the quiz
  // first got a right or wrong answer on them.
  const bySection = new Map<string, SectionResult>();
  for (const [index, { outlineBulletNumbers = [], question }] of questions.entries()) {
    // Results are matched to questions by position, so both lists must keep the same order.
    const result = results[index];
    // Anything not judged right or wrong is passed over. A section with no judged question gets no
    // row, and the total in a row is right plus wrong.
    if (result !== "right" && result !== "wrong") continue;
    // The Set counts a question once per section: if its bullets 2 and 3 both belong to section
    // "a", "a" gets one question, not two. Bullets without a known section drop out.
    for (const sectionId of new Set(outlineBulletNumbers.flatMap((bullet) => sectionIds[bullet] ?? []))) {
      const before = bySection.get(sectionId) ?? { sectionId, questions: [], numCorrect: 0, numWrong: 0 };
      bySection.set(sectionId, {
        sectionId,
        questions: [...before.questions, plainQuestion(question)],
        numCorrect: before.numCorrect + (result === "right" ? 1 : 0),
        numWrong: before.numWrong + (result === "wrong" ? 1 : 0),
      });
    }
  }
  return [...bySection.values()];
}

/** After a quiz on the whole source: sections that one knows already can be left out of the plan. */
export function KnownSections({ exam, score }: { exam: PracticeExam; score: ExamScore }): ReactElement | null {
  const results = resultsBySection(exam, score);
  const { learnPdfZibId: sourceId } = exam;
  // This hook must stay above the early return, as React needs the same hooks on every render. The
  // source id is in the dependencies because the reader looks the source up by it.
  const sections = useReactive(
    () => {
      // While no source is found, this empty result is passed on and the whole block isn't drawn.
      const source = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(sourceId);
      return source && getLearningContentReactive(source).sections;
    },
    [sourceId],
    "KnownSections",
  );
  if (results.length === 0 || !sections) return null;
  return (
    <section className="mt-7 border-t pt-6">
      <h2 className="font-semibold text-ui">{translate("By section")}</h2>
      <p className="text-ui zq-clr-content-secondary">
        {translate("Tick what you know already, to leave it out of your plan.")}
      </p>
      <ul className="mt-3">
        {results.map(({ numCorrect: correct, numWrong, questions, sectionId }) => {
          // The exam keeps its section ids while the source's content can change, so an id without
          // a section is skipped.
          const section = sections.get(sectionId);
          if (!section) return null;
          // A section without the flag counts as wanted, which also gives the checkbox a definite
          // value from the start.
          const { dontWantToLearn = false, title } = section;
          return (
            <li key={sectionId} className="flex min-h-9 items-center gap-3 text-ui">
              <Checkbox
                aria-label={translate("Leave out {{title}}", { title })}
                checked={dontWantToLearn}
                onChange={(isLeftOut) =>
                  void changeSection(sourceId, sectionId, (old) => ({ ...old, dontWantToLearn: isLeftOut }))
                }
              />
              <button
                type="button"
                className="min-w-0 flex-1 truncate text-start hover:underline"
                onClick={() => showQuestions(title, questions)}
              >
                {title}
              </button>
              <span className="zq-clr-content-secondary">
                {translate("{{correct, number}} of {{total, number}}", { correct, total: correct + numWrong })}
              </span>
            </li>
          );
        })}
      </ul>
    </section>
  );
}

/**
 * Gets the texts already made plain by `resultsBySection`, right and wrong ones mixed in quiz
 * order. The popup can be closed by its button or by a click outside.
 */
function showQuestions(title: string, questions: readonly string[]): void {
  setPopupContent(
    <ul className="flex list-disc flex-col gap-2 ps-5 text-ui">
      {questions.map((question) => (
        <li key={question}>
          <ReplyView isPlain inline>
            {question}
          </ReplyView>
        </li>
      ))}
    </ul>,
    {
      ...{ title: translate("“{{title}}” Questions", { title }), size: "sm" },
      ...{ allowClickOutsideToCancel: true, allowCloseButtonToCancel: true },
    },
  );
}
