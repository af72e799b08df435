/*
 * Shows a single tutor question in a bar that can be folded, with its data read from the shared
 * tutor state. What the reader submits goes to the callbacks of that tutor, and its map of stored
 * answers then tells which question is next. A local choice keeps the question in place meanwhile,
 * until the button moves on. When no question is left open, the ways on after reading appear below
 * the one still shown.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useKeyboardHeight } from "#client/ui/hooks/use_keyboard_height.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowRightIcon, ChevronDownIcon, ChevronUpIcon, LightbulbOutlineIcon } from "#client/ui/icons/icons.ts";
import { summaryWindow } from "../../../needs.ts";
import { AfterReading } from "../after_reading.tsx";
import { learnSummaryTutorSidebarState } from "../summary_states.ts";
import { useDesktopTwoColumnLayout } from "../use_summary_in_window.ts";
import { GuidedAnswerQuestion } from "./guided_answer_question.tsx";
import { nextUnfinishedIndex } from "./guided_questions.ts";
import { NoQuestions } from "./test_your_knowledge.tsx";

/** Where there is no room for the questions beside a summary: one at a time below it. */
export function TutorQuestionBar({ summaryId }: { summaryId: string }): ReactElement | null {
  const hasTwoColumns = useDesktopTwoColumnLayout();
  const { tutor, isShown } = useReactive(
    () => ({
      tutor: learnSummaryTutorSidebarState.get(),
      isShown: isAiTutorEnabled() && !summaryWindow().areQuestionsOpen(),
    }),
    [],
    "tutorQuestionBar",
  );
  const [isExpanded, setExpanded] = useState(true);
  // Undefined until the reader submits something, asks for an explanation or goes on. Until then
  // the bar follows the first unfinished question.
  const [chosen, setChosen] = useState<number>();
  // Lifts the bar by its bottom padding and also limits the panel: in a window 700 pixels high, a
  // keyboard of 300 leaves max(180, 220) = 220, and one of 400 leaves 180. At 0 the panel may take
  // 45vh.
  const keyboardHeight = useKeyboardHeight();
  const panel = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (keyboardHeight === 0) return;
    // The field is above the keyboard only once the panel has its new height.
    const timer = setTimeout(() => {
      // The focus may be outside the panel or nowhere. In both cases contains() is false and
      // nothing scrolls.
      const field = document.activeElement;
      if (panel.current?.contains(field)) field?.scrollIntoView({ block: "nearest" });
    }, 120);
    // A further change of height within the delay drops the waiting scroll, so just the last
    // height counts.
    return () => clearTimeout(timer);
  }, [keyboardHeight]);
  // This has to stay below the hooks, which React needs in the same order at each render. The
  // shared state may belong to another summary, whose questions must not show up here.
  if (hasTwoColumns || !isShown || tutor?.summaryId !== summaryId) return null;
  // Questions that have not come yet count as an empty list here. Then next and current are both
  // -1, no question is found, and NoQuestions looks at the tutor itself to choose its words.
  const { inputQuestions: questions = [], storedAnswersByQuestion: answers, source } = tutor;
  const next = nextUnfinishedIndex(questions, answers);
  // The one that was just answered stays until its reader goes on.
  const current = chosen !== undefined && chosen < questions.length ? chosen : next >= 0 ? next : questions.length - 1;
  // With three questions and the first just answered, next is 1 but chosen is 0, so the first
  // stays until the button sets chosen to 1. If all are answered and none was chosen, the last
  // one, at 2, is shown.
  const question = questions[current];
  const isAnswered = question && answers.has(question.question);
  const Chevron = isExpanded ? ChevronDownIcon : ChevronUpIcon;
  return (
    <section
      aria-label={translate("Tutor Question")}
      className="shrink-0 border-t px-4 zq-clr-background-primary print:hidden"
      style={{ paddingBottom: `calc(max(8px, env(safe-area-inset-bottom)) + ${keyboardHeight}px)` }}
    >
      <div className="mx-auto max-w-[820px]">
        <div className="flex items-center py-1.5">
          <Button
            kind="quiet"
            isInLine
            className="min-w-0 flex-1 justify-start!"
            startEnhancer={LightbulbOutlineIcon}
            aria-expanded={isExpanded}
            onClick={() => setExpanded(!isExpanded)}
          >
            {translate("Tutor Question")}
            {question && (
              <span className="font-normal zq-clr-content-tertiary">
                {translate("{{current, number}} / {{total, number}}", {
                  current: current + 1,
                  total: questions.length,
                })}
              </span>
            )}
            <Chevron size={14} />
          </Button>
          {isExpanded && (
            <Button kind="quiet" size="small" onClick={() => summaryWindow().openQuestions({ isAsked: true })}>
              {translate("View All")}
            </Button>
          )}
        </div>
        {isExpanded && (
          <div
            ref={panel}
            className="overflow-auto"
            style={{ maxHeight: keyboardHeight > 0 ? Math.max(180, innerHeight - keyboardHeight - 180) : "45vh" }}
          >
            {question ? (
              <>
                <ol>
                  <GuidedAnswerQuestion
                    key={question.question}
                    questionInfo={question}
                    index={current}
                    isActive
                    storedAnswer={answers.get(question.question)}
                    source={source}
                    onAnswerSubmitted={(...answer) => {
                      // Once the answer is stored, next points to a later question. Without this
                      // pin the bar would jump there before the reader has seen the result.
                      setChosen(current);
                      tutor.onAnswerSubmitted(...answer);
                    }}
                    onExplainRequested={(...answer) => {
                      // Pinned for the same reason: the question must not move away if asking for
                      // an explanation stores an answer.
                      setChosen(current);
                      tutor.onExplainRequested(...answer);
                    }}
                  />
                </ol>
                {isAnswered && next >= 0 && (
                  <Button className="mb-2" endEnhancer={ArrowRightIcon} onClick={() => setChosen(next)}>
                    {translate("Next Question")}
                  </Button>
                )}
                {next < 0 && <AfterReading {...tutor.wayOn} />}
              </>
            ) : (
              <NoQuestions tutor={tutor} />
            )}
          </div>
        )}
      </div>
    </section>
  );
}
