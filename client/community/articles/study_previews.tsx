/*
 * Shows the sections of a study plan for reading through, and has the plan, the flashcards or a
 * quiz made when asked. One reactive query supplies the sections, the exams and the plan run, and
 * its result decides between the section list, the progress of a run and the button that starts
 * one. Two kinds of action leave from an open section. Previews are made for the source itself and
 * appear in place, while learning first awaits onBegin and then goes on in the document that it
 * answers, in the section with the same id. Failures of both kinds end in one handler.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { isAiCallError } from "#client/learning/plan/pipeline/learning_prompt.ts";
import { planRunOf, startStudyPlan } from "#client/learning/plan/pipeline/plan_runs.ts";
import { learnPdfPageGetSectionById } from "#client/learning/plan/state/plan_sections.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "#client/learning/plan/state/source_state.ts";
import { RunStatus } from "#client/learning/plan_screens/panel/run_status.tsx";
import { SectionActions } from "#client/learning/reading/section_actions.ts";
import { areCardsBeingWritten, runLearnPdfFlashcardsForSection } from "#client/learning/reading/section_cards.ts";
import { pages } from "#client/model/decks/needs.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { showAfterWait } from "#client/ui/popups/after_wait.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { ArticleStudy } from "./article_study.ts";
import { FlashcardRows } from "./flashcard_rows.tsx";

interface StudyPreviewsProps {
  /**
   * Of the study, the source feeds the previews, and isSaved decides whether the hint about the
   * user's notes is shown.
   */
  study: ArticleStudy;
  /** Answers the article among the user's notes. It is saved first if need be. */
  onBegin(): Promise<ZibObject>;
}

/** What there is to learn in a shared article: its sections, and what is in each. To learn them, it goes to the notes. */
export function StudyPreviews({ onBegin, study: { isSaved, source } }: StudyPreviewsProps): ReactElement {
  // All three values come from one query, so a render has sections, exams and run from the same
  // pass. The run is looked up by the id of the source.
  const { exams, run, sections } = useReactive(
    () => {
      const content = getLearningContentReactive(source);
      // Where reactOnUpdates answers null or undefined, the source that was passed in is merged
      // instead, so the state can be built in either case.
      const state = mergeLearnPdfState(source._id, source.reactOnUpdates() ?? source);
      return {
        exams: [...content.exams.values()],
        run: planRunOf(source._id),
        sections: getLearnPdfSectionsInDocumentOrder(state, content.sections),
      };
    },
    [source],
    "sharedArticleStudy",
  );
  // One id for the whole list keeps at most one section open. With "a" open, a press on "b" stores
  // "b" and thereby closes "a"; a second press on "b" stores undefined and closes it too.
  const [openId, setOpenId] = useState<string>();
  // Sections go before the run: once there is at least one, the list is shown even if a run is
  // still there. RunStatus needs an empty list and a run, and the button to generate needs both to
  // be missing.
  return (
    <section
      aria-label={translate("Learn this")}
      className="mb-6 rounded-md px-4 py-3 text-ui zq-clr-background-secondary"
    >
      {sections.length > 0 ? (
        <>
          <ol>
            {sections.map((section) => (
              <li key={section.sectionId}>
                <SectionPreview
                  {...{ source, section, onBegin }}
                  questions={questionsOn(section, exams)}
                  isOpen={section.sectionId === openId}
                  onToggle={() => setOpenId(section.sectionId === openId ? undefined : section.sectionId)}
                />
              </li>
            ))}
          </ol>
          {!isSaved && (
            <p className="mt-1 text-sm zq-clr-content-secondary">
              {translate("When you begin to learn, the document goes to your notes.")}
            </p>
          )}
        </>
      ) : run ? (
        <RunStatus source={source} run={run} />
      ) : (
        <PreviewSectionHeader
          title={translate("Learn this with summaries, flashcards and quizzes")}
          action={<Button onClick={() => void startStudyPlan(source)}>{translate("Generate Study Plan")}</Button>}
        />
      )}
    </section>
  );
}

/** Of its last quiz. */
const questionsOn = ({ sectionId }: LearnPdfSection, exams: readonly PracticeExam[]): readonly string[] =>
  (exams.findLast((exam) => exam.learnPdfSectionId === sectionId)?.questions ?? []).map(({ question }) => question);

/**
 * The title takes the width that is left, so the actions of all headers line up at the end of the
 * row. With min-w-0 a long title can shrink and wrap instead of pushing them out.
 */
function PreviewSectionHeader({ action, title }: { title: string; action: ReactNode }): ReactElement {
  return (
    <div className="flex min-h-8 items-center gap-3">
      <h3 className="min-w-0 flex-1 font-semibold">{title}</h3>
      {action}
    </div>
  );
}

