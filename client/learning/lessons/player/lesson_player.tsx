import { type ReactElement, Suspense, useEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey, getPracticeSlideKey, getReadSlideKey } from "#client/records/lessons/slide_keys.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { Banner } from "#client/ui/controls/banner.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BookFilledIcon, DrawingPenIcon, ExplainAiTutorIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { Env } from "#libs/shared/env.ts";
import { TutorConversationView } from "../../tutor/conversation/tutor_conversation_view.tsx";
import { lessonFocus, openLessonSection } from "../open_lesson.ts";
import { isDoneByReading } from "../slides/exercises.tsx";
import { SlideBeside } from "../slides/read_only_slide.tsx";
import { SkippedParts } from "../slides/skipped_parts.tsx";
import { FailedVideoBanner } from "../slides/slide_video.tsx";
import { LessonSlideView } from "../slides/slide_view.tsx";
import { NarrationBar, useNarration } from "../whiteboard/narration_bar.tsx";
import type { NarrationClock } from "../whiteboard/narration_clock.ts";
import { sectionsToRecap, slidesAbout } from "./coverage.ts";
import { InLessonBar } from "./lesson_bar_place.tsx";
import {
  buildLessonSlides,
  findLessonResumePoint,
  insertPdfCoverageSlides,
  isLessonSlideSkippable,
  makeAddedSlide,
  nextIndex,
  withAddedSlides,
  withSkipped,
} from "./lesson_flow.ts";
import {
  type AnswerFieldInUse,
  type BoardInUse,
  type LessonInPlay,
  PlayerContext,
  useLessonInPlay,
  withCompleted,
} from "./lesson_in_play.tsx";
import { type LessonFormat, lessonPreferences } from "./lesson_settings.ts";
import { playLessonSound } from "./lesson_sounds.ts";
import type { LessonAtHand } from "./lesson_tools.ts";
import { LessonPhoneDots } from "./phone_dots.tsx";
import { issueReportOptions } from "./report_content.ts";
import { useLessonContextForTutor } from "./use_lesson_context.ts";
import { useLessonTutor } from "./use_lesson_tutor.ts";
import { useSwipe } from "./use_swipe.ts";

const LessonWhiteboardView = lazyComponent(
  async () => (await import("../whiteboard/whiteboard_view.tsx")).LessonWhiteboardView,
);

interface LessonPlayerProps {
  /** Further entries of the lesson's menu. */
  menu: readonly MenuEntry[];
  /** What happens to the lesson, or why there is no more of it and what can be done about that. */
  notice?: { text: string; action?: { label: string; run(): void } };
  /** Told once, when the student has come to the end. */
  onEnded(): void;
  onClose(): void;
}

