import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { generateId } from "#client/storage/ids/document_id.ts";

/** One period of guided study. There is one at a time, as there is one timer: every window shows the same. */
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

/** Stored, since its timer goes on after a restart too. Course and homework are notes: each knowledge base has its own. */
const current = createSetting<LearningSession | null>({
  key: "learningSession",
  syncType: SettingSyncType.SyncKB,
  defaultValue: null,
});

export const learningSession = {
  /** Reactive. */
  current: (): LearningSession | undefined => current.get() ?? undefined,
  /** In the place of one that runs. */
  start: (work: Pick<LearningSession, "courseId" | "homeworkTodoId">): void =>
    set({ ...work, id: generateId(), stage: "active", startedAt: currentTimeMs(), activities: [] }),
  /** Asks whether the work is done. */
  finish: (): void => change({ stage: "finishing" }),
  goOn: (): void => change({ stage: "active" }),
  end: (): void => change({ stage: "ended", endedAt: currentTimeMs() }),
  leave: (): void => set(null),
  appendActivity: (text: string): void =>
    change({ activities: [...(current.getNonReactive()?.activities ?? []), text] }),
};

function change(changed: Partial<LearningSession>): void {
  const session = current.getNonReactive();
  if (session) set({ ...session, ...changed });
}

const set = (session: LearningSession | null): void => void current.set(session, NOT_FOR_UNDO);
