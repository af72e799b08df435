/*
 * Shows one survey question as a page with a list of answer buttons. The question is turned into
 * texts and options, and a click hands the answer's code, not its label, to the caller. Nothing is
 * kept here: the caller stores the answer, passes it back as the chosen one and says when the page
 * is busy.
 */
import type { KeyboardEvent, ReactElement } from "react";
import { StepPage } from "./page_frame.tsx";
import { type SurveyOption, type SurveyQuestion, textOfQuestion } from "./survey.ts";

interface QuestionPageProps {
  question: SurveyQuestion;
  /** From an earlier visit of the page. */
  chosen?: string;
  /**
   * While this is set no answer can be clicked, so a second click cannot answer twice.
   */
  isBusy: boolean;
  onChoose(answer: string): unknown;
  onSkipStep?(): unknown;
}

/** A question of the survey. An answer leads on at once. */
export function QuestionPage({ chosen, isBusy, onChoose, onSkipStep, question }: QuestionPageProps): ReactElement {
  const { options, subtitle, title } = textOfQuestion(question);
  return (
    <StepPage title={title} subtitle={subtitle} isBusy={isBusy} onSkipStep={onSkipStep}>
      <OptionList options={options} chosen={chosen} isDisabled={isBusy} onChoose={onChoose} />
    </StepPage>
  );
}

/** The arrow keys go from answer to answer. */
function moveFocus(event: KeyboardEvent<HTMLUListElement>): void {
  // Other keys give undefined and leave here, before preventDefault, so Tab and Enter work as
  // usual.
  const offset = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!offset) return;
  const buttons = [...event.currentTarget.querySelectorAll("button")];
  // The focus goes round at both ends. With four buttons, down from the last is (3 + 1) % 4 = 0,
  // and up from the first is -1, which at() takes as the last.
  buttons.at((buttons.indexOf(document.activeElement as HTMLButtonElement) + offset) % buttons.length)?.focus();
  // Otherwise the arrow key would scroll the page as well.
  event.preventDefault();
}

interface OptionListProps {
  options: readonly SurveyOption[];
  chosen?: string;
  isDisabled?: boolean;
  onChoose(answer: string): unknown;
}

export function OptionList({ chosen, isDisabled, onChoose, options }: OptionListProps): ReactElement {
  // The one button to be marked for focus: the earlier answer, or else the first option. The
  // others get undefined instead of false, since React would write false out as an attribute.
  const first = chosen ?? options[0]?.answer;
  return (
    <ul className="flex w-[440px] max-w-full flex-col gap-2" onKeyDown={moveFocus}>
      {options.map(({ answer, hint, label, picture }) => (
        <li key={answer}>
          <button
            type="button"
            aria-pressed={answer === chosen}
            data-autofocus={answer === first || undefined}
            disabled={isDisabled}
            onClick={() => void onChoose(answer)}
            className={`flex w-full items-center gap-3.5 rounded-md border px-4 ${picture ? "py-2.5" : "py-3"} text-start transition-colors ${answer === chosen ? "zq-clr-border-accent" : "zq-clr-border hover:zq-clr-border-strong hover:zq-clr-background-secondary"}`}
          >
            {picture && <img src={picture} alt="" className="size-8 shrink-0" />}
            <span>
              <span className="block font-medium text-md">{label}</span>
              {hint && <span className="mt-0.5 block text-ui zq-clr-content-secondary">{hint}</span>}
            </span>
          </button>
        </li>
      ))}
    </ul>
  );
}
