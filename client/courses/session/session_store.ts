import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { SessionVar } from "#client/settings/session_var.ts";
import { generateId } from "#client/storage/ids/document_id.ts";

/** One period of guided study. The window has one at a time. */
export interface LearningSession {
  id: string;
  stage: "active" | "finishing" | "ended";
  startedAt: number;
  endedAt?: number;
  courseId?: string;
  /** The to-do that it works on. */
  homeworkTodoId?: string;
  /** What was done, in the order of time. */
  activities: readonly string[];
}

const STORED_AS = "kessaro-learning-session";
const current = new SessionVar<LearningSession | undefined>("learningSession", restored());

export const learningSession = {
  /** Reactive. */
  current: (): LearningSession | undefined => current.get(),
  /** In the place of one that runs. */
  start: (work: Pick<LearningSession, "courseId" | "homeworkTodoId">): void =>
    set({ ...work, id: generateId(), stage: "active", startedAt: currentTimeMs(), activities: [] }),
  /** Asks whether the work is done. */
  finish: (): void => change({ stage: "finishing" }),
  goOn: (): void => change({ stage: "active" }),
  end: (): void => change({ stage: "ended", endedAt: currentTimeMs() }),
  leave: (): void => set(undefined),
  appendActivity: (text: string): void =>
    change({ activities: [...(current.getNonReactive()?.activities ?? []), text] }),
};

function change(changed: Partial<LearningSession>): void {
  const session = current.getNonReactive();
  if (session) set({ ...session, ...changed });
}

/** It stays when the window loads anew. */
function set(session: LearningSession | undefined): void {
  current.set(session);
  sessionStorage.setItem(STORED_AS, JSON.stringify(session ?? null));
}

function restored(): LearningSession | undefined {
  return JSON.parse(globalThis.sessionStorage?.getItem(STORED_AS) ?? "null") ?? undefined;
}
