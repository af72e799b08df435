/*
 * Puts a lesson on screen, as a page to read or on a whiteboard, with its bar, progress, notices,
 * tutor and footer around it. `useSlides` holds which slides there are and which one is shown;
 * `useLessonSteps` builds on that to give `next` and `back`, which the footer, the keys and the
 * swipes share. Narration and tutor get the same slides, so the order of the hooks follows what
 * each needs from the one before. A slide's view and the parts around it reach each other through
 * `PlayerContext`, mostly by refs that are read when something happens. All of it has to stand
 * inside a `LessonContext`, or `useLessonInPlay` throws.
 */
import { type ReactElement, Suspense, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey, getReadSlideKey } from "#client/records/lessons/slide_keys.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { Banner } from "#client/ui/controls/banner.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BookOpenTextIcon, DrawingPenIcon, ExplainAiTutorIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { Env } from "#libs/shared/env.ts";
import { isPrivateReactive } from "../../plan/pipeline/learning_prompt.ts";
import { openLessonSection } from "../open_lesson.ts";
import { SlideBeside } from "../slides/read_only_slide.tsx";
import { SkippedParts } from "../slides/skipped_parts.tsx";
import { FailedVideoBanner } from "../slides/slide_video.tsx";
import { LessonSlideView } from "../slides/slide_view.tsx";
import { TutorConversationView } from "../tutor/conversation/tutor_conversation_view.tsx";
import { NarrationBar, useNarration } from "../whiteboard/narration_bar.tsx";
import type { NarrationClock } from "../whiteboard/narration_clock.ts";
import { InLessonBar } from "./lesson_bar_place.tsx";
import { isLessonSlideSkippable } from "./lesson_flow.ts";
import { type BoardInUse, type LessonInPlay, PlayerContext, useLessonInPlay } from "./lesson_in_play.tsx";
import { type LessonFormat, lessonPreferences } from "./lesson_settings.ts";
import { LessonPhoneDots } from "./phone_dots.tsx";
import { issueReportOptions } from "./report_content.ts";
import { useLessonContextForTutor } from "./use_lesson_context.ts";
import { useLessonKeys } from "./use_lesson_keys.ts";
import { useLessonSteps } from "./use_lesson_steps.ts";
import { useLessonTutor } from "./use_lesson_tutor.ts";
import { usePresence } from "./use_presence.ts";
import { useSlides } from "./use_slides.ts";
import { useSwipe } from "./use_swipe.ts";

/**
 * Imported on demand, so this module does not itself load the board's view up front. The
 * `Suspense` around its use has no fallback: the place stays empty while the view suspends.
 */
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
  /**
   * Goes to `useLessonSteps` together with `onEnded`; the component itself calls neither.
   */
  onClose(): void;
}

