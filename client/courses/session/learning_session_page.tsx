/*
 * Shows the step of the stored learning session: the homework with its timer, the question whether
 * it is done, or the summary at the end. The buttons mostly change the session store, and the page
 * follows because it reads that store reactively. Going to the course or the home leaves the
 * session as it is. Ending it stops the study timer first and then moves the session to its last
 * stage, from which leaving clears it. Homework that no longer exists gets a view of its own, so
 * that the session can still be ended.
 */
import { type ReactElement, useEffect } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { courseTools } from "../needs.ts";
import { courseItemsOf } from "../record/course_items.ts";
import { studyTimer } from "../timer/timer_store.ts";
import { useTimeLeft } from "../timer/top_bar_pomodoro.tsx";
import { LearningSessionFrame } from "./session_frame.tsx";
import { type LearningSession, learningSession } from "./session_store.ts";
import { StartLearningSessionPage } from "./start_session_page.tsx";

/** The step in which the learning session is. */
export function LearningSessionPage(): ReactElement | null {
  const session = useReactive(learningSession.current, [], "LearningSessionPage.session");
  // Undefined can mean that the note is still loading or that it doesn't exist. The lookup below
  // tells the two apart.
  const todo = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(session?.homeworkTodoId),
    [session?.homeworkTodoId],
    "LearningSessionPage.todo",
  );
  // Waits for the answer of the collection instead of taking the first undefined for a loss. The
  // second dependency repeats the lookup when the note appears or disappears, so a deletion during
  // the session is noticed.
  const isLost = useAsync(
    async () => !(await getZibCollection(currentKnowledgeBaseId()).findOneAsync(session?.homeworkTodoId)),
    [session?.homeworkTodoId, todo === undefined],
    false,
  );
  // An active session without homework has nothing that this page could show, so the effect below
  // leads on to its course or the home.
  const hasNothingToDo = session?.stage === "active" && !session.homeworkTodoId;
  // Opening another page is a side effect and must not happen while rendering. The hook also has
  // to stand above the early returns, since hooks must run in the same order on each render.
  useEffect(() => {
    if (hasNothingToDo) openCourseOf(session);
  }, [hasNothingToDo, session]);
  if (!session) return <StartLearningSessionPage />;
  // Comes before the check of the homework, because the summary needs just the session and should
  // still appear when the note is gone.
  if (session.stage === "ended") return <EndedView key={session.id} session={session} />;
  // Shows nothing while the note loads, and also when there is no homework id, so that the message
  // about lost homework doesn't flash up.
  if (!todo) return isLost && session.homeworkTodoId ? <LostHomeworkView session={session} /> : null;
  return session.stage === "finishing" ? (
    <FinishingView key={session.id} todo={todo} />
  ) : (
    <HomeworkView session={session} todo={todo} />
  );
}

function openCourseOf({ courseId }: LearningSession): void {
  // A session can be started for homework outside a course, and then the home takes the place of
  // the course.
  if (courseId) pages().open("Next.course", { zibId: courseId });
  else pages().open("Next.home", {});
}

/** Leaving does not end the session: the way back is the study timer's course and the home. */
function HomeworkView({ session, todo }: { session: LearningSession; todo: ZibObject }): ReactElement {
  // Without a value the clock and its bar are left out. The bar fills as the fraction falls: 0.25
  // draws it at 75 percent.
  const timeLeft = useTimeLeft();
  const { files, title } = useReactive(
    () => {
      // If no course is found, the list of files stays empty and its section is not drawn.
      const course = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(session.courseId);
      const items = course && courseItemsOf(course);
      // Files of the lectures come first, in lecture order, and then those that belong to no
      // lecture.
      const files = items ? [...items.lectures.flatMap((lecture) => lecture.files), ...items.otherFiles] : [];
      return { files, title: titleOrUntitled(todo) };
    },
    [session.courseId, todo],
    "HomeworkView",
  );
  return (
    <LearningSessionFrame
      onClose={() => openCourseOf(session)}
      bubble={translate("Take your time. I’ll tell you when it is time for a break.")}
      pose="writing"
      data-test="Learning Session Homework"
    >
      <section className="flex flex-col items-center gap-5 rounded-lg border px-9 pt-7 pb-6 shadow-10 zq-clr-background-elevated">
        <h1 className="text-center font-semibold text-xl [overflow-wrap:anywhere]">{title}</h1>
        {timeLeft && (
          <div className="w-full max-w-80 text-center">
            <p role="timer" className="font-[650] text-[56px] leading-none tabular-nums">
              {timeLeft.text}
            </p>
            <ProgressBar
              aria-label={translate("Study timer")}
              className="mt-4"
              percentage={100 * (1 - timeLeft.fraction)}
            />
          </div>
        )}
        <div className="flex flex-wrap justify-center gap-2">
          <Button onClick={() => courseTools().open(todo)}>{translate("Open its notes")}</Button>
          <Button kind="primary" onClick={learningSession.finish}>
            {translate("Finish")}
          </Button>
        </div>
      </section>
      {files.length > 0 && (
        <section>
          <h2 className="mb-1 font-semibold text-ui">{translate("Files of the course")}</h2>
          {files.map((file) => (
            <button
              key={file._id}
              type="button"
              className="flex h-[30px] w-full items-center gap-2 rounded-sm text-start text-ui hover:zq-clr-background-secondary"
              onClick={() => courseTools().open(file)}
            >
              <FileIcon size={15} className="shrink-0 zq-clr-content-secondary" />
              <span className="truncate">{titleOrUntitled(file)}</span>
            </button>
          ))}
        </section>
      )}
    </LearningSessionFrame>
  );
}

