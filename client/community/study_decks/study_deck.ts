/*
 * Fetches and rates shared study decks, and turns them into the forms that the rest of the program
 * learns from. A reply passes through a forgiving schema that repairs or drops bad parts, so the
 * functions after it can rely on the shape. From the parsed deck come a section with its outline,
 * the cards divided by priority, and a quiz. Those three are plain conversions that store nothing.
 */
import { z } from "zod";
import { type GeneratedCardItem, parseGeneratedFlashcards } from "#client/ai/cards/generated_cards.ts";
import {
  extractHeadersFromOutlineText,
  stripPagesBulletsFromOutline,
} from "#client/learning/plan/outline/numbered_outline.ts";
import { type LearnPdfSection, notBegun } from "#client/records/learning_source.ts";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi, idInPath } from "#client/storage/backend/backend_request.ts";

/**
 * Anything that is not a string becomes an empty one, and a missing field does too.
 */
const text = z.string().catch("");
/**
 * Filters entry by entry: ["Here", 5] becomes ["Here"], where a strict array of strings would lose
 * the whole list.
 */
const texts = z
  .array(z.unknown())
  .catch([])
  .transform((list) => list.filter((each) => typeof each === "string"));
const numbers = z
  .array(z.unknown())
  .catch([])
  .transform((list) => list.filter((each) => typeof each === "number"));
/** Of a list, what is as it should be. */
const listOf = <T>(item: z.ZodType<T>) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((list) => list.flatMap((each) => item.safeParse(each).data ?? []));

/**
 * Best first. `splitStudyDeckCardsByPriority` relies on both the order and the count, as it names
 * the lists by position. A card with another priority lands in no list.
 */
const priorities = ["GOOD", "BAD_NOT_EXTREMELY_USEFUL", "BAD_DOESNT_NEED_MEMORY"];

/** As a model writes them, and read as its cards are. */
const readCards = (cards: readonly { concept: string }[]): GeneratedCardItem[] =>
  parseGeneratedFlashcards(JSON.stringify(cards.map(({ concept, ...card }) => ({ concept, flashcards: [card] }))));

/** Strangers may have written it: what is wrong in it falls away, and a deck without an id or a title is none. */
const studyDeck = z.looseObject({
  _id: z.string().min(1),
  title: z.string(),
  createdAt: z.number().catch(0),
  filtered_outline: text,
  summary_markdown: text,
  subjectInfo: z.unknown().optional(),
  keyTopics: listOf(z.object({ term: z.string(), definition: text })),
  keyTopicGroups: listOf(z.object({ title: z.string(), topicTerms: texts })),
  cards: listOf(z.looseObject({ concept: z.string() })).transform(readCards),
  quiz: z.array(z.unknown()).catch([]),
});
export type StudyDeck = z.infer<typeof studyDeck>;

const DECKS = "/api/community_v2/study_decks";

/**
 * `idInPath` throws for an id such as ".." before any request is made, and escapes slashes, so
 * "../../admin" stays one part of the path.
 */
export const fetchStudyDeck = (id: string): Promise<StudyDeck> =>
  callServerApi(`${DECKS}/${idInPath(id)}`, { schema: studyDeck });

/** Answers the deck as it is rated now. */
export const rateStudyDeck = (id: string, rating: number): Promise<StudyDeck> =>
  callServerApi(`${DECKS}/${idInPath(id)}/rating`, { method: "POST", data: { rating }, schema: studyDeck });

/** A deck has one section, which is found by it. */
export const studyDeckSectionId = ({ _id }: Pick<StudyDeck, "_id">): string => `study_deck_${_id}`;

export function studyDeckToLearnSection(deck: StudyDeck): LearnPdfSection {
  // Takes lines like "- PAGES 2, 3" out of the outline and hands back their numbers separately.
  const outline = stripPagesBulletsFromOutline(deck.filtered_outline);
  // Blank lines go first, since the headers below are read from these same lines.
  const outlineText = outline.outlineWithoutPages.split("\n").filter((line) => line.trim());
  return {
    sectionId: studyDeckSectionId(deck),
    title: deck.title,
    includedH1Sections: [1],
    outlineText,
    outlineTextWithPages: deck.filtered_outline.split("\n").filter((line) => line.trim()),
    keyTopics: deck.keyTopics,
    headers: extractHeadersFromOutlineText(outlineText),
    pageNumbers: [...new Set(outline.pageNumbersByRawH1Index.flat())],
    progress: notBegun,
  };
}

