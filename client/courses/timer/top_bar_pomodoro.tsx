/*
 * Shows the study timer as a button with a popup, and the points of the day beside it. The
 * components read the shared record reactively and send each press to `studyTimer`; the changed
 * record then comes back through the same reads. What is left is not stored but worked out on each
 * render from the record and a local clock, `useSeconds`. That hook also notices the end of a
 * phase and has it marked as over, after which `ring` tells the user.
 */
import { type ReactElement, useEffect, useState } from "react";
import { getUserPracticeCounter } from "#client/cards/goals/syncable_counter.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TargetIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { StudyTimerRing } from "./study_timer_ring.tsx";
import { leftOf, phaseLengths, statusOf, type TimerSession } from "./timer_record.ts";
import { prepareAlarm, soundAlarm, studyTimer } from "./timer_store.ts";

interface TopBarPomodoroProps {
  /** With a name, as a button among others. */
  isOutlined?: boolean;
}

/** Each point that is earned flies here. */
export function PointsOfToday(): ReactElement {
  const count = useReactive(() => getUserPracticeCounter().getForToday(), [], "PointsOfToday");
  // `raiseStar` looks for the `data-points-today` attribute to aim its star. Without it the star
  // would only rise a little from the answer.
  return (
    <span data-points-today className="text-sm zq-clr-content-secondary">
      {count === 1 ? translate("1 point today") : translate("{{count, number}} points today", { count })}
    </span>
  );
}

/** The study timer: what is left of the session, and what can be done with it. */
export function TopBarPomodoro({ isOutlined = false }: TopBarPomodoroProps): ReactElement {
  const session = useReactive(() => studyTimer.state().session, [], "TopBarPomodoro");
  const now = useSeconds(session);
  const status = statusOf(session, now);
  const left = session ? leftOf(session, now) : 0;
  // A study phase with 15 of its 25 minutes left gives 0.6. The 0 without a session is not seen,
  // as an idle ring has no arc.
  const remaining = session ? left / phaseLengths[session.phase] : 0;
  const name = session ? translate("Study timer: {{time}} left", { time: clockOf(left) }) : translate("Study timer");
  return (
    <PopupWithTrigger placement="bottom-end" aria-label={translate("Study timer")} renderContent={() => <TimerPanel />}>
      <button
        type="button"
        aria-label={name}
        data-test="study-timer"
        className={`flex items-center gap-1.5 text-ui tabular-nums hover:zq-clr-background-secondary ${isOutlined ? "h-[30px] rounded-sm border ps-2 font-medium zq-clr-border-strong" : "rounded-md"}`}
      >
        {session || !isOutlined ? (
          <StudyTimerRing size={isOutlined ? 22 : 32} status={status} remaining={remaining} />
        ) : (
          <>
            <TargetIcon size={15} className="ms-1" />
            <span className="pe-3">{translate("Timer")}</span>
          </>
        )}
        {session && <span className="pe-2">{status === "done" ? translate("Done") : clockOf(left)}</span>}
      </button>
    </PopupWithTrigger>
  );
}

function TimerPanel(): ReactElement {
  const session = useReactive(() => studyTimer.state().session, [], "TimerPanel");
  const now = useSeconds(session);
  const status = statusOf(session, now);
  const left = session ? leftOf(session, now) : 0;
  // The phases alternate: study leads to a break, and a break to study. Starting the next one
  // keeps the id and points of the session.
  const isBreakNext = session?.phase === "study";
  const start = (phase?: TimerSession["phase"]) => {
    // This has to happen within the press. When the phase ends there may be no press to unlock the
    // sound.
    prepareAlarm();
    void studyTimer.start(phase);
  };
  // Reading aloud stops together with the clock, but the Resume button brings back only the clock.
  const pauseAll = () => {
    readingAloud().stopAll();
    void studyTimer.pause();
  };
  return (
    <div className="flex w-64 flex-col gap-3 p-4">
      <p className="font-semibold text-base">
        {session ? titleOf(session, status) : translate("Study for 25 minutes")}
      </p>
      {session && status !== "done" && <p className="text-3xl tabular-nums">{clockOf(left)}</p>}
      {session && (
        <p className="text-sm zq-clr-content-secondary">
          {translate("{{count, number}} points in this session", { count: session.xp })}
        </p>
      )}
      <div className="flex flex-wrap gap-2">
        {!session && (
          <Button kind="primary" onClick={() => start()}>
            {translate("Start")}
          </Button>
        )}
        {status === "done" && (
          <Button kind="primary" onClick={() => start(isBreakNext ? "break" : "study")}>
            {isBreakNext ? translate("Take a break") : translate("Go on studying")}
          </Button>
        )}
        {(status === "running" || status === "break") && <Button onClick={pauseAll}>{translate("Pause")}</Button>}
        {status === "paused" && (
          <Button kind="primary" onClick={() => void studyTimer.resume()}>
            {translate("Resume")}
          </Button>
        )}
        {session && (
          <Button kind="quiet" onClick={() => void studyTimer.stop(session.id)}>
            {translate("Stop")}
          </Button>
        )}
      </div>
      <PomodoroBreakAlarmToggle />
    </div>
  );
}