/** The call of a model has told of its own failure. */
async function telling(action: () => Promise<unknown>): Promise<void> {
  // The rejection ends here, which is why callers may drop the promise with void. The action is
  // called inside the try, so an error that it throws before its first await is caught as well.
  try {
    await action();
  } catch (error) {
    // Without this test a failed model call would be reported twice; other errors would go unseen
    // if they had no notice here.
    if (!isAiCallError(error)) toast.error(messageOf(error));
  }
}

interface SectionPreviewProps {
  source: ZibObject;
  section: LearnPdfSection;
  /**
   * Texts from the latest exam of this section, empty when it has none. Empty brings up the button
   * that has a quiz written, and the first question takes it away again.
   */
  questions: readonly string[];
  isOpen: boolean;
  onToggle(): void;
  onBegin: StudyPreviewsProps["onBegin"];
}

function SectionPreview({ isOpen, onBegin, onToggle, questions, section, source }: SectionPreviewProps): ReactElement {
  const Sign = isOpen ? ChevronDownIcon : ChevronRightIcon;
  // The queue stays closed because the cards are only to be looked at here. They are written for
  // the source, and once the section has its flashcardsDocZibId the button gives way to the rows
  // of cards.
  const cardWriting = useAsyncAction(() =>
    telling(() => runLearnPdfFlashcardsForSection({ source, section, shouldOpenFlashcardQueue: false })),
  );
  const quizWriting = useAsyncAction(() =>
    telling(async () => {
      // Loaded at the first press, so the quiz code does not come with the preview. The import
      // stands inside the handler, and a failed load is therefore told like a failed quiz.
      const { ensureLearnPdfSectionQuiz } = await import("#client/learning/quizzes/writing/quiz_runner.ts");
      await ensureLearnPdfSectionQuiz({ zib: source, section });
    }),
  );
  // The loading state of the action knows just the presses on this button. Asking by section id
  // also covers cards of the same section whose writing was started elsewhere, and either one
  // keeps the button loading.
  const isWriting = useReactive(() => areCardsBeingWritten(section.sectionId), [section.sectionId], "cardsOfSection");
  /** With the section among the user's notes: what is practised and answered has to stay. */
  const begin = (activity: (actions: SectionActions) => Promise<void>) =>
    telling(async () => {
      // Taken before the wait for onBegin, which may have to save the whole article. Taken
      // afterwards, it would describe where the user has got to in the meantime instead of where
      // the press was made.
      const visit = pages().visit();
      const saved = await onBegin();
      await showAfterWait(visit, saved, async () => {
        // The section in the props belongs to the shared source. The actions need the one in the
        // saved document, found by the same sectionId, or progress and answers would be kept with
        // the wrong document.
        const own = await learnPdfPageGetSectionById(saved._id, section.sectionId);
        // Without a matching section there is nothing to act on, so the saved document itself is
        // opened and the press still leads somewhere.
        if (own) await activity(new SectionActions(saved, own));
        else await saved.zoomIntoZib();
      });
    });
  return (
    <>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex min-h-8 w-full items-center gap-2 text-start font-medium"
        onClick={onToggle}
      >
        <Sign size={14} className="shrink-0 zq-clr-content-tertiary" />
        <span className="min-w-0 flex-1 truncate">{section.title}</span>
      </button>
      {isOpen && (
        <div className="ms-[22px] mb-3 flex flex-col gap-2">
          <PreviewSectionHeader
            title={translate("Summary")}
            action={
              <Button onClick={() => void begin((actions) => actions.readSummary())}>
                {translate("Read Summary")}
              </Button>
            }
          />
          <ReplyView className="max-h-60 select-text overflow-y-auto">{section.outlineText.join("\n")}</ReplyView>
          <PreviewSectionHeader
            title={translate("Flashcards")}
            action={
              <>
                {!section.flashcardsDocZibId && (
                  <Button
                    kind="quiet"
                    isLoading={cardWriting.isLoading || isWriting}
                    onClick={() => void cardWriting.run()}
                  >
                    {translate("See them first")}
                  </Button>
                )}
                <Button onClick={() => void begin((actions) => actions.practise())}>{translate("Practice")}</Button>
              </>
            }
          />
          {section.flashcardsDocZibId && (
            <FlashcardRows knowledgeBaseId={source.owner} deckId={section.flashcardsDocZibId} />
          )}
          <PreviewSectionHeader
            title={translate("Quiz")}
            action={
              <>
                {questions.length === 0 && (
                  <Button kind="quiet" isLoading={quizWriting.isLoading} onClick={() => void quizWriting.run()}>
                    {translate("See the questions")}
                  </Button>
                )}
                <Button onClick={() => void begin((actions) => actions.takeQuiz())}>{translate("Start Quiz")}</Button>
              </>
            }
          />
          <ol className="max-h-60 list-decimal select-text overflow-y-auto ps-5 empty:hidden">
            {questions.map((question) => (
              <li key={question} className="py-0.5">
                <ReplyView inline>{question}</ReplyView>
              </li>
            ))}
          </ol>
        </div>
      )}
    </>
  );
}
