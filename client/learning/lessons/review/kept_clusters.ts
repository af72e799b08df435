import type {
  InteractiveLearnLesson,
  LessonCardCluster,
  LessonSlide,
  OcclusionFigure,
} from "#client/records/lessons/lesson.ts";
import type { LessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { getLessonSlideIdeaId, getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { isDoneOrSkipped } from "../player/lesson_flow.ts";
import { fieldsOfCard } from "../slides/card_fields.ts";
import { givesAway } from "../slides/grade_answer.ts";

/** Whether the questions of a slide become cards once it is learnt: as the lesson has it, unless the student has chosen. */
export const wantsCards = (slide: LessonSlide, { makeCardsByIdeaId }: LessonProgress): boolean =>
  makeCardsByIdeaId[getLessonSlideIdeaId(slide)] ?? slide.inlineCardData?.makeCards === true;

const becomesCard = (slide: LessonSlide, progress: LessonProgress): boolean =>
  slide.kind === "inline-card" &&
  wantsCards(slide, progress) &&
  !progress.skippedSlideIds.includes(getLessonSlideKey(slide));

/** The cards of the part that a slide asks to explain. Nothing before somebody has begun to write them. */
export function knowledgeCardsOf(
  { blockId = "" }: LessonSlide,
  lesson: InteractiveLearnLesson,
  progress: LessonProgress,
) {
  const written = lesson.requestedKnowledgeCardsByKey[blockId] ?? lesson.knowledgeCardsByKey[blockId];
  if (!written) return undefined;
  const isWanted = (cluster: LessonCardCluster) =>
    lesson.slides.some((slide) => slide.blockId === cluster.blockId && becomesCard(slide, progress));
  return { ...written, clusters: written.clusters.filter(isWanted) };
}

/** The cards of what was learnt so far. At the end of the lesson these are all that were not skipped. */
export function clustersToKeep(lesson: InteractiveLearnLesson, progress: LessonProgress): LessonCardCluster[] {
  const written = [lesson.requestedKnowledgeCardsByKey, lesson.knowledgeCardsByKey]
    .flatMap((collections) => Object.values(collections))
    .flatMap((collection) => collection?.clusters ?? []);
  return lesson.slides
    .filter((slide) => becomesCard(slide, progress))
    .filter((slide) => progress.ended || isDoneOrSkipped(slide, progress))
    .flatMap((slide) => {
      const { blockId, title, inlineCardData } = slide;
      if (!blockId) return [];
      const cluster = written.find((each) => each.blockId === blockId) ?? {
        blockId,
        title,
        questions: fieldsOfCard(inlineCardData).map(({ about, question, answer }) => ({
          question: about ? `${about}: ${question}` : question,
          answer,
        })),
      };
      return cluster.questions.length > 0 ? [cluster] : [];
    });
}

/** The slides whose cards the student doesn't want, by their blocks. */
export const blocksWithoutCards = ({ slides }: InteractiveLearnLesson, progress: LessonProgress): string[] =>
  slides
    .filter((slide) => slide.kind === "inline-card" && !wantsCards(slide, progress))
    .flatMap(({ blockId }) => blockId ?? []);

/** Drawings whose labels were asked for. */
export function figuresToKeep({ slides }: InteractiveLearnLesson, progress: LessonProgress): OcclusionFigure[] {
  return slides
    .filter((slide) => slide.kind === "image-occlusion" && isDoneOrSkipped(slide, progress))
    .filter((slide) => !progress.skippedSlideIds.includes(getLessonSlideKey(slide)))
    .flatMap(({ occlusionFigure }) => occlusionFigure ?? []);
}

/** Whether who reads the name of the card knows an answer already. */
export const titleGivesAway = ({ title, questions }: LessonCardCluster): boolean =>
  questions.some(({ answer }) => givesAway(title, answer));
