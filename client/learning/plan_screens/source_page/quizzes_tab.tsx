/*
 * Lists the quizzes of a source and offers to write new ones. One reactive read collects exams,
 * older quiz documents, sections, the right to use AI and the rate limit, and the components below
 * it get their data as props. Presses go out to the quiz modules or the exam store. The list is
 * derived from that reactive read and is not edited here after a deletion or a new quiz.
 */
import type { ReactElement, ReactNode } from "react";
import { getStandardAiErrorMessage, makeAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { CalloutBox } from "#client/ui/controls/banner.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon, ExamPadFilledIcon, RecordLectureIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { learningPlace } from "../../needs.ts";
import { nameOfSourceKind } from "../../plan/source_text/source_text.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "../../plan/state/source_state.ts";
import { isPracticeExamFinished, isQuestionAnswered, isQuestionDone } from "../../quizzes/exam/exam_progress.ts";
import { examScore } from "../../quizzes/exam/exam_score.ts";
import { examStore } from "../../quizzes/exam/exam_store.ts";
import { quizTopicsOf } from "../../quizzes/exam/section_topics.ts";
import { openQuizOfSource } from "../../quizzes/open_quiz.ts";
import { startOralExam } from "../../quizzes/setup/new_quiz.ts";
import { quizDocumentsOf } from "./quiz_documents.ts";

/**
 * Loaded on the first press that writes a quiz, not with the tab. Later calls get the same module,
 * since a dynamic import is cached.
 */
const runSourceQuiz = () => import("../../quizzes/writing/source_quiz.ts");

/** Beside a source: its quizzes, and new ones on all of it or on a section. */
export function LearningPageQuizzesTab(): ReactElement | null {
  const source = useReactive(() => learningPlace().currentSource(), [], "learningSource");
  // The key remounts the list when another source becomes current, so the loading state of a
  // running action doesn't carry over to it.
  return source ? <QuizzesOfSource key={source._id} source={source} /> : null;
}

/**
 * Needs only a source, so it can also be rendered without the tab above, which picks the current
 * one.
 */
export function QuizzesOfSource({ source }: { source: ZibObject }): ReactElement {
  const { canWrite, documents, exams, isLimited, sections } = useReactive(
    () => {
      // Falls back to the source passed in when the reactive read yields nothing. All the values
      // below are taken from this one object.
      const zib = source.reactOnUpdates() ?? source;
      const content = getLearningContentReactive(zib);
      // The exams are pairs of id and exam, sorted with the latest update first: 200 comes before
      // 100. They are spread into a new array because sort works in place and would reorder the
      // shared content.
      return {
        exams: [...content.exams].sort(([, a], [, b]) => b.updatedAt - a.updatedAt),
        sections: getLearnPdfSectionsInDocumentOrder(mergeLearnPdfState(zib._id, zib), content.sections),
        documents: quizDocumentsOf(zib),
        canWrite: mayUseAi([zib], AiFeature.QuizQuestionGeneration),
        isLimited: FastSession.isAIRateLimited.get(),
      };
    },
    [source],
    "QuizzesOfSource",
  );
  // While the limit holds, the notice takes the place of the whole tab, existing quizzes included.
  // This return has to stay below the hook, which must run on each render.
  if (isLimited) {
    return (
      <CalloutBox theme="warning" className="mx-6 mt-5">
        {getStandardAiErrorMessage(makeAiCallError("rate-limited", ""))}
      </CalloutBox>
    );
  }
  return (
    <div className="flex h-full flex-col gap-6 overflow-y-auto px-6 pt-5 pb-12 text-ui">
      {canWrite && <QuizGeneratorList source={source} sections={sections} />}
      {exams.length + documents.length > 0 && (
        <section>
          <h2 className="mb-1 font-semibold">{translate("Your quizzes")}</h2>
          <ul>
            {exams.map(([examId, exam]) => (
              <QuizRow
                key={examId}
                name={exam.examName}
                state={<QuizState exam={exam} sections={sections} />}
                onOpen={() => openQuizOfSource(examId, source)}
                onDelete={() => void deleteQuiz(source, examId, exam)}
              />
            ))}
            {documents.map((document) => (
              <QuizRow key={document._id} name={document.getKeyAsString()} onOpen={() => void document.zoomIntoZib()} />
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}

/**
 * Nothing is removed unless the user confirms. The source id goes along with the exam id, as the
 * store is asked to remove the exam from this source.
 */
async function deleteQuiz(source: ZibObject, examId: string, { examName }: PracticeExam): Promise<void> {
  const question = translate("Delete “{{name}}” with its answers?", { name: examName });
  if (!(await confirmUser(question, { buttonKind: "danger", acceptButtonLabel: translate("Delete") }))) return;
  await examStore.remove(examId, source._id);
}

/**
 * Rendered only where AI may be used for this source. The oral exam needs at least one section,
 * and the list by section needs two or more; with one section or none, only the button for the
 * whole source can write a quiz.
 */
function QuizGeneratorList({ source, sections }: { source: ZibObject; sections: readonly LearnPdfSection[] }) {
  // Two presses would write two quizzes.
  const writing = useAsyncAction(async () => (await runSourceQuiz()).generateQuizForEntireSource(source));
  return (
    <section className="flex flex-col gap-2">
      <h2 className="font-semibold">{translate("New quiz")}</h2>
      <div className="flex flex-wrap gap-2">
        <Button startEnhancer={ExamPadFilledIcon} isLoading={writing.isLoading} onClick={() => void writing.run()}>
          {translate("On the whole {{sourceType}}", { sourceType: nameOfSourceKind(source) })}
        </Button>
        {sections.length > 0 && (
          <Button startEnhancer={RecordLectureIcon} onClick={() => void startOralExam(source)}>
            {translate("Oral exam")}
          </Button>
        )}
      </div>
      {sections.length > 1 && (
        <ul>
          {sections.map((section) => (
            <QuizRow
              key={section.sectionId}
              name={section.title}
              onOpen={async () => (await runSourceQuiz()).generateQuizForSection(source, section)}
            />
          ))}
        </ul>
      )}
    </section>
  );
}

interface QuizRowProps {
  name: string;
  state?: ReactNode;
  /**
   * May return a promise or nothing; the row waits for whatever comes back.
   */
  onOpen(): unknown;
  /**
   * Without it the row has no delete button, as with quizzes that are documents.
   */
  onDelete?(): void;
}

function QuizRow({ name, onDelete, onOpen, state }: QuizRowProps): ReactElement {
  // The async wrapper turns a plain return and a promise into the same thing, so the action lasts
  // until a section's quiz generator has finished, and a synchronous throw becomes a rejection.
  const opening = useAsyncAction(async () => onOpen());
  // The delete button is a sibling of the opening button, not inside it, so pressing it doesn't
  // open the quiz as well. It is transparent until hover or keyboard focus, and visible throughout
  // on touch devices, which have no hover.
  return (
    <li className="group -mx-2 flex items-center rounded-sm hover:zq-clr-background-secondary">
      <button
        type="button"
        className="flex min-h-9 min-w-0 flex-1 items-center gap-3 px-2 text-start"
        onClick={() => void opening.run()}
      >
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {state}
        <ChevronRightIcon size={14} className="shrink-0 zq-clr-content-tertiary rtl:-scale-x-100" />
      </button>
      {onDelete && (
        <IconButton
          icon={TrashIcon}
          size="small"
          label={translate("Delete")}
          className="me-1 opacity-0 focus-visible:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100"
          onClick={onDelete}
        />
      )}
    </li>
  );
}

function QuizState({ exam, sections }: { exam: PracticeExam; sections: readonly LearnPdfSection[] }): ReactElement {
  // An entry without a colour leaves the second place undefined, and the default then applies.
  const [text, color = "zq-clr-content-secondary"] = stateOf(exam, sections);
  return <span className={`shrink-0 text-sm tabular-nums ${color}`}>{text}</span>;
}

/**
 * Picks the first state that fits, so the order of the checks matters: being written, empty,
 * finished, not started, and in progress for what remains.
 */
function stateOf(exam: PracticeExam, sections: readonly LearnPdfSection[]): [text: string, color?: string] {
  const { generationStatus, learnPdfSectionId, questions } = exam;
  // Comes before the check for no questions, because an exam that is still streaming may not have
  // any yet and would show as not written.
  if (generationStatus === "streaming") return [translate("Being written")];
  if (questions.length === 0) return [translate("Not written")];
  // Undefined if the exam belongs to no section or its section is not in the list; the topics are
  // then worked out from the exam alone.
  const section = sections.find(({ sectionId }) => sectionId === learnPdfSectionId);
  // The same skipped bullets go into the score, the finished check and the done count, so that the
  // three agree on which questions matter.
  const { skippedBullets } = quizTopicsOf(section, exam);
  const { scorePercent, totalQuestions } = examScore(exam, skippedBullets);
  if (isPracticeExamFinished(exam, skippedBullets)) {
    // A finished exam can have nothing that counts towards the score, and a percentage would then
    // say nothing.
    if (totalQuestions === 0) return [translate("Done")];
    return [translate("{{percent, number}}%", { percent: scorePercent }), colorOfScore(scorePercent)];
  }
  const done = questions.filter((question) => isQuestionDone(question, skippedBullets)).length;
  // Asks for real answers instead of testing the done count, which also depends on the skipped
  // bullets.
  if (!questions.some(isQuestionAnswered)) return [translate("Not started")];
  // The total is every question of the exam, not the scored total from above: 4 done out of 10
  // reads "4/10".
  const progress = translate("{{done, number}}/{{total, number}}", { done, total: questions.length });
  return [`${translate("In progress")} · ${progress}`];
}

/**
 * Both limits belong to the better band: 80 is success, 79 and 50 are warning, 49 is accent.
 */
const colorOfScore = (percent: number) =>
  percent >= 80 ? "zq-clr-content-success" : percent >= 50 ? "zq-clr-content-warning" : "zq-clr-content-accent";
