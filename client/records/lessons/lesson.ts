import { z } from "zod";
import { lenientListOf, lenientMapOf, orNothing } from "./lenient_schema.ts";
import { LessonCheck } from "./lesson_check.ts";
import { VideoScript } from "./whiteboard_script.ts";

/*
 * A lesson as a model writes it. What has another form than here is left out, and the rest still shows: `readLesson` is the door.
 * The stored lesson keeps everything that came, for a run that goes on with it.
 */

const lessonSlideKinds = [
  "intro",
  "background-knowledge",
  "repeat-back-intro",
  "repeat-back",
  "check",
  "inline-card",
  "inline-card-review",
  "image-occlusion",
  "pdf-coverage",
  "lesson-complete",
] as const;
export type LessonSlideKind = (typeof lessonSlideKinds)[number];

const text = orNothing(z.string());
const flag = orNothing(z.boolean());
const texts = orNothing(lenientListOf(z.string()));
const markdownSource = orNothing(z.enum(["ai", "authored"]));

export const LessonCardField = z.object({ id: z.string(), question: z.string(), answer: z.string() });
/** One question that a card asks. */
export type LessonCardField = z.infer<typeof LessonCardField>;

const CardItem = z.object({
  name: z.string(),
  details: z.string().catch(""),
  fields: lenientListOf(LessonCardField),
});
export type LessonCardItem = z.infer<typeof CardItem>;

const NamedText = z.object({ name: z.string(), text: z.string() });
export type NamedText = z.infer<typeof NamedText>;

const InlineCard = z.object({
  idea: orNothing(z.object({ id: z.string(), kind: z.string().catch("concept") })),
  /** Of a review: the slide whose card is asked again. */
  cardBlockId: text,
  prose: text,
  framing: text,
  structure: orNothing(z.object({ items: lenientListOf(CardItem) })),
  after: text,
  cardFields: orNothing(lenientListOf(LessonCardField)),
  diagramFields: orNothing(lenientListOf(LessonCardField)),
  fieldOverridesById: orNothing(lenientMapOf(z.object({ question: text, answer: text }))),
  memoryAid: orNothing(z.object({ hooks: lenientListOf(NamedText) })),
  formula: orNothing(
    z.object({
      latex: z.string(),
      terms: lenientListOf(z.object({ symbol: z.string(), name: z.string() })),
      markdownSource,
    }),
  ),
  numbers: orNothing(z.object({ why: text, alsoWrittenAs: texts, markdownSource })),
  overview: orNothing(lenientListOf(NamedText)),
  example: orNothing(z.object({ text: z.string(), why: text })),
  /** Parts of a time line. */
  spans: orNothing(z.array(z.unknown())),
  /** Its questions are kept as cards. */
  makeCards: flag,
  /** `writtenOnServer`: false where no video of the example will come. */
  workedExampleVideo: orNothing(z.object({ summary: z.string().catch(""), writtenOnServer: flag })),
});
export type InlineCardData = z.infer<typeof InlineCard>;

const WorkedLine = z.object({
  action: z.string(),
  expression: z.string().catch(""),
  reason: z.string().catch(""),
  /** Which item of the slide's figure it speaks of. */
  quantityId: text,
});

const Specialist = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("worked_solution"),
    lines: lenientListOf(WorkedLine),
    /** Texts of the lines name them as `<quantity id="…">`, parts of the drawing by their places, in `data-figure-item`. */
    quantities: lenientListOf(z.object({ id: z.string(), name: z.string() })),
  }),
  z.object({
    kind: z.literal("estimate_first"),
    question: z.string(),
    unit: z.string().catch(""),
    lowest: z.number(),
    highest: z.number(),
    answer: z.number(),
    explanation: text,
  }),
  z.object({
    kind: z.literal("two_perspectives"),
    perspectives: lenientListOf(NamedText),
    exercise: z.object({ case: z.string(), question: z.string(), answer: text }),
  }),
  z.object({
    kind: z.literal("analogy_bridge"),
    target: z.string(),
    analogy: z.string(),
    mappings: lenientListOf(z.object({ source: z.string(), target: z.string(), why: z.string().catch("") })),
    limits: lenientListOf(z.string()),
  }),
]);
/** A slide's own kind of exercise. */
export type SpecialistContent = z.infer<typeof Specialist>;

const WayOfThinking = z.object({
  applyCase: z.string(),
  applyQuestion: z.string(),
  caseSvg: text,
  points: lenientListOf(z.object({ idea: text, text: z.string() })),
});
/** A method that is used on a new case, and what a good answer finds. */
export type WayOfThinkingContent = z.infer<typeof WayOfThinking>;

const Confusion = z.object({
  mixUp: z.string().catch(""),
  answer: z.string().catch(""),
  example: z.string().catch(""),
  terms: lenientListOf(z.string()),
  takeaway: text,
});
export type ConfusionData = z.infer<typeof Confusion>;

const OcclusionFigure = z.object({
  id: z.string(),
  page: z.number(),
  /** Left, top, width and height as parts of the page. */
  crop: z.tuple([z.number(), z.number(), z.number(), z.number()]),
  labels: lenientListOf(
    z.object({ label: z.string(), rect: z.tuple([z.number(), z.number(), z.number(), z.number()]) }),
  ),
});
/** Part of a page whose labels are covered and asked for. */
export type OcclusionFigure = z.infer<typeof OcclusionFigure>;

