import type { ExamPlan } from "#client/courses/needs.ts";
import { createExamFromText } from "#client/learning/quizzes/from_text/text_exam.ts";
import { textOfNotes } from "#client/learning/quizzes/from_text/text_of_notes.ts";
import { PracticeExamQuestionStyleSheet, toQuizOptions } from "#client/learning/quizzes/setup/practice_exam_sheet.tsx";
import { stylesOfAnyText } from "#client/learning/quizzes/writing/quiz_options.ts";
import { isShared, sharedName, sharedText } from "#client/model/zib/shared_text.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { closePopup, isComponentShownInPopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";

const nameOfExam = (exam: ZibObject) => exam.getExamName() || titleOrUntitled(exam);

/** For a quiz, which has a document of its own: its title goes along with its questions. */
const sharedNameOfExam = (exam: ZibObject) =>
  (isShared(exam) && exam.getExamConfig()?.examName) || sharedName(exam).trim() || translate("Exam");

/** Questions like those of an exam, about all that it covers. */
export function openPracticeExamPopup({ coverageLabel, examZib, materialIds }: ExamPlan): void {
  const create = async (options: QuizGenerationOptions) => {
    const materials = await getZibCollection(examZib.owner).findManyAsync([...materialIds]);
    const { sourceZibs, text } = await textOfNotes(materials);
    await createExamFromText({
      examName: `${sharedNameOfExam(examZib)} · ${coverageLabel}`,
      options,
      ...{ sourceZibs, text },
    });
  };
  setPopupContent(
    <PracticeExamQuestionStyleSheet
      title={nameOfExam(examZib)}
      description={coverageLabel}
      fittingQuestionStyles={stylesOfAnyText}
      onCancel={() => void closePopup()}
      onCreate={async (options) => {
        try {
          await create(toQuizOptions(options));
          // Reading the notes takes a while, and another one may be open by now.
          if (isComponentShownInPopup(PracticeExamQuestionStyleSheet)) await closePopup();
        } catch (error) {
          toast.error(messageOf(error));
        }
      }}
    />,
    { "aria-label": nameOfExam(examZib), size: "md" },
  );
}

/** The back of a card, which may stand in the lines below it. A cloze has none. */
async function answerOf(zib: ZibObject): Promise<string> {
  const back = sharedText(zib, zib.value);
  if (back) return back;
  const below = (await zib.childrenZibAsync()).filter((child) => !child.getHasAncestorWithPrivatePowerup());
  return below.map((child) => sharedText(child, child.key)).join("; ");
}

async function documentsOf(cards: readonly ZibObject[]): Promise<ZibObject[]> {
  const documents = cards.map(async (card) => (await card.getAncestorsAsync()) && card.ancestorThatIsADocument());
  return [...new Set((await Promise.all(documents)).filter((document) => document !== null))];
}

/** The same cards, asked in another way. */
export async function startMissedCardsQuiz(examZib: ZibObject, missed: readonly ZibObject[]): Promise<void> {
  const shared = missed.filter((zib) => !zib.getHasAncestorWithPrivatePowerup());
  if (shared.length === 0) return void toast.info(translate("What you missed is private. AI gets none of it."));
  const lines = await Promise.all(
    shared.map(async (zib) => `- ${[sharedText(zib, zib.key), await answerOf(zib)].filter(Boolean).join(" – ")}`),
  );
  const examName = translate("Missed cards of {{exam}}", { exam: sharedNameOfExam(examZib) });
  try {
    // Once one of them is private, nothing of the quiz is sent any more. The first one says where the quiz goes.
    const sourceZibs = [examZib, ...(await documentsOf(shared))];
    await createExamFromText({ examName, options: {}, sourceZibs, text: lines.join("\n") });
  } catch (error) {
    toast.error(messageOf(error));
  }
}
