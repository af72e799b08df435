/*
 * Joins what two devices learnt separately when a record of the other one arrives. Sections,
 * quizzes and the plan each go through a function that builds on the received record and lays over
 * it what only the own one has, without changing either. Only what differs from the received
 * record enters the change set, under a stamp newer than the received one. A record that just one
 * side holds is left alone, and so is one the other device deleted.
 */
import { dequal } from "dequal";
import type { StoredDocument } from "#client/records/document_fields.ts";
import {
  type LearnPdfGeneration,
  type LearnPdfSection,
  startWordOffsetOfSection,
  type TopicProgressNode,
} from "#client/records/learning_source.ts";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withoutUndefined } from "#client/runtime/values/records.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { fieldPath } from "../zib/field_path.ts";
import { laterThan, recordIn } from "./learning_content.ts";

const {
  LEARN_PDF_EXAM_QUESTIONS_DO_NOT_READ_DIRECTLY: EXAMS,
  LEARN_PDF_GENERATION: PLAN,
  LEARN_PDF_SECTIONS_DO_NOT_READ_DIRECTLY: SECTIONS,
} = ZibFieldKeys;

/**
 * Two devices have learnt from a source without hearing of each other. Of each record the later one stays: here it gets what it lacks. Only
 * what nobody can take back is added, and nothing when all is there, or the devices would answer each other for ever.
 */
export function withUnheardLearning(own: StoredDocument, received: ChangeSet): ChangeSet | undefined {
  const kept: ChangeSet = {};
  const join = <Record extends { updatedAt?: number }>(
    field: typeof SECTIONS | typeof EXAMS,
    withMissing: (later: Record, earlier: Record) => Record,
  ) => {
    for (const [key, entry] of Object.entries(received[field] ?? {})) {
      const [later, earlier] = [recordIn(entry), recordIn(own[field]?.[key])] as (Record | undefined)[];
      const joined = later && earlier && withMissing(later, earlier);
      // The comparison comes before the new stamp, as joined still carries the updatedAt of later
      // and would otherwise differ every time. The path names this one record, so its neighbours
      // in the map are not rewritten.
      if (joined && !dequal(joined, later)) kept[fieldPath(field, key)] = { ...joined, updatedAt: laterThan(later) };
    }
  };
  join(SECTIONS, joinedSection);
  join(EXAMS, joinedExam);
  const [plan, planBefore] = [received[PLAN], own[PLAN]] as (LearnPdfGeneration | null | undefined)[];
  const joined = plan && planBefore && joinedPlan(plan, planBefore);
  if (joined) kept[PLAN] = { ...joined, updatedAt: laterThan(plan) };
  return Object.keys(kept).length > 0 ? kept : undefined;
}

function joinedSection(later: LearnPdfSection, earlier: LearnPdfSection): LearnPdfSection {
  // Only flags that are set go over those of the later record; an unset one must not undo what the
  // other device finished.
  const begun = Object.entries(earlier.progress ?? {}).filter(([, isDone]) => isDone);
  const [answers, known] = [later.interactiveTutorAnswers, earlier.interactiveTutorAnswers];
  const keys = Object.keys({ ...known, ...answers });
  const [tree, treeBefore] = [later.topicProgressTree, earlier.topicProgressTree];
  // Additions are spread in under conditions, because a key that holds undefined already counts as
  // a difference for dequal and would cause a needless answer.
  return {
    ...later,
    ...(begun.length > 0 && { progress: { ...later.progress, ...Object.fromEntries(begun) } }),
    // Once there were cards, their deck is gone because somebody wanted new ones.
    ...(earlier.flashcardsDocZibId &&
      !later.flashcardsDocZibId &&
      !later.progress?.didFlashcards && { flashcardsDocZibId: earlier.flashcardsDocZibId }),
    ...(keys.length > 0 && {
      interactiveTutorAnswers: Object.fromEntries(keys.map((key) => [key, { ...known?.[key], ...answers?.[key] }])),
    }),
    ...(treeBefore && { topicProgressTree: tree ? joinedTopic(tree, treeBefore) : treeBefore }),
  };
}

