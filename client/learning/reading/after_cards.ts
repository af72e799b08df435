/*
 * Offers the learner what comes next once practice of a section's cards has been opened. A
 * curriculum lesson leads to its own quiz; other sources lead to the section's recommended step,
 * the quiz or the summary. Each offer is text plus a run function that starts the step when
 * called.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { learningPlace } from "../needs.ts";
import { mayLearnWithAi } from "../plan/pipeline/learning_prompt.ts";
import { progressOfSection } from "../plan/pipeline/section_progress.ts";
import { learnPdfPageGetSectionById } from "../plan/state/plan_sections.ts";
import { openCurriculumQuiz } from "./video/curriculum_quiz.ts";
import { curriculumLessonOf } from "./video/video_calls.ts";

interface NextSteps {
  takeQuiz(): unknown;
  readSummary(): unknown;
}

/** Practice of a section's cards has been opened: its end leads on to what comes next in the section. */
export async function offerNextActivity(source: ZibObject, sectionId: string, steps: NextSteps): Promise<void> {
  const section = await learnPdfPageGetSectionById(source._id, sectionId);
  if (!section) return;
  const { offerAfterPractice } = learningPlace();
  const lessonId = curriculumLessonOf(source);
  // Goes first: for a lesson neither the section's progress nor the permission to learn with AI is
  // looked at.
  if (lessonId) {
    return offerAfterPractice({
      title: translate("Great Job! Flashcards Complete!"),
      label: translate("Quiz for this lesson"),
      description: translate("Continue on to the next lesson to keep learning and practicing."),
      // The promise is not handed back, so a failure is shown here as a toast; otherwise it would
      // go unhandled.
      run: () => void openCurriculumQuiz(source, lessonId).catch((error) => toast.error(messageOf(error))),
    });
  }
  // By then its cards are done.
  const next = progressOfSection(section, { hasFlashcardFeatures: false }).recommended;
  // Permission is asked for only when there is a step to offer.
  if (!next || !(await mayLearnWithAi(source))) return;
  const { title } = section;
  // Any recommendation other than the quiz is offered as the summary.
  await offerAfterPractice(
    next === "quiz"
      ? {
          label: translate("Quiz Me"),
          description: translate("Next comes the quiz on “{{title}}”.", { title }),
          run: () => void steps.takeQuiz(),
        }
      : {
          label: translate("Read Summary"),
          description: translate("You haven't read “{{title}}” yet.", { title }),
          run: () => void steps.readSummary(),
        },
  );
}
