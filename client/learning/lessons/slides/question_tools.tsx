import { type ReactElement, useEffect, useRef, useState } from "react";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { HintOutlineIcon } from "#client/ui/icons/icons.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import { LessonText } from "./lesson_text.tsx";

/** Asks the tutor for help that doesn't tell the answer. Each press gives another hint. */
export function QuestionHint({
  question,
  options = [],
  correctAnswer,
  explanation = "",
}: {
  question: string;
  options?: readonly string[];
  correctAnswer: string;
  explanation?: string;
}): ReactElement | null {
  const { source, trigger } = useLessonInPlay();
  const [hints, setHints] = useState<readonly string[]>([]);
  const [state, setState] = useState<{ text?: string; error?: string; isRunning?: boolean }>({});
  const request = useRef<AbortController>(undefined);
  useEffect(() => () => request.current?.abort(), []);
  // Without a backend nobody helps.
  if (!trigger) return null;
  const ask = async () => {
    const { signal } = (request.current = new AbortController());
    setState({ isRunning: true });
    try {
      const { output } = await runAIPromptCallAsync({
        promptName: "learn_interactive_question_hint",
        promptVersion: 1,
        aiArea: "LearnPdf",
        args: {
          ...{ question, options, correctAnswer, explanation, studentAttempt: "", shownHints: hints },
          ...{ sourceText: source.section.outlineText.join("\n"), replyForm: "text" },
          languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
        },
        about: [source.zib],
        errorHandlers: silentAiErrors,
        signal,
        onMessage: (reply) => setState({ isRunning: true, text: reply.output }),
      });
      setHints([...hints, output]);
      setState({ text: output });
    } catch (error) {
      if (!signal.aborted) setState({ error: getLessonErrorMessage(error) });
    }
  };
  return (
    <div className="flex flex-col items-start gap-2">
      {(state.text || state.error) && (
        <div aria-live="polite" className="w-full rounded-md px-4 py-3 text-base zq-clr-background-tertiary">
          {state.error ?? <LessonText isGrowing={state.isRunning}>{state.text ?? ""}</LessonText>}
        </div>
      )}
      <Button
        kind="quiet"
        size="small"
        startEnhancer={HintOutlineIcon}
        isLoading={state.isRunning}
        onClick={() => void ask()}
      >
        {hints.length > 0 ? translate("Another hint") : translate("Hint")}
      </Button>
    </div>
  );
}
