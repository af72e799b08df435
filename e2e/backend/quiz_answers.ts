/*
 * Writes the quizzes that the test backend returns in place of a language model. Questions are
 * derived from the bullets or the count in the request, so tests can predict their wording, order
 * and right answers. Prompts are answered by the table of texts, where an entry is either a fixed
 * value or a function of the call. Quizzes in the style of an exam come as output operations
 * instead, one question for each step of a run.
 */
import type { OutputOperation } from "#client/ai_calls/runs/pipeline_output.ts";
import type { Call } from "./answers.ts";

/** One question for each bullet of the outline, which comes as "- [3] text", up to the number that is wanted. */
function writtenQuestions({ body }: Call): string {
  // Without a wanted number the limit is infinite, and slice then keeps every bullet.
  const { outline, question_types, selected_question_count = Number.POSITIVE_INFINITY } = body.args;
  // Lines that don't have the form "- [number] text" are passed over, headings among them. Without
  // a match the quiz is an empty list and no error.
  const bullets = [...String(outline).matchAll(/^- \[(\d+)\] (.+)$/gm)].slice(0, selected_question_count);
  // The types take turns. With free_response first and multiple_choice second, bullets 1, 2 and 3
  // become free, choice, free. The padding makes each wrong answer longer than the right one: a
  // text of 18 characters adds "of it " three times.
  const questions = bullets.map(([, number, text], n) => {
    const question = { question: `What is said of number ${number}?`, outlineBulletNumbers: [Number(number)] };
    return question_types[n % question_types.length] === "free_response"
      ? { type: "free_response", ...question, sample_answer: text }
      : {
          ...{ type: "multiple_choice", ...question, correct_answer: text },
          wrong_answers: ["Nothing that anybody would know", "Something else", "The opposite"].map(
            (wrong) => `${wrong} ${"of it ".repeat(Math.ceil(text!.length / 6))}`,
          ),
        };
  });
  return JSON.stringify({ questions });
}

/** In other styles than recall. */
export function appliedQuestions({ count, outline, styles }: Record<string, any>): object[] {
  const bullets = [...String(outline).matchAll(/^- \[(\d+)\] (.+)$/gm)].slice(0, count);
  // The styles take turns as the types do above. With the single style "comparison", the first
  // bullet asks "What follows from number 1? (comparison)". The wrong answers begin with other
  // words than the right one, so a test can tell them apart by their start.
  return bullets.map(([, number, text], n) => ({
    ...{ type: "multiple_choice", question: `What follows from number ${number}? (${styles[n % styles.length]})` },
    ...{ correct_answer: text, wrong_answers: [`Not: ${text}`, `Never: ${text}`, `Hardly: ${text}`] },
    outlineBulletNumbers: [Number(number)],
  }));
}

const oralQuestion = { topic: "Ice", stem: "", question: "Why does ice float?", keyPoints: ["Lower density"] };

/**
 * Keyed by the name of the prompt. Structured answers are JSON in a string, as a model would write
 * them, and the others are plain words.
 */
