import type { LessonTutorSlide } from "./lesson_tutors.ts";

/*
 * The slide on screen, in words for the tutor's model.
 */

/** With the question on it, and what the student has answered. Empty where another tutor has the word. */
export function getTutorScreenContext({ kind, markdown, questions }: LessonTutorSlide): string {
  if (kind?.startsWith("repeat-back")) return "";
  const asked = questions.filter(({ question }) => question.trim() !== "");
  const shown = asked.find(({ active }) => active) ?? asked[0];
  const isRevealed = shown?.submitted || shown?.answerRevealed;
  const blocks: [heading: string, text: string | undefined][] = [
    ["On screen:", markdown],
    ["Question:", shown?.question === markdown ? "" : shown?.question],
    ["Options:", shown?.options.map((option) => `- ${option}`).join("\n")],
    ["Student answer:", isRevealed ? shown.studentAnswer : ""],
    ["Correct answer:", isRevealed ? shown.correctAnswer : ""],
    ["Existing answer explanation:", isRevealed ? shown.explanation : ""],
  ];
  return blocks
    .filter(([, text]) => text?.trim())
    .map(([heading, text]) => `${heading}\n${text}`)
    .join("\n\n");
}

const LONGEST_MARKDOWN = 1500;

/** Shorter, for a model that answers aloud. */
export function describeScreenStateForVoice(slide: LessonTutorSlide | undefined): string {
  if (!slide) return "";
  const { index, kind = "slide", markdown, questions, title, total } = slide;
  const asked = questions.find(({ active }) => active);
  const rest = asked
    ? [
        `Question: ${asked.question}`,
        ...asked.options.map((option, i) => `${String.fromCharCode(65 + i)}. ${option}`),
        asked.submitted ? "Already answered." : "",
      ]
    : [markdown.slice(0, LONGEST_MARKDOWN)];
  return [`${title} (${kind} ${index} of ${total})`, ...rest.filter(Boolean)].join("\n");
}
