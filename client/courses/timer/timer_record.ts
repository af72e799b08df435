/**
 * The study timer as it is stored, for all windows and devices. It holds moments, never what is left: so neither sleep nor a closed
 * window stops the clock.
 */
export interface TimerRecord {
  session: TimerSession | null;
  /** Points that were earned while no session ran. */
  untimedXp: number;
  alarmEnabled: boolean;
}

export interface TimerSession {
  id: string;
  phase: "study" | "break";
  /** In milliseconds. */
  endsAt: number;
  /** While it is paused: how much was left. */
  pausedLeftMs?: number;
  /** The phase has ended, and the user has not said how to go on. */
  isOver?: boolean;
  xp: number;
}

/** How the ring is drawn. */
export type TimerStatus = "idle" | "running" | "paused" | "break" | "done";

const A_MINUTE = 60_000;
export const phaseLengths = { study: 25 * A_MINUTE, break: 5 * A_MINUTE } as const;
export const noTimer: TimerRecord = { session: null, untimedXp: 0, alarmEnabled: true };

/** The next phase of a session, or the first of a new one. */
export function startPhase(record: TimerRecord, phase: TimerSession["phase"], now: number, newId: string): TimerRecord {
  const { id = newId, xp = 0 } = record.session ?? {};
  return { ...record, session: { id, phase, endsAt: now + phaseLengths[phase], xp } };
}

export function pause(record: TimerRecord, now: number): TimerRecord {
  const { session } = record;
  if (!session || session.isOver || session.pausedLeftMs !== undefined) return record;
  return { ...record, session: { ...session, pausedLeftMs: Math.max(0, session.endsAt - now) } };
}

export function resume(record: TimerRecord, now: number): TimerRecord {
  const { session } = record;
  if (session?.pausedLeftMs === undefined) return record;
  const { pausedLeftMs, ...running } = session;
  return { ...record, session: { ...running, endsAt: now + pausedLeftMs } };
}

/** Another window may have ended it already, or begun the next phase. */
export function endPhase(record: TimerRecord, endsAt: number): TimerRecord {
  const { session } = record;
  if (!session || session.isOver || session.pausedLeftMs !== undefined || session.endsAt !== endsAt) return record;
  return { ...record, session: { ...session, isOver: true } };
}

/** Its points are kept. One that has ended meanwhile changes nothing. */
export function stopSession(record: TimerRecord, id: string): TimerRecord {
  return record.session?.id === id ? { ...record, session: null, untimedXp: record.session.xp } : record;
}

export function award(record: TimerRecord, count: number): TimerRecord {
  const { session, untimedXp } = record;
  return session
    ? { ...record, session: { ...session, xp: session.xp + count } }
    : { ...record, untimedXp: untimedXp + count };
}

export function leftOf({ endsAt, isOver, pausedLeftMs }: TimerSession, now: number): number {
  return isOver ? 0 : (pausedLeftMs ?? Math.max(0, endsAt - now));
}

export function statusOf(session: TimerSession | null, now: number): TimerStatus {
  if (!session) return "idle";
  if (session.pausedLeftMs !== undefined) return "paused";
  if (session.isOver || session.endsAt <= now) return "done";
  return session.phase === "break" ? "break" : "running";
}