/**
 * Shared by the views for finished and for lost homework. It doesn't leave the page: the changed
 * stage makes the summary appear.
 */
async function endSession(): Promise<void> {
  const { session } = studyTimer.state();
  // Stopping is awaited, so the session is not marked as ended before the timer has been stopped.
  // Without a timer session this step is skipped.
  if (session) await studyTimer.stop(session.id);
  learningSession.end();
}

/** Somebody has deleted the note meanwhile. */
function LostHomeworkView({ session }: { session: LearningSession }): ReactElement {
  return (
    <LearningSessionFrame
      onClose={() => openCourseOf(session)}
      bubble={translate("This homework is not in your notes any more.")}
      data-test="Learning Session Lost Homework"
    >
      <Button kind="primary" className="self-center" onClick={() => void endSession()}>
        {translate("End the session")}
      </Button>
    </LearningSessionFrame>
  );
}

/**
 * Passes no way to close to the frame, so the learner goes on by one of the three answers: back to
 * work, not yet, or done.
 */
function FinishingView({ todo }: { todo: ZibObject }): ReactElement {
  const end = async (isDone: boolean) => {
    // The status is written before the session ends. With "Not yet" the to-do keeps its status,
    // but the session ends all the same.
    if (isDone) await todo.setTodoStatus("Finished");
    await endSession();
  };
  return (
    <LearningSessionFrame
      bubble={translate("Is “{{homework}}” done?", { homework: todo.getKeyAsString() })}
      pose="your-turn"
      data-test="Learning Session Finishing"
    >
      <div className="flex justify-center gap-2">
        <Button onClick={learningSession.goOn}>{translate("Back to work")}</Button>
        <Button onClick={() => void end(false)}>{translate("Not yet")}</Button>
        <Button kind="primary" onClick={() => void end(true)}>
          {translate("It is done")}
        </Button>
      </div>
    </LearningSessionFrame>
  );
}

/** Nobody studies for longer without a break: the session was left open. */
const MOST_MINUTES = 240;

function EndedView({ session }: { session: LearningSession }): ReactElement {
  // A session without an end time is measured up to now.
  const { activities, endedAt = currentTimeMs(), startedAt } = session;
  // Clears the stored session and then opens the next page. If the session stayed, coming back
  // here would show this summary again.
  const leave = (open: () => void) => () => {
    learningSession.leave();
    open();
  };
  // Whole minutes from start to end by the clock, including any time in which the timer stood
  // still. 90 seconds round to 2, and 20 seconds would round to 0 but count as 1. Above the limit
  // the sentence is left out, and the activities still show.
  const count = Math.max(1, Math.round((endedAt - startedAt) / 60_000));
  return (
    <LearningSessionFrame bubble={translate("Well done!")} pose="trophy" data-test="Learning Session Ended">
      {count <= MOST_MINUTES && (
        <p className="text-center text-lg">
          {count === 1
            ? translate("You studied for a minute.")
            : translate("You studied for {{count, number}} minutes.", { count })}
        </p>
      )}
      <ul className="text-center text-ui zq-clr-content-secondary">
        {activities.map((text, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines are only added
          <li key={index}>{text}</li>
        ))}
      </ul>
      <div className="flex justify-center gap-2">
        <Button onClick={leave(() => pages().open("Next.startLearningSession", {}))}>
          {translate("Something else")}
        </Button>
        <Button kind="primary" onClick={leave(() => openCourseOf(session))}>
          {session.courseId ? translate("Back to the course") : translate("Back to my courses")}
        </Button>
      </div>
    </LearningSessionFrame>
  );
}
