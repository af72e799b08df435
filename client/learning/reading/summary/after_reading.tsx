/*
 * Draws the footer below a summary: one row that leads on to practising, and a collapsible list of
 * key terms. The two parts are independent, and the footer disappears when neither has anything to
 * show. The callbacks decide the row, with the quiz taking precedence over flashcards in icon,
 * label and action alike. Pressing the flashcard button goes through an async action, so the
 * button shows loading until the callback's promise settles.
 */
import { type ReactElement, useState } from "react";
import type { LearnPdfKeyTopic } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ChevronDownIcon, ChevronUpIcon, LayersIcon, QuizQuestionmarkIcon } from "#client/ui/icons/icons.ts";

export interface WayOn {
  onFlashcards?(): Promise<unknown>;
  /** The reader has come from a quiz. */
  onQuiz?(): void;
}

interface AfterReadingProps extends WayOn {
  keyTopics?: readonly LearnPdfKeyTopic[];
}

/** What follows the text: the way to practising, and the terms to know. */
export function AfterReading({ keyTopics = [], onFlashcards, onQuiz }: AfterReadingProps): ReactElement | null {
  // The setting gates flashcards alone; a quiz is offered whatever it says.
  const hasFlashcards = editingSettings.enableFlashcardFeatures.useHook();
  // The optional call lets the hook run unconditionally: without a callback the action just
  // resolves to undefined.
  const practice = useAsyncAction(async () => onFlashcards?.());
  const [isExpanded, setExpanded] = useState(false);
  const Chevron = isExpanded ? ChevronUpIcon : ChevronDownIcon;
  // With both callbacks given, the one row is for the quiz, and the flashcard callback is not
  // reachable from here.
  const isWayShown = onQuiz || (hasFlashcards && onFlashcards);
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render.
  if (!isWayShown && keyTopics.length === 0) return null;
  return (
    <footer className="mt-6 max-w-[600px] border-t pt-4 text-ui print:hidden">
      {isWayShown && (
        <div className="mb-2 flex items-center gap-2.5">
          {onQuiz ? <QuizQuestionmarkIcon size={16} /> : <LayersIcon size={16} />}
          <span className="min-w-0 flex-1 font-semibold">
            {onQuiz ? translate("Continue to Quiz") : translate("Continue to Flashcards")}
          </span>
          <Button isLoading={practice.isLoading} onClick={onQuiz ?? (() => void practice.run())}>
            {onQuiz ? translate("Quiz") : translate("Practice")}
          </Button>
        </div>
      )}
      {keyTopics.length > 0 && (
        <>
          <Button
            kind="quiet"
            isInLine
            aria-expanded={isExpanded}
            endEnhancer={Chevron}
            onClick={() => setExpanded(!isExpanded)}
          >
            {translate("Key topics")}
            <span className="font-normal zq-clr-content-tertiary">
              {translate("{{count, number}}", { count: keyTopics.length })}
            </span>
          </Button>
          {isExpanded && (
            <dl className="mt-1 grid gap-x-6 gap-y-2 text-md @min-[500px]/summary:grid-cols-[minmax(120px,auto)_1fr]">
              {keyTopics.map(({ term, definition }) => (
                <div key={term} className="contents">
                  <dt className="font-semibold">{term}</dt>
                  <dd className="zq-clr-content-secondary">{definition}</dd>
                </div>
              ))}
            </dl>
          )}
        </>
      )}
    </footer>
  );
}
