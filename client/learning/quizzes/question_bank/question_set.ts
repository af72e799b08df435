/*
 * Reads question sets from JSON, derives exam questions from them and edits them by returning new
 * sets. Unknown keys pass through the loose schemas, so an edited set can be written out again
 * with all it held. Sets at the top level are asked; those in adminInfoAutoPruned are spares,
 * checked only when they are looked up. The edits reach both kinds through passageAt and
 * withPassage, which hide where a set is kept.
 */
import { z } from "zod";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";

/** Questions on passages as they are kept in a file. What we don't know of it stays as it is. */

const bankQuestion = z.looseObject({
  id: z.string(),
  questionText: z.string(),
  answers: z.array(z.looseObject({ text: z.string(), correct: z.boolean() })).min(2),
});
/**
 * A missing or mistyped kind or mainText falls back to its default. A missing id or a malformed
 * question fails the set, and at the top level that fails the whole file.
 */
const passageSet = z.looseObject({
  id: z.string(),
  kind: z.string().catch("passage"),
  /** Nothing for questions that stand for themselves. */
  mainText: z.string().catch(""),
  questions: z.array(bankQuestion),
});
/** Others among these are not questions. */
const spareSets = z.record(z.string(), z.unknown());
const questionSet = z.looseObject({
  passageQuestions: passageSet.optional(),
  standaloneQuestions: passageSet.optional(),
  pretestQuestions: passageSet.optional(),
  adminInfoAutoPruned: spareSets.optional(),
});

export type PassageSet = z.infer<typeof passageSet>;
export type QuestionSet = z.infer<typeof questionSet>;

/**
 * This order is the order of the questions in the exam, and sets are searched in it too.
 * withPassage also takes from it which keys belong at the top level.
 */
const SHOWN = ["passageQuestions", "standaloneQuestions", "pretestQuestions"] as const;

/** Passages of which one can take a question of the other. */
const PAIRS = [
  ["passageQuestions", "extraPassage1Questions"],
  ["alternativePassage2Questions", "alternativePassage2ExtraQuestions"],
  ["standaloneQuestions", "extraOptionalStandaloneQuestions"],
] as const;

/** Nothing for a file that holds no questions. */
export function readQuestionSet(json: string): QuestionSet | undefined {
  // Only JSON.parse can be expected to throw here; safeParse reports a wrong shape by leaving data
  // undefined.
  try {
    const { data } = questionSet.safeParse(JSON.parse(json));
    return data && examQuestionsOf(data).length > 0 ? data : undefined;
  } catch {
    return undefined;
  }
}

/** The questions that are asked, passage by passage. */
export function examQuestionsOf(set: QuestionSet): PracticeExamQuestion[] {
  return SHOWN.flatMap((key) => {
    const { id, kind, mainText, questions } = set[key] ?? { id: "", kind: "", mainText: "", questions: [] };
    return questions.flatMap(({ answers, id: bankQuestionId, questionText }, position): PracticeExamQuestion[] => {
      // A question without a right answer is dropped, but position still counts it: if the first
      // of three is dropped, the others have positions 1 and 2.
      const right = answers.find(({ correct }) => correct);
      if (!right) return [];
      return [
        {
          type: "multiple_choice",
          question: questionText,
          correct_answer: right.text,
          wrong_answers: answers.filter((answer) => answer !== right).map(({ text }) => text),
          outlineBulletNumbers: [],
          questionSet: { id, kind, position, ...(mainText && { stimulus: mainText }) },
          bankQuestionId,
        },
      ];
    });
  });
}

type Change = (passage: PassageSet) => PassageSet;

/** Sets in the order in which they are looked through. */
const spareKeysOf = ({ adminInfoAutoPruned = {} }: QuestionSet, onlyPassages: boolean) =>
  Object.keys(adminInfoAutoPruned).filter((key) => !onlyPassages || key.startsWith("passage"));

/**
 * A spare entry that is no passage set, such as a review note, gives undefined here instead of an
 * error. Each call parses anew, so compare the results of two calls by id, not by identity.
 */
