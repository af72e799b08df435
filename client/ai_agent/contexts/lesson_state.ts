import type { AIAgentContext } from "#client/ui/registries/agent_contexts.ts";

/** An open lesson as the tutor sees it. */
export interface LessonState {
  /** Of the summary or section that it teaches. */
  summaryId: string;
  documentTitle?: string;
  sectionTitle?: string;
  interactiveLesson: {
    /** "read_click" unless it says otherwise. */
    mode?: string;
    /** More slides come. */
    isGenerating?: boolean;
    slides: readonly { content: string }[];
  };
  currentSlide?: { id: string; kind: string; index: number } & Record<string, unknown>;
}

/** What a lesson gives for its place on screen (`registerAIAgentContextProvider`, or a tutor's `captureContext`). */
export interface LessonContext extends AIAgentContext {
  type: "learn_summary";
  lesson: LessonState;
}

export const lessonIn = (contexts: readonly (AIAgentContext | null)[]): LessonState | undefined =>
  contexts.find((context): context is LessonContext => context?.type === "learn_summary" && "lesson" in context)
    ?.lesson;

type Patch = { op: "add" | "replace"; path: string; value: unknown } | { op: "remove"; path: string };

/** Tells the model of a lesson: all of it once, afterwards only what has changed. */
export class InteractiveLessonStateTracker {
  private sent?: object;

  get hasState(): boolean {
    return this.sent !== undefined;
  }

  /** Nothing new gives an empty text. When the message that carries it fails, `reset`: nobody knows whether it came. */
  update({ summaryId, documentTitle, sectionTitle, interactiveLesson, currentSlide }: LessonState): string {
    const { mode = "read_click", isGenerating } = interactiveLesson;
    const { id: _, ...slide } = currentSlide ?? {};
    const shown = currentSlide && slide;
    // Without what is not set.
    const state = JSON.parse(
      JSON.stringify({ summaryId, documentTitle, sectionTitle, mode, isGenerating, currentSlide: shown }),
    );
    const before = this.sent;
    this.sent = state;
    if (!before) return `INTERACTIVE LESSON STATE:\n${JSON.stringify(state)}`;
    const patches = patchesBetween(before, state);
    if (patches.length === 0) return "";
    return `INTERACTIVE LESSON STATE DIFF (RFC 6902; apply to the previous state, retain all unchanged fields; not a student message):\n${JSON.stringify(patches)}`;
  }

  reset(): void {
    this.sent = undefined;
  }
}

/** Lists that have grown are replaced as a whole. */
function patchesBetween(before: unknown, after: unknown, path = ""): Patch[] {
  if (JSON.stringify(before) === JSON.stringify(after)) return [];
  if (!areAlike(before, after)) return [{ op: "replace", path, value: after }];
  const [old, now] = [before, after] as Record<string, unknown>[];
  const keys = [...new Set([...Object.keys(old!), ...Object.keys(now!)])];
  return keys.flatMap((key): Patch[] => {
    const below = `${path}/${key.replaceAll("~", "~0").replaceAll("/", "~1")}`;
    if (!Object.hasOwn(now!, key)) return [{ op: "remove", path: below }];
    if (!Object.hasOwn(old!, key)) return [{ op: "add", path: below, value: now![key] }];
    return patchesBetween(old![key], now![key], below);
  });
}

function areAlike(a: unknown, b: unknown): boolean {
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length;
  return !Array.isArray(a) && !Array.isArray(b);
}
