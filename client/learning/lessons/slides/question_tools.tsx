/*
 * Shows a hint button and the tools menu beside a question, with the hint itself in a box above
 * them. A press sends the question, the student's present attempt and the section's outline text
 * off for a hint, and partial text appears while it grows. The finished hint is kept in local
 * state and in the player's map under the question's text, so that a later request carries the
 * earlier hints along. It then goes into the tutor's chat, if there is a conversation, and is
 * spoken when voice output is on.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { appendLocalPlainTextTurn } from "#client/ai_agent/controller/local_actions.ts";
import { withQuote } from "#client/ai_agent/controller/quotes.ts";
import { voiceOutputEnabled } from "#client/ai_agent/voice/tutor_voice.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon, HintOutlineIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { useLessonInPlay, usePlayer } from "../player/lesson_in_play.tsx";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import { useTools } from "../tools/use_tools.tsx";
import { requestQuestionHint } from "../tutor/conversation/quick_prompts.ts";
import type { TutorConversation } from "../tutor/conversation/tutor_conversation.ts";
import { LessonText } from "./lesson_text.tsx";

/** So that "I don't understand the hint" means something to it. Who wants to hear the tutor hears the hint. */
function tellTutor(tutor: TutorConversation, question: string, hint: string): void {
  const userMessage = withQuote(question, "The student asked for a hint to this question.");
  // The hint goes in as an assistant message first; the turn appended next pairs the same text
  // with the quoted question and is passed as already shown.
  tutor.chat.appendMessageChunk("assistant", undefined, hint);
  void appendLocalPlainTextTurn(tutor.chat, { userMessage, assistantMessage: hint }, { isShown: true });
  // Read outside any tracking, so that a later change of the voice setting re-runs nothing that
  // happened to call this.
  if (Tracker.nonreactive(() => voiceOutputEnabled.get())) void tutor.say(hint, "markdown");
}

/** What a question is about, and what helps with it: a hint that doesn't tell the answer, a calculator, a periodic table. */
export function QuestionTools({
  question,
  options = [],
  correctAnswer,
  explanation = "",
}: {
  question: string;
  options?: readonly string[];
  correctAnswer: string;
  explanation?: string;
}): ReactElement {
  const { source, trigger } = useLessonInPlay();
  // Each call replaces the whole object, so an error clears the partial text and an empty object
  // closes the box.
  const [state, setState] = useState<{ text?: string; error?: string; isRunning?: boolean }>({});
  const player = usePlayer();
  // They outlast the slide: the next one says something else, also after one has turned the page.
  const [hints, setHints] = useState<readonly string[]>(() => player?.hints.get(question) ?? []);
  const request = useRef<AbortController>(undefined);
  // Leaving the question aborts a hint that is still being written.
  useEffect(() => () => request.current?.abort(), []);
  const { menu, openTool } = useTools([question, correctAnswer, ...options]);
  const ask = async () => {
    const { signal } = (request.current = new AbortController());
    setState({ isRunning: true });
    try {
      const sourceText = source.section.outlineText.join("\n");
      // Read at the moment of the press, so it is what the field holds then; undefined without a
      // player or a mounted field.
      const studentAttempt = player?.answerField.current?.value;
      const asked = { question, options, correctAnswer, explanation, studentAttempt, sourceText };
      const hint = await requestQuestionHint(asked, hints, {
        about: [source.zib],
        signal,
        onPartial: (text) => setState({ isRunning: true, text }),
      });
      setHints([...hints, hint]);
      // The same list goes to state, which turns the label into "Another hint", and to the player,
      // which outlives this component. After hints A and B, both hold [A, B].
      player?.hints.set(question, [...hints, hint]);
      setState({ text: hint });
      const tutor = player?.conversation?.();
      if (tutor) tellTutor(tutor, question, hint);
    } catch (error) {
      // An abort comes from unmounting, so it is no failure to tell the student about.
      if (!signal.aborted) setState({ error: getLessonErrorMessage(error) });
    }
  };
  const hideHint = trackClick("activity", "PhoneInlineHint", "Interactive Learn Phone Inline Hint Dismiss", () =>
    setState({}),
  );
  return (
    <div className="flex flex-col gap-2">
      {(state.text || state.error) && (
        <div
          aria-live="polite"
          className="flex items-start gap-3 rounded-md px-4 py-3 text-base zq-clr-background-tertiary"
        >
          <GraduationCapMascot decorative size={28} className="shrink-0" />
          <div className="min-w-0 flex-1">
            {state.error ? (
              <p className="text-(--danger)">{state.error}</p>
            ) : (
              <LessonText isGrowing={state.isRunning}>{state.text ?? ""}</LessonText>
            )}
          </div>
          <IconButton size="small" icon={CloseIcon} label={translate("Hide hint")} onClick={hideHint} />
        </div>
      )}
      {openTool}
      <div className="flex items-center justify-between">
        {/* Without a backend nobody helps. */}
        {trigger ? (
          <Button
            kind="quiet"
            size="small"
            isInLine
            startEnhancer={HintOutlineIcon}
            isLoading={state.isRunning}
            onClick={() => void ask()}
          >
            {hints.length > 0 ? translate("Another hint") : translate("Hint")}
          </Button>
        ) : (
          <span />
        )}
        {menu}
      </div>
    </div>
  );
}