export const quizTexts: Record<string, unknown> = {
  interactive_learn_quiz_refresher: ({ body }: Call) =>
    JSON.stringify({
      kind: "explanation",
      steps: [
        { title: "What is asked", text: `It says “${body.args.question}”, so one line is meant.` },
        { title: "What is right", text: `The answer is “${body.args.correctAnswer}”.` },
      ],
      remember: "Read the line once more.",
    }),
  learn_pdf_check_is_good_free_response: "GOOD",
  learn_pdf_check_is_good_mcq: "GOOD",
  learn_pdf_check_is_good_mcq_2: "GOOD",
  make_practice_exam: writtenQuestions,
  oral_exam_grade: JSON.stringify({
    ...{ band: "merit", score: 70, verdict: "You know why ice floats." },
    criteria: [{ id: "accuracy", score: 9, feedback: "All of it was right." }],
    ...{ strengths: ["Density"], weaknesses: [{ topic: "Steam", feedback: "Say what boils." }] },
    questions: [{ index: 1, verdict: "strong", note: "Density, with its reason." }],
  }),
  oral_exam_map_bullets: JSON.stringify({ questions: [{ index: 1, bullets: [1] }] }),
  oral_exam_plan: JSON.stringify({ opening: "Welcome.", questions: [oralQuestion] }),
  // The examiner moves on after an ordinary answer. Any other help request gets a hint and the
  // same question again.
  oral_exam_turn: ({ body }: Call) =>
    JSON.stringify(
      body.args.helpRequest === "none"
        ? { decision: "move_on", say: "Thank you." }
        : { decision: "follow_up", hint: "Think of density.", say: "Try again." },
    ),
  profile_quiz_example_exam: '{"examName":"Physics finals","styleGuide":"Short cases","setStructure":"single"}',
  search_quiz_exam_styles: JSON.stringify({
    exams: [{ title: "Bar exam", understood: true, styleGuide: "Cases", setStructure: "single" }],
  }),
  session_quiz_follow_up: JSON.stringify({
    ...{ type: "multiple_choice", question: "And what of salt water?", correct_answer: "It is denser" },
    wrong_answers: ["It is lighter than water"],
  }),
  session_quiz_results_recap: '{"line":"You know your water."}',
  summarize_question: "Which patient?",
};

/**
 * The evidence of the passage questions is quoted from here word for word, so a change of this
 * text has to be made there too.
 */
const PASSAGE = "Ice floats on water because its density is lower. Most other matter sinks when it freezes.";

/** Two questions on a passage, then a sentence with blanks, and so on. */
const passageQuestion = (n: number) => {
  // Runs in threes: n = 0 and 1 ask about the first passage, n = 2 is a sentence with blanks, and
  // n = 3 opens the second passage at position 0. The ids count passages from 0, the questions
  // from 1.
  const shared = { type: "multiple_choice", outlineBulletNumbers: [1] };
  // The answer of a blank is an index into its options. Here 1 and 0 stand for "lower" and
  // "water", which has to agree with correct_answer.
  return n % 3 === 2
    ? {
        ...{ ...shared, question: `The density of ice ${n + 1} is ____ than that of ____.` },
        ...{ correct_answer: "lower, water", wrong_answers: ["higher, water"] },
        examAnswer: {
          format: "cloze",
          blanks: [
            { options: ["higher", "lower"], answer: 1 },
            { options: ["water", "iron"], answer: 0 },
          ],
        },
      }
    : {
        ...{ ...shared, question: `What does passage ${Math.floor(n / 3) + 1} say of part ${n + 1}?` },
        ...{ correct_answer: "It floats", wrong_answers: ["It sinks", "It burns", "It is red"] },
        questionSet: { id: `passage ${Math.floor(n / 3)}`, kind: "passage", position: n % 3, stimulus: PASSAGE },
        evidence: "its density is lower",
      };
};

/** A quiz in the style of an exam: questions on one case, or on passages, each as it is written. */
export function examStyleSteps({ questionCount, setStructure, sourceText }: Record<string, any>): OutputOperation[][] {
  // Every question is a step of its own, so a run delivers them one after the other.
  if (setStructure === "passage_sets") {
    return Array.from({ length: questionCount }, (_, n) => [
      { op: "set", path: ["questions", n], value: passageQuestion(n) },
    ]);
  }
  // Two questions share a case. For n = 3 the shift gives "case 1", with position 1 and "Stage 2",
  // while the question asks for step 4.
  return Array.from({ length: questionCount }, (_, n) => [
    {
      op: "set",
      path: ["questions", n],
      value: {
        ...{ type: "multiple_choice", question: `A patient has cold hands. What is step ${n + 1}?` },
        ...{ correct_answer: "Warm them slowly", wrong_answers: ["Cool them", "Wait a day", "Call nobody"] },
        questionSet: { id: `case ${n >> 1}`, kind: "case", position: n % 2, stage: `Stage ${(n % 2) + 1}` },
        evidence: String(sourceText).slice(0, 40),
        outlineBulletNumbers: [1],
      },
    },
  ]);
}
