import { z } from "zod";

const filledText = z.string().refine((text) => text.trim() !== "");

/** Messages of a chat that are shown as something else than their text, with what each needs for it. */
export const customRendererArguments = {
  /** The user has asked to have something explained. */
  explain: z.object({
    thingToExplain: filledText,
    extraQuestion: z.string().optional(),
    surroundingContext: z.string().optional(),
  }),
  tutorials_page: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])),
  exam_scheduler: z.strictObject({ sourceZibId: filledText.optional() }),
};

const AIAgentCustomRendererType = {
  Explain: "explain",
  TutorialsPage: "tutorials_page",
  ExamScheduler: "exam_scheduler",
} as const satisfies Record<string, keyof typeof customRendererArguments>;
export type AIAgentCustomRendererType = (typeof AIAgentCustomRendererType)[keyof typeof AIAgentCustomRendererType];
