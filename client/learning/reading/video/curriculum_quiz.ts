/*
 * Opens the quiz that belongs to a lesson's video, making it first if the video has none. Exams
 * stored under the video's id are searched for one of the curriculum type. Failing that, the
 * lesson's article is found, its multiple-choice cards become questions, and these are stored as a
 * new exam. An article that yields no questions is opened itself.
 */
import { pages } from "#client/model/decks/needs.ts";
import { toMarkdown } from "#client/model/rich_text/markdown.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { PRACTICE_QUIZ_ALL_SECTION_ID, type PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { sharedArticles } from "../../needs.ts";
import { learnPdfPageStoreTextPracticeExamData } from "../../quizzes/exam/exam_operations.ts";
import { examStore } from "../../quizzes/exam/exam_store.ts";
import { openQuizAfterWait, openQuizOfSource } from "../../quizzes/open_quiz.ts";
import { findCurriculumQuiz } from "./video_calls.ts";

const CURRICULUM = "curriculum";

/** Taken over once: from then on it is among the quizzes of the video, with what was answered. */
export function openCurriculumQuiz(video: ZibObject, lessonId: string): Promise<void> {
  // Taken before the lock and the loading, so it dates from the press and not from the end of the
  // wait.
  const visit = pages().visit();
  // One at a time for a video: a second press waits, then finds the exam that the first has stored
  // instead of storing another.
  return withLock(`curriculumQuiz:${video._id}`, async () => {
    const exams = Object.entries(await examStore.readAll(video._id));
    const known = exams.find(([, { quizType }]) => quizType === CURRICULUM)?.[0];
    if (known) return openQuizOfSource(known, video);
    const articleId = await findCurriculumQuiz(lessonId);
    const questions = await sharedArticles().read(articleId, readChoiceQuestions);
    // It can be read all the same.
    if (questions.length === 0) return openQuizAfterWait(visit, () => pages().open("Article.show", { articleId }));
    const examId = await learnPdfPageStoreTextPracticeExamData(translate("Quiz for MCAT Lesson"), questions, {
      learnPdfZibId: video._id,
      learnPdfSectionId: PRACTICE_QUIZ_ALL_SECTION_ID,
      quizType: CURRICULUM,
      mode: "study",
    });
    await openQuizAfterWait(visit, () => openQuizOfSource(examId, video));
  });
}

/** The multiple-choice cards of a document, as questions of a quiz. */
async function readChoiceQuestions(document: ZibObject): Promise<PracticeExamQuestion[]> {
  const cards = (await document.allDescendantsAsync()).filter((zib) => zib.getIsMultiChoiceCard());
  const textOf = ({ key, owner }: ZibObject) => toMarkdown(key, { knowledgeBaseId: owner }).trim();
  const questions = cards.map((card): PracticeExamQuestion => {
    const options = card.childrenZibLazy().filter((child) => child.getIsCardItem() && textOf(child) !== "");
    const marked = options.filter((option) => option.getIsCorrectMultipleChoiceAnswerCardItem());
    // As in practice: where none is marked, it is the first.
    const right = marked[0] ?? options[0];
    // Only the first marked option is the right one, and further marked ones are left out
    // altogether: A, B*, C*, D gives B as right, A and D as wrong.
    const wrong = options.filter((option) => option !== right && !marked.includes(option));
    return {
      type: "multiple_choice",
      question: textOf(card),
      correct_answer: right && textOf(right),
      wrong_answers: wrong.map(textOf),
    };
  });
  // A card whose options are all marked has no wrong answer left and is dropped.
  return questions.filter(
    ({ correct_answer, question, wrong_answers }) => question && correct_answer && wrong_answers![0],
  );
}