const passageAt = (set: QuestionSet, key: string): PassageSet | undefined =>
  passageSet.safeParse(set[key] ?? set.adminInfoAutoPruned?.[key]).data;

function withPassage(set: QuestionSet, key: string, passage: PassageSet): QuestionSet {
  if ((SHOWN as readonly string[]).includes(key)) return { ...set, [key]: passage };
  return { ...set, adminInfoAutoPruned: { ...set.adminInfoAutoPruned, [key]: passage } };
}

/**
 * Changes the first set with this id, shown sets before spare ones, and returns the given set
 * itself when none has it. With onlyPassages, spare keys that don't begin with "passage" are not
 * searched.
 */
function changePassage(set: QuestionSet, passageId: string, change: Change, onlyPassages: boolean): QuestionSet {
  const key = [...SHOWN, ...spareKeysOf(set, onlyPassages)].find((each) => passageAt(set, each)?.id === passageId);
  return key ? withPassage(set, key, change(passageAt(set, key)!)) : set;
}

export const withQuestionText = (
  set: QuestionSet,
  passageId: string,
  questionId: string,
  questionText: string,
): QuestionSet =>
  changePassage(
    set,
    passageId,
    (passage) => ({
      ...passage,
      questions: passage.questions.map((question) =>
        question.id === questionId ? { ...question, questionText } : question,
      ),
    }),
    true,
  );

export const withPassageText = (set: QuestionSet, passageId: string, mainText: string): QuestionSet =>
  changePassage(set, passageId, (passage) => ({ ...passage, mainText }), false);

/** The second passage takes the place of the first, and its spare questions that of the first one's. */
export function withAlternativePassage(set: QuestionSet): QuestionSet {
  const { adminInfoAutoPruned: spare = {}, passageQuestions } = set;
  const alternative = passageAt(set, "alternativePassage2Questions");
  // Without both passages there is nothing to swap, and the caller gets the same object back.
  if (!alternative || !passageQuestions) return set;
  // Reads from the old set, so the two calls below don't see each other's result. A missing set
  // writes undefined under its new key. This matters: with only extraPassage1Questions present,
  // the spread of spare would otherwise leave it under both keys. JSON.stringify then omits the
  // undefined one.
  const swapped = (from: string, to: string) => {
    const passage = passageAt(set, from);
    return { [to]: passage && { ...passage, kind: to } };
  };
  // The kind is set anew along with the place, so it tells where a passage stands now and not
  // where it came from.
  return {
    ...set,
    passageQuestions: { ...alternative, kind: "passage" },
    adminInfoAutoPruned: {
      ...spare,
      alternativePassage2Questions: { ...passageQuestions, kind: "alternativePassage2Questions" },
      ...swapped("alternativePassage2ExtraQuestions", "extraPassage1Questions"),
      ...swapped("extraPassage1Questions", "alternativePassage2ExtraQuestions"),
    },
  };
}

/** To the other passage of its pair, behind the questions there. Nothing when the passage has no pair. */
export function withMovedQuestion(set: QuestionSet, questionId: string, passageId: string): QuestionSet | undefined {
  // The passage id only finds the pair. Which way the question goes depends on the half that holds
  // it, so the id of either half will do.
  const pair = PAIRS.find((keys) => keys.some((key) => passageAt(set, key)?.id === passageId));
  const [first, second] = pair?.map((key) => passageAt(set, key)) ?? [];
  if (!pair || !first || !second) return undefined;
  const isInFirst = first.questions.some(({ id }) => id === questionId);
  const [from, to] = isInFirst ? [first, second] : [second, first];
  // The keys turn round together with the sets, or each half would be written under the other's
  // key.
  const [fromKey, toKey] = isInFirst ? pair : [pair[1], pair[0]];
  const moved = from.questions.find(({ id }) => id === questionId);
  if (!moved) return undefined;
  // Comparing by identity works because moved was taken from this same parsed array.
  const left = { ...from, questions: from.questions.filter((question) => question !== moved) };
  // The second write builds on the result of the first. Two separate writes on set would lose one
  // half of the move.
  return withPassage(withPassage(set, fromKey, left), toKey, { ...to, questions: [...to.questions, moved] });
}