/** Leads through the slides of a lesson. Where the student is, and what they have done, is there again the next time. */
export function InteractiveLearnLessonPlayer({ menu, notice, onEnded, onClose }: LessonPlayerProps): ReactElement {
  const inPlay = useLessonInPlay();
  const { progress, isFinished } = inPlay;
  // Sits on whichever `div` holds the slide. Both formats put one in the same place of the tree,
  // so React keeps the element when the format or the slide changes. A new slide's view does not
  // by itself reset what belongs to the element, such as how far it is scrolled.
  const page = useRef<HTMLDivElement>(null);
  const walk = useSlides(inPlay, page);
  const { slides, slide, index, isLast, isWhole, select, insert, skip, restore } = walk;
  const format = useReactive(() => lessonPreferences.get("format"), [], "lessonFormat");
  const steps = useLessonSteps(inPlay, walk, { format, onClose, onEnded });
  const { answerField, back, next } = steps;
  const { zib } = inPlay.source;
  // Can turn false while the lesson is open. The button, the panel and what slides are offered of
  // the tutor all follow from it.
  const hasTutor = useReactive(() => isAiTutorEnabled() && !isPrivateReactive(zib), [zib], "hasTutor");
  // To say something in one's own words needs all the room.
  const isBoard = format === "whiteboard" && slide !== undefined && slide.kind !== "repeat-back";
  // Goes by the key for having read the slide, not by the one for its exercise. It is false while
  // there is no slide.
  const isKnown =
    slide !== undefined && progress.completedSlideKeys.includes(getReadSlideKey(getLessonSlideKey(slide)));
  const narration = useNarration(inPlay, slide, { isOn: isBoard, isKnown });
  const videoClock = useRef<NarrationClock>(undefined);
  // The clock of a slide's own video goes before that of the narration. This is a function because
  // the ref may be filled after this drawing: whoever calls it gets the clock that counts at that
  // moment.
  const clockInUse = () => videoClock.current ?? narration.clock;
  useLessonContextForTutor(slides, index, clockInUse);
  usePresence(slides, index, format);
  const board = useRef<BoardInUse | undefined>(undefined);
  // Drawn only inside the tutor's panel. Collapsing the panel hides it, but does not clear it
  // here.
  const [beside, setBeside] = useState<LessonSlide>();
  const [isShowingSkipped, setShowingSkipped] = useState(false);
  // State and not a ref, because the element exists only after the footer is drawn: setting it
  // draws again, and the slide's view then finds its place through the context. On the board the
  // narration bar stands there instead, and React sets this back to null.
  const [wordsPlace, setWordsPlace] = useState<HTMLElement | null>(null);

  // The refs and `clockInUse` are handed over as they are, not their present values, so that the
  // tutor can look up what holds when it acts.
  const tutoring = {
    ...{ slides, index, select, skip, insert, showBeside: setBeside },
    ...{ clockInUse, answerField, board, onGoOn: next },
  };
  const { ask, conversation, tutor, toggle: toggleTutor } = useLessonTutor(tutoring);
  // What it talks about may become private meanwhile.
  useEffect(() => {
    // Runs after each drawing, which is harmless only because of the test for `tutor`: this is a
    // toggle, and without an open conversation it would open one.
    if (!hasTutor && tutor) toggleTutor();
  });
  // Without a tutor the two members are left out altogether, and a slide can tell by their absence
  // that there is nobody to ask.
  const tutorInReach = hasTutor ? { askTutor: ask, conversation } : {};
  const tutorField = useRef<HTMLTextAreaElement>(null);
  const openOrCloseTutor = () => {
    // Drawn at once, so that the next key is a letter of the question.
    flushSync(toggleTutor);
    // After opening, the field is already there to take the focus. After closing, the ref is empty
    // and nothing happens.
    tutorField.current?.focus();
  };
  const { goOnTo, takeNext } = steps;
  // One map for as long as the player is mounted. It is changed in place, so adding to it draws
  // nothing again.
  const [hints] = useState(() => new Map<string, readonly string[]>());
  // `goOn` is the very `next` of the button, the keys and the swipes, so a change to that step
  // reaches all of them.
  const around = {
    hints,
    takeNext,
    answerField,
    board,
    videoClock,
    wordsPlace,
    goOn: next,
    goOnTo,
    restore,
    ...tutorInReach,
  };

  useLessonKeys(page, next, back);
  // On a board, fingers move the board.
  useSwipe(page, (direction) => {
    if (!isBoard) (direction === "next" ? next : back)();
  });

  const { isPhone } = Env.mobile.mode;
  // The student has caught up with what is written so far. On the fifth of five slides "Next" then
  // waits, and the bar stands at 4 of 5, or 80 %, rather than full. Once the lesson is finished
  // the same place is 4 of 4.
  const isWaiting = !isFinished && index === slides.length - 1;
  // More is coming while the lesson is being written.
  const lastIndex = isFinished ? slides.length - 1 : slides.length;
  // Taken from the slides in the player, so a skipped key that has no slide among them neither
  // brings up the menu entry nor appears in the list.
  const skippedSlides = slides.filter((each) => progress.skippedSlideIds.includes(getLessonSlideKey(each)));
  // Skipping is offered by the same test by which `withSkipped` refuses a slide, so the intro, the
  // end and a recap lack the entry.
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
  // The key on a slide's view gives each slide a fresh one, so that nothing typed or opened on one
  // carries over to the next. The board has no key: it gets all slides and the index, and stays
  // mounted from slide to slide. The percentage is 0 where `lastIndex` is below 1, since a
  // finished lesson of one slide would divide 0 by 0. The last button reads "Finish" only for a
  // whole lesson that has not been ended before; a selection of slides is merely closed.
  return (
    <PlayerContext value={around}>
      <LessonBar
        {...{ format, index, options }}
        count={slides.length}
        onChangeFormat={(chosen) => void steps.changeFormat(chosen)}
      />
      {isShowingSkipped && (
        <SkippedParts slides={skippedSlides} onClose={() => setShowingSkipped(false)} onRestore={restore} />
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
        <LessonNotices notice={notice} onShowWhole={isWhole ? undefined : walk.showWhole} />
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

interface LessonBarProps {
  /**
   * Counted from 0; the bar shows one more.
   */
  index: number;
  /**
   * Those there so far, so it can grow while the lesson is being written.
   */
  count: number;
  format: LessonFormat;
  onChangeFormat(format: LessonFormat): void;
  options: MenuEntry[];
}

/**
 * Belongs to the player in the tree but is drawn in the window's bar, through the portal of
 * `InLessonBar`; until that place exists, nothing of it shows. On a phone the place in the lesson
 * is left to screen readers, as the dots show it there.
 */
function LessonBar({ count, format, index, onChangeFormat, options }: LessonBarProps): ReactElement {
  return (
    <InLessonBar>
      <span
        className={Env.mobile.mode.isPhone ? "sr-only" : "me-3 whitespace-nowrap tabular-nums"}
        data-test="Interactive Learn Place"
      >
        <b className="font-semibold zq-clr-content-primary">{index + 1}</b>{" "}
        {translate("of {{count, number}}", { count })}
      </span>
      <SegmentedControl<LessonFormat>
        theme="pill"
        aria-label={translate("How the lesson is shown")}
        segments={[
          { value: "read", label: translate("Read"), icon: <BookOpenTextIcon size={16} /> },
          { value: "whiteboard", label: translate("Whiteboard"), icon: <DrawingPenIcon size={16} /> },
        ]}
        value={format}
        onSelect={onChangeFormat}
      />
      <Menu options={options}>
        <IconButton icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    </InLessonBar>
  );
}

interface LessonNoticesProps extends Pick<LessonPlayerProps, "notice"> {
  /** Absent where all of it is shown. */
  onShowWhole?(): void;
}

/**
 * The two banners are independent and can stand together. A notice looks like an error exactly
 * when it has an action, so giving one to a harmless notice changes its colour too.
 */
function LessonNotices({ notice, onShowWhole }: LessonNoticesProps): ReactElement {
  return (
    <>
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
      {onShowWhole && (
        <Banner
          text={translate("This lesson shows only the slides on the topics you missed.")}
          action={
            <Button size="small" onClick={onShowWhole}>
              {translate("Show the whole lesson")}
            </Button>
          }
        />
      )}
    </>
  );
}

/** Of the same source. */
function otherLessons({ isPartOfTour, source: { section, sections, zib } }: LessonInPlay): MenuEntry[] {
  // A single section leaves nothing to switch to, and a tour is to lead back only to where it was
  // opened.
  if (isPartOfTour || sections.length < 2) return [];
  // `place` counts from 0, so the section at 1 is asked about as Lesson 2.
  const open = async (place: number) => {
    const { title } = sections[place];
    const question = translate("Switch to Lesson {{number, number}}: {{title}}?", { number: place + 1, title });
    if (!(await confirmUser(question, { acceptButtonLabel: translate("Switch lesson") }))) return;
    // Nobody waits for `open`, so a failure to switch is caught and reported here; it would
    // otherwise end as an unhandled rejection.
    await openLessonSection(zib, sections[place]).catch((error) => failures().report(error, "Lesson switch failed"));
  };
  // The present section is found by identity: `source.section` has to be the very object in
  // `sections`. An equal copy would leave nothing selected, and the menu would offer to switch to
  // the lesson already on screen.
  const options = sections.map((each, place) => ({
    label: `${place + 1}. ${each.title}`,
    isSelected: each === section,
    // Choosing the present lesson does nothing, not even ask.
    action: () => void (each !== section && open(place)),
  }));
  return [{ label: translate("Other lessons"), options }];
}