function PomodoroBreakAlarmToggle(): ReactElement {
  const isOn = useReactive(() => studyTimer.state().alarmEnabled, [], "PomodoroBreakAlarmToggle");
  const change = (next: boolean) => {
    // Ticking the box is a press too, so it can unlock the sound for a phase that was started
    // before this page was loaded or on another device.
    if (next) prepareAlarm();
    void studyTimer.setAlarmEnabled(next);
  };
  return <Checkbox checked={isOn} onChange={change} label={translate("Alarm when it ends")} />;
}

/** What is left of the phase that runs, anew every second. */
export function useTimeLeft(): { text: string; fraction: number } | undefined {
  const session = useReactive(() => studyTimer.state().session, [], "useTimeLeft");
  const now = useSeconds(session);
  // Only a missing session gives undefined. A paused one keeps its frozen time, and one that is
  // over gives "0:00" and 0. With 12.5 minutes of study left the result is "12:30" and 0.5.
  if (!session) return undefined;
  const left = leftOf(session, now);
  return { text: clockOf(left), fraction: left / phaseLengths[session.phase] };
}

/** Looks at the clock every second while one runs: a timer would stand still while the computer sleeps. */
function useSeconds(session: TimerSession | null): number {
  const [now, setNow] = useState(currentTimeMs);
  // A phase whose end passed while no window was open still counts as running here, because
  // nothing has set `isOver`. The first tick then ends it.
  const isRunning = !!session && !session.isOver && session.pausedLeftMs === undefined;
  // The effect depends on this number and not on the session object, which is replaced whenever
  // points are earned. Otherwise each award would restart the interval.
  const endsAt = session?.endsAt;
  useEffect(() => {
    // `now` stands still while no phase runs. After ten idle minutes, the old value would show a
    // new study phase as 35:00 until the first tick.
    setNow(currentTimeMs());
    if (!isRunning || endsAt === undefined) return;
    const timer = setInterval(() => {
      setNow(currentTimeMs());
      // The end is noticed at the first tick on or after it, so usually up to a second late. After
      // sleep, that tick sees the whole jump of the clock.
      if (currentTimeMs() < endsAt) return;
      // Stops before the record is written, so that a slow write doesn't lead to another call on
      // the next tick.
      clearInterval(timer);
      // The button, the open panel and each user of `useTimeLeft` have their own interval, so
      // several can arrive with the same `endsAt`. The first marks the phase as over; the others
      // find it changed and don't ring.
      void studyTimer.endPhaseOnce(endsAt, ring);
    }, 1000);
    // Runs on a pause, on a new end and on unmount, so no interval is left to act on an old
    // `endsAt`.
    return () => clearInterval(timer);
  }, [isRunning, endsAt]);
  return now;
}

/**
 * `phase` is the one that has just ended, so "study" announces the break. The message appears even
 * when the alarm is off.
 */
function ring(phase: TimerSession["phase"], isLoud: boolean): void {
  if (isLoud) soundAlarm();
  toast.info(phase === "study" ? translate("Time for a break") : translate("The break is over"));
}

/**
 * Only "done" changes the title by status: a paused study phase is still called "Studying".
 */
function titleOf(session: TimerSession, status: string): string {
  if (status === "done") return session.phase === "study" ? translate("Well done") : translate("The break is over");
  return session.phase === "study" ? translate("Studying") : translate("Break");
}

function clockOf(ms: number): string {
  // Rounds up, so "0:00" appears only when nothing is left: 59,001 ms becomes 60 seconds and reads
  // "1:00", and 61,200 ms reads "1:02".
  const seconds = Math.ceil(ms / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}