/** The good ones are learnt at once, the others are kept. Where none is good, the next best are learnt. */
export function splitStudyDeckCardsByPriority(deck: StudyDeck) {
  // Three lists, in the order of `priorities`. Each card is given the deck's title as its section
  // title.
  const lists = priorities.map((priority) =>
    deck.cards.filter(({ card }) => card.priority === priority).map((item) => ({ ...item, sectionTitle: deck.title })),
  );
  // With no cards in any list this is -1, and the fallback below answers an empty list.
  const first = lists.findIndex((list) => list.length > 0);
  // The list learnt now is emptied among the kept ones, so no card is in both. With 0 good, 2 less
  // useful and 3 unneeded cards, the 2 are learnt and the 3 are kept. The first list is skipped,
  // being either learnt or empty.
  const [, badNotExtremelyUsefulCards, badDoesntNeedMemoryCards] = lists.map((list, i) => (i === first ? [] : list));
  return {
    cardsToEnableImmediately: lists[first] ?? [],
    storedPrunedFlashcards: { badNotExtremelyUsefulCards, badDoesntNeedMemoryCards },
  };
}

/**
 * An entry that is no object turns into a blank free-response question instead of disappearing,
 * and so does any type other than "multiple_choice" become free response. The fallback stands
 * before the transform, which needs an object to take apart.
 */
const quizQuestion = z
  .looseObject({ type: text, question: text, outlineBulletNumbers: numbers })
  .catch({ type: "", question: "", outlineBulletNumbers: [] })
  .transform(({ correct_answer, outlineBulletNumbers, question, sample_answer, type, wrong_answers }) =>
    type === "multiple_choice"
      ? {
          type: "multiple_choice" as const,
          question,
          correct_answer: text.parse(correct_answer),
          wrong_answers: texts.parse(wrong_answers),
          outlineBulletNumbers,
        }
      : { type: "free_response" as const, question, sample_answer: text.parse(sample_answer), outlineBulletNumbers },
  );

/** Their places are their ids: a deck never changes the order of its questions. */
const studyDeckBuiltInQuestionIds = ({ quiz }: Pick<StudyDeck, "quiz">): string[] =>
  quiz.map((_, index) => String(index));

interface QuizOfDeck {
  /**
   * Its `quiz` is still unparsed here; each question is read only when the quiz is built.
   */
  studyDeck: StudyDeck;
  /** All of them, if nothing is said. */
  questionIds?: readonly string[];
  /**
   * The note of the saved deck, which the exam refers to.
   */
  savedZibId: string;
  now: number;
}

export function buildStudyDeckQuizExam({ now, questionIds, savedZibId, studyDeck }: QuizOfDeck): PracticeExam {
  // For three questions these are "0", "1" and "2".
  const ids = studyDeckBuiltInQuestionIds(studyDeck);
  // Follows the order of `questionIds` if given, so an id named twice gives its question twice.
  const questions = (questionIds ?? ids).flatMap((id): PracticeExamQuestion[] => {
    const index = ids.indexOf(id);
    // An id that the deck doesn't have is left out, so the result may have no questions; the
    // caller has to check. The id is kept on the question, which ties it to its place in the deck
    // even in a partial quiz.
    return index < 0 ? [] : [{ ...quizQuestion.parse(studyDeck.quiz[index]), savedStudyDeckBuiltInQuestionId: id }];
  });
  return {
    examName: translate("Quiz on {{studyDeckTitle}}", { studyDeckTitle: studyDeck.title }),
    questions,
    learnPdfZibId: savedZibId,
    learnPdfSectionId: studyDeckSectionId(studyDeck),
    generationOptions: {},
    generationStatus: "completed",
    quizType: "recall",
    mode: "study",
    currentQuestionIndex: 0,
    returnTo: { routeName: "StudyDeck", params: { studyDeckId: studyDeck._id } },
    updatedAt: now,
    savedStudyDeckMetadata: { studyDeckId: studyDeck._id, source: "built_in" },
  };
}
