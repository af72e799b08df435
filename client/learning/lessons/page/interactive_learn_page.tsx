/*
 * Loads the lesson of one section and shows what fits its state: spinner, error, waiting text,
 * set-up or player. `InteractiveLearnPage` owns the opened lesson and closes it; `LessonView`
 * joins the state of its run with the stored progress into the object that the player gets through
 * `LessonContext`. Progress is looked up by `generationId`, so each generated lesson has its own.
 * With `onLeave` the page is part of something else: writing starts without a question, and
 * closing goes to the caller.
 */
import { type ReactElement, useEffect, useMemo, useState } from "react";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { studySession } from "#client/cards/needs.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { openLessonViewCount, useOpenViewCounter } from "#client/ui/registries/open_views.ts";
import { useTitleOfScreen } from "#client/ui/registries/screen_titles.ts";
import { countPhoneStep } from "../../plan/state/phone_steps.ts";
import { learnPdfPageSetSectionHasLearned } from "../../plan/state/plan_sections.ts";
import { LessonContext, type LessonInPlay } from "../player/lesson_in_play.tsx";
import { InteractiveLearnLessonPlayer } from "../player/lesson_player.tsx";
import { LESSON_STATS, readLessonStats, withLessonActivity } from "../player/session_stats.ts";
import { KeptCards } from "../review/kept_cards.tsx";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import { noteLesson } from "../saved/begun_lesson.ts";
import type { WaitStage } from "../slides/wait_timer.ts";
import { WritingPlaceholder } from "../slides/writing_placeholder.tsx";
import { OpenedLesson } from "./opened_lesson.ts";
import { LessonSetUp } from "./set_up.tsx";

/** Where its answer was given. */
const QUESTION_ON_SCREEN =
  "[data-test='Interactive Learn Question'], [data-test='Interactive Learn Card Test'], [data-test='Interactive Learn Occlusion']";

interface LessonPageProps {
  knowledgeBaseId: string;
  /** The source, and the section of its plan that the lesson teaches. */
  zibId: string;
  sectionId: string;
  /**
   * For who shows a lesson within something else: called in place of the way to the source. Nothing is asked before the lesson then; it
   * is written at once.
   */
  onLeave?(): void;
  /** Whether the lesson also tells what the source leaves out. Without it, only where the source says very little. */
  fillsGaps?: boolean;
}

export function InteractiveLearnPage(props: LessonPageProps): ReactElement {
  const { fillsGaps, knowledgeBaseId, onLeave, sectionId, zibId } = props;
  useOpenViewCounter(openLessonViewCount, true);
  const [attempt, setAttempt] = useState(0);
  // Undefined while loading, an `OpenedLesson` when ready. A failure is wrapped, so that even a
  // rejection with `undefined` differs from loading.
  const [opened, setOpened] = useState<OpenedLesson | { error: unknown }>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads everything anew
  useEffect(() => {
    // Belongs to this run of the effect. Without it, a slow opening of the previous section could
    // replace the one shown now.
    let isLatest = true;
    const opening = OpenedLesson.open(knowledgeBaseId, zibId, sectionId, { fillsGaps });
    opening.then(
      (lesson) => isLatest && setOpened(lesson),
      (error) => {
        if (!isLatest) return;
        failures().report(error, "Lesson source load failed");
        setOpened({ error });
      },
    );
    return () => {
      isLatest = false;
      setOpened(undefined);
      // Goes through the promise and not through `opened`: the page may be left while the lesson
      // still loads, and it must be closed then too. A failed opening has nothing to close; the
      // empty handler keeps this second chain from ending in an unhandled rejection.
      opening.then(
        (lesson) => lesson.close(),
        () => {},
      );
    };
  }, [knowledgeBaseId, zibId, sectionId, fillsGaps, attempt]);
  if (!opened) return <CenteredSpinner label={translate("Loading...")} />;
  if (opened instanceof OpenedLesson) return <LessonView opened={opened} onLeave={onLeave} />;
  return (
    <EmptyState
      title={translate("Could not open the lesson")}
      action={<Button onClick={() => setAttempt(attempt + 1)}>{translate("Try again")}</Button>}
    >
      {getLessonErrorMessage(opened.error)}
    </EmptyState>
  );
}

