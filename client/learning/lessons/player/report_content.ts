/*
 * Builds the menu entry with which a student reports a problem in a lesson, and puts together what
 * is sent along. Choosing a reason opens the report form with the lesson's document, and a prepare
 * function gathers the facts, the support description and the text of all slides. Without a way to
 * open reports the menu gets no entry.
 */
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { issueReports } from "#client/ui/needs.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { describeLessonForSupport } from "../run/lesson_debug.ts";
import type { LessonInPlay } from "./lesson_in_play.tsx";
import { describeSlidesForTutor } from "./lesson_text_for_tutor.ts";

/** What can be wrong with a lesson. Nothing where nobody reads reports. */
export function issueReportOptions({ lesson, lessonKey, source }: LessonInPlay, index: number): MenuEntry[] {
  const { open } = issueReports();
  if (!open) return [];
  const reasons = [
    translate("Wrong or confusing explanation"),
    translate("Figure or diagram looks wrong"),
    translate("Question or grading is wrong"),
    translate("Missing or skipped content"),
    translate("Something else"),
  ];
  // The reason is the translated label, so it arrives in the student's language. The slide number
  // counts from 1, as do the headers that describeSlidesForTutor writes, so it can be matched with
  // the slides below it.
  const report = (reason: string) => {
    const { generationId, runId, slides } = lesson;
    const facts = { reason, generationId, runId, slide: index + 1 };
    open({
      anchor: "lesson",
      pdfZib: source.zib,
      enclosed: [translate("Lesson slides and questions")],
      prepare: async () =>
        [JSON.stringify(facts), await describeLessonForSupport(lessonKey, runId), describeSlidesForTutor(slides)].join(
          "\n\n",
        ),
    }).catch((error) => toast.error(translate("Could not report the issue: {{error}}", { error: messageOf(error) })));
  };
  return [
    {
      label: translate("Report a problem"),
      options: [
        { heading: translate("What would you like to report?") },
        ...reasons.map((reason) => ({ label: reason, action: () => report(reason) })),
      ],
    },
  ];
}
