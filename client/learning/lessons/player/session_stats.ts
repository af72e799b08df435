import { z } from "zod";
import { parseIfJson } from "#libs/shared/http_request.ts";

const Stats = z.object({
  xp: z.number().min(0),
  /** Answers given, and how many of them were right. */
  answered: z.int().min(0),
  correct: z.int().min(0),
  activeMs: z.number().min(0),
  lastActiveAt: z.number().optional(),
});
export type LessonSessionStats = z.infer<typeof Stats>;

const none: LessonSessionStats = { xp: 0, answered: 0, correct: 0, activeMs: 0 };
/** Whoever does nothing for longer has done something else. */
const LONGEST_PAUSE_MS = 300_000;

/** Under which the lesson keeps them. */
export const LESSON_STATS = "stats";

export const readLessonStats = (stored: string | undefined): LessonSessionStats =>
  Stats.safeParse(parseIfJson(stored ?? "")).data ?? none;

export interface LessonActivity {
  xp?: number;
  /** Whether an answer was right. Absent for anything else. */
  answer?: boolean;
  /** When the lesson was opened. What lies before belongs to no lesson. */
  openedAt?: number;
}

export function withLessonActivity(
  stats: LessonSessionStats,
  { xp = 0, answer, openedAt = 0 }: LessonActivity,
  now: number,
): LessonSessionStats {
  const since = now - (Math.max(openedAt, stats.lastActiveAt ?? 0) || now);
  return {
    xp: stats.xp + xp,
    answered: stats.answered + (answer === undefined ? 0 : 1),
    correct: stats.correct + (answer ? 1 : 0),
    activeMs: stats.activeMs + Math.min(LONGEST_PAUSE_MS, Math.max(0, since)),
    lastActiveAt: now,
  };
}
