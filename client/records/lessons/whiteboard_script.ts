import { z } from "zod";
import { lenientListOf, orNothing } from "./lenient_schema.ts";

const WhiteboardAction = z.object({
  /**
   * "write" (`text`, `style`), "figure", "sketch" (`markup`, `size`, `durationMs`), "picture" (`name`), "annotate" (`id`, `style`), "point"
   * (`id`, or none to leave), "add" (`id`, `markup`: to the slide's figure), "hide", "show" and "highlight" (`ids`), "mention" (`text`:
   * the labels that it speaks of).
   */
  type: z.string(),
  id: orNothing(z.string()),
  ids: orNothing(z.array(z.string())),
  text: orNothing(z.string()),
  style: orNothing(z.string()),
  markup: orNothing(z.string()),
  size: orNothing(z.string()),
  name: orNothing(z.string()),
  durationMs: orNothing(z.number()),
});
/** One thing that the tutor does on the board. */
export type WhiteboardAction = z.infer<typeof WhiteboardAction>;

const Beat = z.object({
  say: z.string(),
  actions: lenientListOf(
    z.object({
      action: WhiteboardAction,
      /** The words at which it happens. */
      at: z.string().catch(""),
      /** Where it came from, for people. */
      source: z.string().catch(""),
    }),
  ),
});
/** What the tutor says without a pause, and does meanwhile. */
export type WhiteboardBeat = z.infer<typeof Beat>;

export const VideoScript = z.object({
  /** "done", "error", or another word while it is written. */
  status: z.string(),
  error: orNothing(z.string()),
  beats: lenientListOf(Beat),
});
export type VideoScript = z.infer<typeof VideoScript>;
