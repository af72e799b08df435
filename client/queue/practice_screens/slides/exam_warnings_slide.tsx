/*
 * Puts warnings about exams in place of a card and leaves the slide when none remain. The number
 * of warnings is read reactively for the knowledge base of the practice, and an effect moves the
 * queue on when it is zero. Skipping is the other way out: it stores the current date bucket in
 * the queue settings and then leaves.
 */
import { type ReactElement, useEffect } from "react";
import { getDateBucket } from "#client/cards/learning_days.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { flashcardScreens } from "../../needs.ts";
import { countExamWarnings, typesOfExamWarnings } from "../../practice/controller/exam_goals.ts";
import type { Practice } from "../../practice/practice.ts";
import { queueSettings } from "../../queue_settings.ts";
import { QueueSlide } from "./queue_slide.tsx";

/** Before the first card: an exam may need more than today's goal asks for. Each warning has its own buttons. */
export function ExamWarningsSlide({ practice }: { practice: Practice }): ReactElement {
  const { props, queue } = practice;
  const { StudyWarnings } = flashcardScreens();
  const count = useReactive(() => countExamWarnings(props.knowledgeBaseId), [props.knowledgeBaseId], "examWarnings");
  // Leaving waits for an effect because moving the queue while rendering would change state in the
  // middle of a render. A slide that opens with a count of zero also leaves this way.
  useEffect(() => {
    if (count === 0) queue.leaveSlide();
  }, [count, queue]);
  const skip = () => {
    // The write is not awaited, so the slide goes without waiting for the setting to be stored.
    void queueSettings.examWarningsSkippedOn.set(getDateBucket());
    queue.leaveSlide();
  };
  return (
    <QueueSlide
      picture={<GraduationCapMascot pose="surprised" size={96} decorative />}
      title={translate("Review Your Exam Schedule")}
    >
      <div className="mt-6 flex w-full flex-col gap-3">
        {StudyWarnings && <StudyWarnings types={typesOfExamWarnings} onSkipForNow={skip} />}
      </div>
    </QueueSlide>
  );
}