/** Leads through the slides of a lesson. Where the student is, and what they have done, is there again the next time. */
export function InteractiveLearnLessonPlayer({ menu, notice, onEnded, onClose }: LessonPlayerProps): ReactElement {
  const inPlay = useLessonInPlay();
  const { progress, setProgress, noteActivity, isFinished } = inPlay;
  const { addedSlides, skippedSlideIds } = progress;
  const lesson = useMemo(
    () => ({ slides: withAddedSlides(inPlay.lesson.slides, addedSlides) }),
    [inPlay.lesson, addedSlides],
  );
  const hasPages = inPlay.source.zib.hasPowerup(BuiltInPowerupCode.UploadedFile);
  const focus = useReactive(() => lessonFocus.get(), [], "lessonFocus");
  const points = focus?.sectionId === inPlay.source.section.sectionId ? focus.points : undefined;
  const { slides, isWhole } = useMemo(() => {
    const built = buildLessonSlides(lesson, { skippedIds: new Set(skippedSlideIds) }).slides;
    const asked = slidesAbout(points ?? [], built);
    if (asked.length > 0) return { slides: asked, isWhole: false };
    const all = hasPages && isFinished ? insertPdfCoverageSlides(built, sectionsToRecap(built)) : built;
    return { slides: all, isWhole: true };
  }, [lesson, points, skippedSlideIds, hasPages, isFinished]);
  // Where nothing is found of what somebody wants to see, the lesson begins anew.
  const [shownKey, setShownKey] = useState(points ? undefined : progress.position?.slideId);
  const index = Math.max(
    0,
    slides.findIndex((slide) => getLessonSlideKey(slide) === shownKey),
  );
  const slide = slides[index] as LessonSlide | undefined;
  const format = useReactive(() => lessonPreferences.get("format"), [], "lessonFormat");
  const { zib } = inPlay.source;
  const hasTutor = useReactive(() => isAiTutorEnabled() && !isAnyPrivate([zib]), [zib], "hasTutor");
  // To say something in one's own words needs all the room.
  const isBoard = format === "whiteboard" && slide !== undefined && slide.kind !== "repeat-back";
  const isKnown =
    slide !== undefined && progress.completedSlideKeys.includes(getReadSlideKey(getLessonSlideKey(slide)));
  const narration = useNarration(inPlay, slide, { isOn: isBoard, isKnown });
  const videoClock = useRef<NarrationClock>(undefined);
  const clockInUse = () => videoClock.current ?? narration.clock;
  useLessonContextForTutor(slides, index, clockInUse);
  const takeNext = useRef<(() => boolean) | undefined>(undefined);
  const answerField = useRef<AnswerFieldInUse | undefined>(undefined);
  const board = useRef<BoardInUse | undefined>(undefined);
  const [beside, setBeside] = useState<LessonSlide>();
  const isLast = isWhole ? slide?.kind === "lesson-complete" : index === slides.length - 1;
  const isFinishing = useRef(false);
  const page = useRef<HTMLDivElement>(null);
  const [isShowingSkipped, setShowingSkipped] = useState(false);
  const [wordsPlace, setWordsPlace] = useState<HTMLElement | null>(null);

  const select = (next: number) => {
    const key = slides[next] && getLessonSlideKey(slides[next]);
    if (!key) return;
    setShownKey(key);
    if (isWhole) setProgress((before) => ({ ...before, position: { slideId: key } }));
    page.current?.scrollTo({ top: 0 });
  };
  const insert: LessonAtHand["insert"] = (content, place) => {
    const made = makeAddedSlide(slides, place, { ...content, id: generateId(), madeAt: currentTimeMs() });
    const { added, key } = made;
    const position = place === index ? { slideId: key } : progress.position;
    setProgress((before) => ({ ...before, position, addedSlides: [...before.addedSlides, added] }));
    if (place === index) {
      // It has to be among the slides before it can be turned to.
      Tracker.flush();
      lessonFocus.set(undefined);
      setShownKey(key);
    }
    return made.index;
  };
  /** Around the slide on screen. */
  const showWhole = () => {
    setShownKey(slide && getLessonSlideKey(slide));
    lessonFocus.set(undefined);
  };
  const finish = () => {
    if (isFinishing.current) return;
    if (progress.ended || !isWhole) return onClose();
    isFinishing.current = true;
    setProgress((before) => ({ ...before, ended: true }));
    playLessonSound("lessonDone");
    onEnded();
    // A second press that was meant for the same end must not lead out of the lesson.
    requestAnimationFrame(() =>
      setTimeout(() => {
        isFinishing.current = false;
      }),
    );
  };
  const next = () => {
    const answer = answerField.current;
    if (answer?.value.trim() && !answer.busy) return answer.check();
    if (!slide || takeNext.current?.()) return;
    noteActivity();
    const key = getLessonSlideKey(slide);
    setProgress(withCompleted(getReadSlideKey(key)));
    if (isDoneByReading(slide)) setProgress(withCompleted(getPracticeSlideKey(key)));
    if (isLast) finish();
    else select(nextIndex(slides, progress, index));
  };
  const back = () => select(index - 1);
  const skip = (place: number) => {
    setProgress((before) => withSkipped(lesson, before, getLessonSlideKey(slides[place]), true));
    if (place === index) select(index + 1);
  };
  const changeFormat = async (chosen: LessonFormat) => {
    if (chosen === "whiteboard" && format !== chosen && slide?.kind !== "intro") {
      const place = await askWhereToStart(slides, findLessonResumePoint(slides, progress, 0), index);
      if (place !== index) select(place);
    }
    lessonPreferences.set("format", chosen);
  };

  const tutoring = {
    ...{ slides, index, select, skip, insert, showBeside: setBeside },
    ...{ clockInUse, answerField, board, onGoOn: next },
  };
  const { ask, tutor, toggle: toggleTutor } = useLessonTutor(tutoring);
  const askTutor = hasTutor ? ask : undefined;
  const tutorField = useRef<HTMLTextAreaElement>(null);
  const openOrCloseTutor = () => {
    // Drawn at once, so that the next key is a letter of the question.
    flushSync(toggleTutor);
    tutorField.current?.focus();
  };
  const around = { takeNext, answerField, board, videoClock, wordsPlace, goOn: next, askTutor };

  const press = useLatestRef((event: KeyboardEvent) => {
    const { target } = event;
    const isElsewhere = target !== document.body && !(target instanceof Node && page.current?.contains(target));
    const isUsed = (target as Element).closest("input, textarea, select, button, a, [contenteditable], [role=dialog]");
    if (isElsewhere || isUsed || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    const act = { Enter: next, ArrowRight: next, ArrowLeft: back }[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press.current(event);
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, [press]);

  // On a board, fingers move the board.
  useSwipe(page, (direction) => {
    if (!isBoard) (direction === "next" ? next : back)();
  });

  const { isPhone } = Env.mobile.mode;
  const isWaiting = !isFinished && index === slides.length - 1;
  // More is coming while the lesson is being written.
  const lastIndex = isFinished ? slides.length - 1 : slides.length;
  const skippedSlides = slides.filter((each) => skippedSlideIds.includes(getLessonSlideKey(each)));
  const options: MenuEntry[] = [
    ...(slide && isLessonSlideSkippable(slide)
      ? [{ label: translate("Skip this page"), action: () => skip(index) }]
      : []),
    ...(skippedSlides.length > 0
      ? [{ label: translate("Skipped parts…"), action: () => setShowingSkipped(true) }]
      : []),
    ...menu,
    ...otherLessons(inPlay),
    ...issueReportOptions(inPlay, index),
  ];
  return (
    <PlayerContext value={around}>
      <InLessonBar>
        <span
          className={isPhone ? "sr-only" : "me-3 whitespace-nowrap tabular-nums"}
          data-test="Interactive Learn Place"
        >
          <b className="font-semibold zq-clr-content-primary">{index + 1}</b>{" "}
          {translate("of {{count, number}}", { count: slides.length })}
        </span>
        <SegmentedControl<LessonFormat>
          theme="pill"
          aria-label={translate("How the lesson is shown")}
          segments={[
            { value: "read", label: translate("Read"), icon: <BookFilledIcon size={16} /> },
            { value: "whiteboard", label: translate("Whiteboard"), icon: <DrawingPenIcon size={16} /> },
          ]}
          value={format}
          onSelect={(chosen) => void changeFormat(chosen)}
        />
        <Menu options={options}>
          <IconButton icon={SidebarMoreIcon} label={translate("More")} />
        </Menu>
      </InLessonBar>
      {isShowingSkipped && (
        <SkippedParts
          slides={skippedSlides}
          onClose={() => setShowingSkipped(false)}
          onRestore={(keys) =>
            setProgress((before) => keys.reduce((each, key) => withSkipped(lesson, each, key, false), before))
          }
        />
      )}
      <div className="flex h-full flex-col">
        {isPhone ? (
          <LessonPhoneDots slides={slides} activeIndex={index} progress={progress} />
        ) : (
          <ProgressBar
            className="shrink-0 rounded-none!"
            aria-label={translate("Progress of the lesson")}
            percentage={lastIndex < 1 ? 0 : (index / lastIndex) * 100}
          />
        )}
        {notice && (
          <Banner
            theme={notice.action ? "error" : "neutral"}
            text={notice.text}
            action={
              notice.action && (
                <Button size="small" onClick={notice.action.run}>
                  {notice.action.label}
                </Button>
              )
            }
          />
        )}
        {!isWhole && (
          <Banner
            text={translate("This lesson shows only the slides on the topics you missed.")}
            action={
              <Button size="small" onClick={showWhole}>
                {translate("Show the whole lesson")}
              </Button>
            }
          />
        )}
        {isBoard && <FailedVideoBanner key={getLessonSlideKey(slide)} slide={slide} />}
        {isBoard ? (
          <div ref={page} className="min-h-0 flex-1">
            <Suspense>
              <LessonWhiteboardView slides={slides} index={index} {...narration} />
            </Suspense>
          </div>
        ) : (
          <div ref={page} className="min-h-0 flex-1 overflow-y-auto" data-test="Interactive Learn Page">
            <div className="mx-auto flex min-h-full max-w-[720px] flex-col px-6 pt-12 pb-4">
              {slide && <LessonSlideView key={getLessonSlideKey(slide)} slide={slide} isActive />}
            </div>
          </div>
        )}
        {tutor && (
          <div className="border-t px-4 py-3" data-test="Interactive Learn Tutor Panel">
            {beside && <SlideBeside slide={beside} onClose={() => setBeside(undefined)} />}
            <TutorConversationView
              tutor={tutor}
              placeholder={translate("Ask Zibby about this lesson")}
              onCollapse={toggleTutor}
              field={{ ref: tutorField }}
            />
          </div>
        )}
        <footer className="@container shrink-0 border-t">
          <div className="flex min-h-16 flex-wrap items-center gap-2 ps-6 pe-3 @max-lg:gap-y-0 @max-lg:ps-3 @max-lg:pb-2">
            <Button kind="quiet" disabled={index === 0} onClick={back}>
              {translate("Back")}
            </Button>
            {isBoard ? <NarrationBar {...narration} /> : <div ref={setWordsPlace} className="flex min-w-0 flex-1" />}
            {hasTutor && (
              <Button
                kind="quiet"
                startEnhancer={ExplainAiTutorIcon}
                aria-expanded={!!tutor}
                onClick={openOrCloseTutor}
              >
                <span className="@max-lg:sr-only">{translate("Ask Zibby")}</span>
              </Button>
            )}
            <Button
              kind="primary"
              className="shrink-0"
              shortcut="Enter"
              data-test="Interactive Learn Next"
              disabled={isWaiting && !isLast}
              onClick={next}
            >
              {isLast ? (progress.ended || !isWhole ? translate("Close") : translate("Finish")) : translate("Next")}
            </Button>
          </div>
        </footer>
      </div>
    </PlayerContext>
  );
}

/** The whiteboard teaches in order. Who has jumped ahead may want to go back first. */
async function askWhereToStart(
  slides: readonly LessonSlide[],
  { resumeIndex, unfinishedIndex }: ReturnType<typeof findLessonResumePoint>,
  index: number,
): Promise<number> {
  const target = slides[resumeIndex] as LessonSlide | undefined;
  if (!target || unfinishedIndex === undefined || (index >= resumeIndex && index <= unfinishedIndex)) return index;
  const { title } = target;
  const isBefore = resumeIndex < index;
  const isAccepted = await confirmUser(
    isBefore
      ? translate(
          "You skipped over parts of this lesson that are not done yet. Go back and learn it all from there, or stay on this slide?",
        )
      : translate("The lesson picks up further on. Go there, or stay on this slide?"),
    {
      title: translate("Where should the whiteboard start?"),
      acceptButtonLabel: isBefore
        ? translate("Go back to “{{title}}”", { title })
        : translate("Go to “{{title}}”", { title }),
      cancelButtonLabel: translate("Stay on this slide"),
    },
  );
  return isAccepted ? resumeIndex : index;
}

/** Of the same source. */
function otherLessons({ isPartOfTour, source: { section, sections, zib } }: LessonInPlay): MenuEntry[] {
  if (isPartOfTour || sections.length < 2) return [];
  const open = async (place: number) => {
    const { title } = sections[place];
    const question = translate("Switch to Lesson {{number, number}}: {{title}}?", { number: place + 1, title });
    if (!(await confirmUser(question, { acceptButtonLabel: translate("Switch lesson") }))) return;
    await openLessonSection(zib, sections[place]).catch((error) => failures().report(error, "Lesson switch failed"));
  };
  const options = sections.map((each, place) => ({
    label: `${place + 1}. ${each.title}`,
    isSelected: each === section,
    action: () => void (each !== section && open(place)),
  }));
  return [{ label: translate("Other lessons"), options }];
}
