import "@fontsource/patrick-hand/latin-400.css";
import "@fontsource/patrick-hand/latin-ext-400.css";
import "./whiteboard.css";
import { type ReactElement, useEffect, useRef } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { useLessonInPlay, usePlayer } from "../player/lesson_in_play.tsx";
import { boardOptionsOf, DrawnSlide } from "./drawn_slide.ts";
import { scheduleActions } from "./narration.ts";
import { NarrationBar, useNarration } from "./narration_bar.tsx";

/** The board of one slide within a page, with what is said to it. */
export function DrawnVideo({ slide }: { slide: LessonSlide }): ReactElement {
  const inPlay = useLessonInPlay();
  const section = useRef<HTMLElement>(null);
  const board = useRef<HTMLDivElement>(null);
  const whole = useRef<HTMLDivElement>(null);
  const narration = useNarration(inPlay, slide, { isOn: true, isKnown: false });
  const { clock, speed } = narration;
  const drawn = useRef<DrawnSlide>(undefined);
  const isInView = useRef(false);
  const clockInUse = usePlayer()?.videoClock;
  useEffect(() => {
    if (!clockInUse) return;
    clockInUse.current = clock;
    return () => {
      clockInUse.current = undefined;
    };
  }, [clock, clockInUse]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the clock is another one when the slide is
  useEffect(() => {
    const actions = scheduleActions(clock.beats);
    const options = { ...boardOptionsOf(slide, inPlay), isSketchy: true };
    const own = new DrawnSlide(board.current!, options, actions, () => {});
    drawn.current = own;
    void new DrawnSlide(whole.current!, options, actions, () => {}).finish(false).then(() => {
      // It stands where the button was, often at the end of what is seen.
      if (!isInView.current) section.current?.scrollIntoView({ block: "start", behavior: "smooth" });
      isInView.current = true;
    });
    return own.follow(clock);
  }, [clock]);
  useEffect(() => drawn.current?.setSpeed(speed));
  return (
    <section
      ref={section}
      className="scroll-mt-4 overflow-clip rounded-lg border"
      data-test="Interactive Learn Slide Video"
    >
      <div className="interactive-learn-whiteboard grid px-8 py-6">
        <div ref={board} className="relative min-h-60 min-w-0 [grid-area:1/1]" />
        {/* Keeps the room of the whole drawing: what one holds below it must not move away while it grows. */}
        <div ref={whole} aria-hidden className="invisible relative min-w-0 [grid-area:1/1]" />
      </div>
      <div className="sticky bottom-0 flex h-14 items-center gap-2 border-t ps-4 pe-2 zq-clr-background-primary">
        <NarrationBar {...narration} />
      </div>
    </section>
  );
}