function LessonView({ opened, onLeave }: { opened: OpenedLesson; onLeave?(): void }): ReactElement {
  const { source, storage, run, pages, reviews, lessonKey } = opened;
  const { state, progress, canAsk } = useReactive(
    () => {
      const current = run.state.get();
      return {
        state: current,
        progress: current.lesson && storage.getProgress(current.lesson.generationId),
        canAsk: enableAIFeatures(AiFeature.LearnPDF),
      };
    },
    [opened],
    "LessonView",
  );
  const { lesson, status, error, canContinue, isBeingReplaced } = state;
  useTitleOfScreen(storage.sectionId, source.section.title);
  const generationId = lesson?.generationId;
  const [isChoosing, setChoosing] = useState(false);
  // The initializer runs once, so the time stays the same through every redraw and all activity of
  // this view carries the same start.
  const [openedAt] = useState(() => currentTimeMs());
  const isAsked = !onLeave;
  useEffect(() => {
    // Only from "none": a lesson that is stored or being written already is not started again.
    if (!isAsked && opened.run.state.getNonReactive().status === "none") opened.generate(opened.settings);
  }, [opened, isAsked]);
  useEffect(() => countPhoneStep("LessonOpened"), []);
  // Turns true with the first slide of a running lesson and stays so for the second and third, so
  // the effect below counts once for that run. A lesson that was complete when opened doesn't
  // count.
  const isWritten = status === "running" && lesson !== undefined && lesson.slides.length > 0;
  useEffect(() => {
    if (isWritten) countPhoneStep("LessonSlidesGenerated");
  }, [isWritten]);
  const hasEnded = progress?.ended;
  useEffect(() => {
    // `undefined` means that there is no progress yet. `false` is passed on too, so a lesson is
    // noted before its end as well.
    if (isAsked && hasEnded !== undefined)
      void noteLesson({ sourceId: storage.source._id, sectionId: storage.sectionId }, hasEnded);
  }, [isAsked, hasEnded, storage]);
  const inPlay = useMemo<LessonInPlay | undefined>(() => {
    if (!lesson || !progress) return undefined;
    return {
      source,
      lessonKey,
      pages,
      reviews,
      lesson,
      isFinished: status !== "running",
      progress,
      // Bound to the generation of this lesson: a late change from its player cannot land in the
      // progress of its successor.
      setProgress: (change) => storage.setProgress(lesson.generationId, change),
      noteActivity({ isRight } = {}) {
        // Read again at each call, since `stats` below is only as fresh as the last run of the
        // memo, and building on it could lose an activity stored since. Nonreactive, as this is a
        // callback and should subscribe nothing.
        const stats = readLessonStats(Tracker.nonreactive(() => storage.getItem(LESSON_STATS)));
        // Without `isRight` it is activity but no answer, and gives 0. Any answer gives 1 here, a
        // wrong one too, while the study session below is told of right ones only.
        const activity = { answer: isRight, xp: isRight === undefined ? 0 : 1, openedAt };
        const next = withLessonActivity(stats, activity, currentTimeMs());
        void storage.setItem(LESSON_STATS, JSON.stringify(next));
        // Among those of the day, too.
        if (isRight) void studySession().awardXPFromAnswer(document.querySelector(QUESTION_ON_SCREEN));
      },
      stats: readLessonStats(storage.getItem(LESSON_STATS)),
      trigger: canAsk ? (name, args) => run.trigger(name, args) : undefined,
      isPartOfTour: !isAsked,
    };
  }, [source, lessonKey, pages, reviews, lesson, progress, status, storage, run, canAsk, isAsked, openedAt]);

  // Hooks have to stay above this return: React needs the same ones in every draw.
  if (!inPlay || inPlay.lesson.slides.length === 0) {
    // Within something else "none" waits as well: the effect that starts the writing runs only
    // after the first draw, and the set-up would flash up until then. Before a stage is known, the
    // text for "plan" stands in.
    if (status === "running" || (onLeave && status === "none")) return <Waiting stage={state.stage ?? "plan"} />;
    return (
      <LessonSetUp
        source={source}
        lessonKey={lessonKey}
        settings={opened.settings}
        error={error}
        onStart={(settings) => opened.generate(settings)}
      />
    );
  }
  // Declining changes nothing, and leaves the set-up open if the question came from there. The
  // settings of the last start are used unless the set-up hands over others.
  const regenerate = async (settings = opened.settings) => {
    const question = translate("Regenerate this lesson and reset your progress?");
    if (!(await confirmUser(question, { acceptButtonLabel: translate("Regenerate") }))) return;
    setChoosing(false);
    opened.generate(settings);
  };
  // Takes the place of the player, which is unmounted meanwhile. Cancelling mounts it anew, with
  // the progress from the storage.
  if (isChoosing) {
    const { settings } = opened;
    const given = { source, lessonKey, settings, onStart: regenerate, onCancel: () => setChoosing(false) };
    return <LessonSetUp {...given} />;
  }
  // Continuing goes on with the run and asks nothing; trying again replaces the lesson, and so
  // passes the question in `regenerate`.
  const goOn = canContinue
    ? { label: translate("Continue"), run: () => run.continue() }
    : { label: translate("Try again"), run: () => void regenerate() };
  // A replacement under way goes before an error, so no button to start another one is offered
  // meanwhile.
  const notice = isBeingReplaced
    ? { text: translate("Your new lesson is being written. This one stays until it comes.") }
    : error === undefined
      ? undefined
      : { text: error, action: goOn };
  // The player has the generation as its key: when a new lesson takes over, a new player is
  // mounted, and no local state of the old one, such as a place among its slides, is carried into
  // it.
  return (
    <LessonContext value={inPlay}>
      <KeptCards storage={storage} />
      <InteractiveLearnLessonPlayer
        key={generationId}
        menu={
          canAsk && status !== "running" && !isBeingReplaced
            ? [
                { label: translate("Regenerate lesson"), action: () => void regenerate() },
                { label: translate("Change wording and topics…"), action: () => setChoosing(true) },
              ]
            : []
        }
        notice={notice}
        onEnded={() => {
          countPhoneStep("SectionCompleted");
          void learnPdfPageSetSectionHasLearned(source.zib._id, source.section.sectionId);
          const { sectionId, title } = source.section;
          // The tutor of a study session reads it.
          const isPrivate = isAnyPrivate([source.zib]);
          // The title of a private source stays out of the text; only the bare word is handed on.
          const text = isPrivate ? translate("Lesson") : translate("Lesson: {{title}}", { title });
          studySession().appendActivity(text, { sectionId });
        }}
        onClose={onLeave ?? (() => void source.zib.zoomIntoZib())}
      />
    </LessonContext>
  );
}

function Waiting({ stage }: { stage: WaitStage }): ReactElement {
  const detail = {
    pages: translate("Reading the pages…"),
    plan: translate("Planning what comes when…"),
    slides: translate("Writing the first page…"),
    figures: translate("Drawing…"),
  }[stage];
  return (
    <div className="mx-auto max-w-[560px] px-6 py-16">
      <WritingPlaceholder label={translate("Your lesson is being written…")} stage={stage} isIntro>
        <div className="flex items-center gap-4">
          <GraduationCapMascot pose="thinking" decorative />
          <p className="text-base">{detail}</p>
        </div>
      </WritingPlaceholder>
    </div>
  );
}