/** Whoever was quizzed last says how the topic stands. */
function joinedTopic(later: TopicProgressNode, earlier: TopicProgressNode): TopicProgressNode {
  const timeOf = (entry: unknown) => (entry as { at?: number } | null)?.at ?? 0;
  const [history = [], historyBefore = []] = [later.quiz_history, earlier.quiz_history];
  // The time identifies a quiz. With 1 and 5 in the later record and 1 and 9 in the earlier one, 9
  // is unheard and the history becomes 1, 5, 9. As its last entry is an unheard one, the earlier
  // mastery is taken too; were 5 the unheard one, the later mastery would stay.
  const known = new Set(history.map(timeOf));
  const unheard = historyBefore.filter((entry) => !known.has(timeOf(entry)));
  const all = [...history, ...unheard].sort((one, other) => timeOf(one) - timeOf(other));
  return {
    ...later,
    ...(earlier.didRead && { didRead: true }),
    ...(unheard.length > 0 && { quiz_history: all }),
    ...(unheard.includes(all.at(-1)) && { quiz_mastery: earlier.quiz_mastery }),
    ...(later.subtopics && {
      subtopics: later.subtopics.map((topic, index) => {
        // Topics pair up by position and title together; where the trees differ, the later topic
        // stays as it is.
        const same = earlier.subtopics?.[index];
        return same?.title === topic.title ? joinedTopic(topic, same) : topic;
      }),
    }),
  };
}

/** In the same attempt. Each device may have added questions, so an answer finds its own by the words. */
function joinedExam(later: PracticeExam, earlier: PracticeExam): PracticeExam {
  const [questions = [], known = []] = [later.questions, earlier.questions];
  // Returning the very same record lets the comparison find no difference. A quiz without a number
  // counts as attempt 1.
  if ((later.attempt?.number ?? 1) !== (earlier.attempt?.number ?? 1)) return later;
  return {
    ...later,
    questions: questions.map((question, index) => {
      // Typed text that is not blank also keeps its place here, so a given answer from the other
      // side does not overwrite it.
      if (question.selectedAnswerId || question.answerRevealed || question.freeResponseAnswer?.trim()) return question;
      const from = known.findIndex((each) => each.type === question.type && each.question === question.question);
      return from < 0 ? question : { ...question, ...answerTo(known[from]!, from, index) };
    }),
  };
}

/** What is being typed can be deleted again: only an answer that was given counts. */
function answerTo(question: PracticeExamQuestion, from: number, to: number): Partial<PracticeExamQuestion> {
  if (!question.selectedAnswerId && !question.answerRevealed) return {};
  const { answerFinalizedAt, answerLocked, answerRevealed, examResponse, freeResponseAnswer, freeResponseGrade } =
    question;
  const { needToUpdateMainMasteryTracking, selectedAnswerId } = question;
  // The id of an answer contains the position of its question: moved from index 2 to index 1,
  // a-2-wrong-0 becomes a-1-wrong-0.
  const given = {
    ...{ answerFinalizedAt, answerLocked, answerRevealed, examResponse, freeResponseAnswer, freeResponseGrade },
    needToUpdateMainMasteryTracking,
    selectedAnswerId: selectedAnswerId?.replace(`a-${from}-`, `a-${to}-`),
  };
  // Undefined fields would wipe those of the later question when this is spread over it.
  return withoutUndefined(given);
}

/** A plan that was made anew has none of the old sections. */
function joinedPlan(later: LearnPdfGeneration, earlier: LearnPdfGeneration): LearnPdfGeneration | undefined {
  const [order = [], known = []] = [later.sectionOrder, earlier.sectionOrder];
  const places = new Set(order.map(startWordOffsetOfSection));
  const isUnheard = (id: string) => !order.includes(id) && !places.has(startWordOffsetOfSection(id));
  // Plans that share no section count as different plans. Without an unheard section there is no
  // answer either, even if the earlier plan was read further.
  if (!known.some((id) => order.includes(id)) || !known.some(isUnheard)) return undefined;
  const sectionOrder = [...order];
  for (const [index, id] of known.entries()) {
    // Goes in right after its predecessor in the earlier plan: 900-y-1 follows 0-x-2. The lookup
    // uses the growing list, so a run of new sections keeps its order.
    if (isUnheard(id)) sectionOrder.splice(sectionOrder.indexOf(known[index - 1]!) + 1, 0, id);
  }
  const chapters = { ...earlier.chapterProgress, ...later.chapterProgress };
  // A missing count is 0, so a chapter that one side alone knows keeps its number.
  const furthest = (one = 0, other = 0) => Math.max(one, other);
  return {
    ...later,
    sectionOrder,
    consumedWordCount: furthest(later.consumedWordCount, earlier.consumedWordCount),
    chapterProgress: Object.fromEntries(
      Object.keys(chapters).map((key) => [key, furthest(later.chapterProgress?.[key], earlier.chapterProgress?.[key])]),
    ),
  };
}
