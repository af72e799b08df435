/*
 * Lets the student write an answer in their own words and, after the button is pressed, shows it
 * above what the lesson says. The kept answer decides which of the two views is drawn: null means
 * not compared yet, while a string, even an empty one, means compared. The draft and the answer
 * both go by `activityKey`, so two exercises must not be given the same one.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { isPrivateReactive } from "../../plan/pipeline/learning_prompt.ts";
import { useDraft } from "../player/kept_text.ts";
import { useActivity, useLessonInPlay } from "../player/lesson_in_play.tsx";

/** The student writes what they think, and then sees how the lesson answers it. Nobody grades it. */
export function Comparison({
  activityKey,
  lens,
  isActive,
  onCompare,
  talkAbout,
}: {
  activityKey: string;
  /** What the lesson says. */
  lens: ReactNode;
  isActive: boolean;
  onCompare(): void;
  /** Asks the tutor about the answer. Without it there is no way to the tutor. */
  talkAbout?(answer: string): void;
}): ReactElement {
  const { noteActivity, source } = useLessonInPlay();
  const [answer, setAnswer] = useActivity<string | null>(activityKey, null);
  const { text: typed, change } = useDraft(activityKey);
  // This is one of two conditions for the tutor button; the other is that the caller passed
  // `talkAbout`.
  const hasTutor = useReactive(() => isAiTutorEnabled() && !isPrivateReactive(source.zib), [source], "hasTutor");
  if (answer === null) {
    return (
      <div className="my-4 flex flex-col gap-2">
        <TextArea
          rows={4}
          autoFocus={isActive}
          aria-label={translate("Your answer")}
          placeholder={translate("What do you think?")}
          value={typed}
          onChange={change}
        />
        <Button
          className="self-start"
          onClick={() => {
            change("");
            // With nothing typed this keeps "", which is not null, so the lesson's answer is shown
            // all the same and the quote of the student's words is left out.
            void setAnswer(typed.trim());
            noteActivity();
            onCompare();
          }}
        >
          {typed.trim() ? translate("Compare") : translate("Show answer")}
        </Button>
      </div>
    );
  }
  return (
    <div className="my-4 flex flex-col gap-3 text-base">
      {answer && <p className="border-s-2 ps-3 zq-clr-content-secondary">{answer}</p>}
      {lens}
      {hasTutor && talkAbout && (
        <Button kind="quiet" className="self-start" onClick={() => talkAbout(answer)}>
          {translate("Talk about my answer")}
        </Button>
      )}
    </div>
  );
}