/** Without those that have another form. */
export const readOcclusionFigures = (output: unknown): OcclusionFigure[] =>
  lenientListOf(OcclusionFigure).parse(output);

const BackgroundTerm = z.object({
  id: z.string(),
  name: z.string(),
  explanation: text,
  sectionKey: z.string().catch(""),
  /** "supporting": explained after the section, not before. */
  mode: text,
});
export type BackgroundTerm = z.infer<typeof BackgroundTerm>;

/** Something to be said in one's own words. It goes with the slide that teaches it. */
const RepeatBackPoint = z.union([
  z.string().transform((point) => ({ text: point, blockId: undefined })),
  z.object({ text: z.string(), blockId: text }),
]);

const Slide = z.object({
  kind: z.enum(lessonSlideKinds),
  title: z.string().catch(""),
  markdown: z.string().catch(""),
  blockId: text,
  section: orNothing(z.number()),
  sourcePageNumbers: orNothing(lenientListOf(z.number())),
  /** It is announced, and not written yet. */
  isPending: flag,
  isStreaming: flag,
  svg: text,
  svgPending: flag,
  detailSourceId: text,
  check: orNothing(LessonCheck),
  provenance: orNothing(lenientListOf(z.object({ nodeId: z.string() }))),
  inlineCardData: orNothing(InlineCard),
  knowledgeCardsData: orNothing(z.object({ cards: lenientListOf(NamedText) })),
  backgroundKnowledgeData: orNothing(z.object({ terms: lenientListOf(BackgroundTerm) })),
  /** The term of the lesson that it explains once more. */
  backgroundRefresher: orNothing(z.object({ termId: z.string() })),
  repeatBackData: orNothing(z.object({ points: lenientListOf(RepeatBackPoint) })),
  occlusionFigure: orNothing(OcclusionFigure),
  confusionData: orNothing(Confusion),
  wayOfThinking: orNothing(WayOfThinking),
  thoughtExperiment: orNothing(z.object({ prompt: z.string(), lens: text })),
  specialist: orNothing(Specialist),
  sectionReview: flag,
});

export interface LessonSlide extends z.infer<typeof Slide> {
  /** Of a slide that shows which pages of the PDF were taught: the section. */
  pdfCoverageSection?: number;
}

const Cluster = z.object({
  blockId: z.string(),
  title: z.string(),
  questions: lenientListOf(z.object({ question: z.string(), answer: z.string() })),
});
/** The questions of one slide, as they are kept: one card. */
export type LessonCardCluster = z.infer<typeof Cluster>;

const CardCollection = z.object({
  status: z.string().catch("done"),
  errorMessage: text,
  clusters: lenientListOf(Cluster),
});

const Lesson = z.object({
  generationId: z.string(),
  /** Grows with each change that is worth keeping. */
  revision: z.number().catch(0),
  runId: text,
  /** By the id of the slide's block. What somebody has asked for counts before what came by itself. */
  videoScriptsBySlideId: lenientMapOf(VideoScript),
  requestedVideoScriptsBySlideId: lenientMapOf(VideoScript),
  /** A question for one field of a card, or null where there is none. */
  quizChecksByKey: lenientMapOf(LessonCheck.nullable()),
  requestedQuizChecksByKey: lenientMapOf(LessonCheck.nullable()),
  /** The cards to keep, by the block of the slide that asks for them. */
  knowledgeCardsByKey: lenientMapOf(CardCollection),
  requestedKnowledgeCardsByKey: lenientMapOf(CardCollection),
  figureRequestsByBlockId: lenientMapOf(z.object({ status: z.string() })),
  /** Slides that explain what was asked about beforehand, by term. */
  refreshersByTermId: lenientMapOf(z.object({ blockId: z.string() })),
});

export interface InteractiveLearnLesson extends z.infer<typeof Lesson> {
  slides: readonly LessonSlide[];
}

/** The lesson as a run has made it so far, with all that is not for the page. */
export type StoredLesson = Readonly<Record<string, unknown>> & {
  generationId: string;
  revision?: number;
  runId?: string;
};

/** Slides as they were read before: what has not changed stays the same object. */
const readSlides = new WeakMap<object, LessonSlide | null>();

/**
 * What can be shown of it. Nothing while it has no name yet, or is something else. `unreadable` counts the slides that were left out.
 */
export function readLesson(output: unknown): { lesson: InteractiveLearnLesson; unreadable: number } | undefined {
  const read = Lesson.safeParse(output);
  if (!read.success) return undefined;
  const { slides: given } = output as { slides?: unknown };
  const slides = Array.isArray(given) ? given.map(readSlide) : [];
  const readable = slides.filter((slide) => slide !== undefined);
  const unreadable = slides.length - readable.length + (given === undefined || Array.isArray(given) ? 0 : 1);
  return { lesson: { ...read.data, slides: readable }, unreadable };
}

function readSlide(given: unknown): LessonSlide | undefined {
  if (typeof given !== "object" || given === null) return undefined;
  let slide = readSlides.get(given);
  if (slide === undefined) {
    const read = Slide.safeParse(given).data;
    slide = read && (read.kind !== "check" || read.check || read.isPending) ? read : null;
    readSlides.set(given, slide);
  }
  return slide ?? undefined;
}
