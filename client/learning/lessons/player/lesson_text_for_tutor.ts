/*
 * Turns slides, whiteboard columns and exercises into the plain text that the tutor's model is
 * given. Slides come in two depths: in full, as a header line with JSON below it, or as an
 * overview with prose and question counts that points to lesson_read_slides for the rest. Both
 * strip mark tags from the markdown. The results depend on the arguments alone, and slides or
 * columns are parted by an empty line.
 */
import type { LessonSlide } from "#client/records/lessons/lesson.ts";

/*
 * The lesson as the tutor's model reads it. Its prompts know these forms and words.
 */

/** Chosen slides with all that stands on them. */
export function describeSlidesForTutor(slides: readonly LessonSlide[], firstNumber = 1): string {
  return slides
    .map((slide, i) => `SLIDE ${firstNumber + i}: ${slide.title}\n${JSON.stringify(detailsOf(slide))}`)
    .join("\n\n");
}

function detailsOf(slide: LessonSlide): object {
  const { kind, section, check, provenance = [], inlineCardData, isPending, isStreaming } = slide;
  // A check has its own short form and leaves here, so its markdown and card data are not told.
  if (kind === "check") {
    return {
      kind,
      section,
      check,
      isApplicationQuestion: provenance.some(({ nodeId }) => nodeId === "applicationChecks"),
    };
  }
  const { prose, framing, structure, after, fieldOverridesById, diagramFields, memoryAid, formula, numbers } =
    inlineCardData ?? {};
  // The fields are picked by name, so a new one reaches the model only when it is added both here
  // and in the lines above. JSON.stringify drops undefined fields, and the whole inlineCard too
  // when the slide has no card data.
  const card = { prose, framing, structure, after, fieldOverridesById, diagramFields, memoryAid, formula, numbers };
  return {
    kind,
    section,
    markdown: stripMarkTags(slide.markdown),
    inlineCard: inlineCardData && card,
    knowledgeCards: slide.knowledgeCardsData?.cards,
    backgroundKnowledge: slide.backgroundKnowledgeData,
    repeatBack: slide.repeatBackData,
    isPending: !!(isPending || isStreaming),
  };
}

/** What is taught, without questions and answers. */
export function describeLessonSlidesOverview(slides: readonly LessonSlide[]): string {
  return [
    "# Lesson slides",
    `${slides.length} slides. Only teaching prose and activity counts are included. Use lesson_read_slides with specific slide numbers for cards, questions, answer keys, examples, and other details.`,
    ...slides.map((slide, i) => `## Slide ${i + 1}: ${shortDigest(slide)}`),
  ].join("\n\n");
}

function shortDigest({ title, markdown, inlineCardData, check }: LessonSlide): string {
  // Counts the fields of all items in the structure. Only a missing structure falls through to the
  // check, which counts as 1; a structure without fields stays at 0. Two items with 2 and 1 fields
  // give "(3 questions)".
  const questions = inlineCardData?.structure?.items.flatMap(({ fields }) => fields).length ?? (check ? 1 : 0);
  const counts = questions > 0 ? [`(${questions} ${questions === 1 ? "question" : "questions"})`] : [];
  return [title, stripMarkTags(markdown).trim(), ...counts].filter(Boolean).join("\n");
}

export interface BoardColumnText {
  title: string;
  text: string;
  figureSvg?: string;
}

export function describeBoardColumns(columns: readonly BoardColumnText[], firstNumber = 1): string {
  if (columns.length === 0) return "(none)";
  return columns
    .map(({ title, text, figureSvg = "" }, i) => {
      // The s flag lets a label run over several lines, and the lazy group ends it at the nearest
      // closing tag. Inner tags turn into spaces before oneLine joins what is left, so words in
      // neighbouring tspans do not run together.
      const labels = [...figureSvg.matchAll(/<text\b[^>]*>(.*?)<\/text>/gis)]
        .map(([, content]) => oneLine(content.replace(/<[^>]*>/g, " ")))
        .filter(Boolean);
      const lines = [`COLUMN ${firstNumber + i}: ${title}`, oneLine(text)];
      return [...lines, ...(labels.length > 0 ? [`Figure labels: ${labels.join("; ")}`] : [])].join("\n");
    })
    .join("\n\n");
}

const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

export const stripMarkTags = (text: string): string => text.replace(/<mark\b[^>]*>(.*?)<\/mark>/gis, "$1");

/** What the student is asked to do on a slide, beside its questions. */
export function describeYourTurnActivity({
  wayOfThinking,
  thoughtExperiment,
  specialist,
}: LessonSlide): string | undefined {
  // The order decides when a slide has several exercises: this one first, then the thought
  // experiment, then the specialist. Other specialist kinds give undefined.
  if (wayOfThinking) {
    const { applyCase, applyQuestion, caseSvg } = wayOfThinking;
    const figure = caseSvg ? " FIGURE is a drawing of this case." : "";
    return `YOUR TURN: the student uses the method on a new case.${figure}\nCase: ${applyCase}\nQuestion: ${applyQuestion}`;
  }
  if (thoughtExperiment) {
    return `YOUR TURN: the student answers this in their own words.\nQuestion: ${thoughtExperiment.prompt}`;
  }
  switch (specialist?.kind) {
    case "two_perspectives": {
      const { case: evidence, question } = specialist.exercise;
      return `YOUR TURN: the student weighs new evidence.\nNew evidence: ${evidence}\nQuestion: ${question}`;
    }
    case "estimate_first":
      return `YOUR TURN: before hearing the answer, the student estimates it on a scale.\nQuestion: ${specialist.question}${specialist.unit && ` (in ${specialist.unit})`}`;
    case "analogy_bridge":
      return "YOUR TURN: the student thinks about where the analogy breaks, then sees the answer.";
  }
}
