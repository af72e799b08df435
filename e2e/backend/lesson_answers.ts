import type { StoredLesson } from "#client/records/lessons/lesson.ts";
import { smallestLesson } from "#client/records/lessons/test_lesson.ts";
import type { RunStep } from "./pipeline_answers.ts";

/** The steps in which a run writes a lesson: slide by slide, then what belongs to them. A run that goes on with a lesson adds nothing. */
export function lessonSteps(
  input: any,
  lesson: StoredLesson & { slides: readonly unknown[] } = smallestLesson,
): RunStep[] {
  const { generationId, seedCompletedLesson } = input;
  if (seedCompletedLesson) return [[{ op: "set", path: [], value: seedCompletedLesson }]];
  const { slides, revision, generationId: _, ...rest } = lesson;
  return [
    [{ op: "set", path: [], value: { generationId, revision: 0, slides: [] } }],
    ...slides.map((value, i): RunStep => [{ op: "set", path: ["slides", i], value }]),
    [
      ...Object.entries(rest).map(([name, value]) => ({ op: "set", path: [name], value })),
      { op: "set", path: ["revision"], value: revision },
    ],
  ];
}

/** What the lesson's own calls answer when a test says nothing else. */
export const lessonCalls: Record<string, (args: any) => unknown> = {
  lessonFocus: () => ({ skip: [], focus: [], missing: [] }),
  repeatBackPlan: () => ({
    topics: [{ title: "Nucleus" }],
    targets: [{ topic: "Nucleus", point: "It holds the DNA", question: "What does it hold?" }],
  }),
  repeatBackWrite: ({ newSpeech }) => ({ add: [{ topic: 1, text: newSpeech }], remove: [], edit: [] }),
  repeatBackGrade: ({ nodes }) => ({ marks: nodes.map(({ id }: any) => ({ id, mark: "right" })), covered: [] }),
};

/** A drawing on the first page that a run for diagram cards is given. */
export const quickOcclusionSteps = ({ pages }: any): RunStep[] => {
  const labels = [
    { label: "Nucleus", rect: [0.08, 0.08, 0.1, 0.03] },
    { label: "Wall", rect: [0.08, 0.11, 0.1, 0.03] },
  ];
  const figures = pages
    .slice(0, 1)
    .map(({ pageNumber: page }: any) => ({ id: "f1", page, crop: [0, 0, 1, 0.3], labels }));
  return [[{ op: "set", path: ["figures"], value: figures }]];
};
