import { type ReactElement, useEffect, useMemo } from "react";
import { tutorVoice } from "#client/ai_agent/needs.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { VideoScrubBar } from "#client/ui/controls/scrub_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  AudioMutedIcon,
  PauseThickerIcon,
  PlayFilledIcon,
  ReplayIcon,
  TextToSpeechIcon,
} from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { lessonVoice } from "../needs.ts";
import type { LessonInPlay } from "../player/lesson_in_play.tsx";
import { lessonPreferences } from "../player/lesson_settings.ts";
import { NarrationClock } from "./narration_clock.ts";
import { beatsOf } from "./stops.ts";

const speeds = [0.75, 1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/** The tutor's words on a slide. They begin by themselves; on one that the student has seen before, with a press. */
export function useNarration(
  { isFinished, lesson, source }: LessonInPlay,
  slide: LessonSlide | undefined,
  { isOn, isKnown }: { isOn: boolean; isKnown: boolean },
): { clock: NarrationClock; speed: number; isVoiceOff: boolean } {
  const { speed, isVoiceOff } = useReactive(
    () => ({ speed: lessonPreferences.get("speed"), isVoiceOff: lessonPreferences.get("isVoiceOff") }),
    [],
    "narrationSettings",
  );
  const beats = isOn && slide ? beatsOf(lesson, slide, isFinished) : [];
  const name = `${slide && getLessonSlideKey(slide)}${JSON.stringify(beats)}`;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the name says when there are other words
  const clock = useMemo(() => new NarrationClock(beats, speed, undefined), [name]);
  useEffect(() => clock.setSpeed(speed), [clock, speed]);
  useEffect(() => {
    const { speak } = lessonVoice();
    const sound = () => ({ about: [source.zib] as const, volume: tutorVoice().volume() });
    clock.setVoice(speak && !isVoiceOff ? (text, options) => speak(text, { ...options, ...sound() }) : undefined);
  }, [clock, isVoiceOff, source]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with the clock, the slide is another one
  useEffect(() => {
    if (!isVoiceOff && !isKnown) return prepareVoice(textsAhead(lesson, slide, isFinished), [source.zib]);
  }, [clock, isVoiceOff]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once it is known the words need not stop
  useEffect(() => {
    if (isKnown) clock.finish();
    else clock.play();
    return () => clock.dispose();
  }, [clock]);
  return { clock, speed, isVoiceOff };
}

const TEXTS_OF_NEXT_SLIDE = 2;

/** The first one is asked for at once by the clock. */
function textsAhead(lesson: LessonInPlay["lesson"], slide: LessonSlide | undefined, isFinished: boolean): string[] {
  if (!slide) return [];
  const next = lesson.slides[lesson.slides.indexOf(slide) + 1];
  const later = next ? beatsOf(lesson, next, isFinished).slice(0, TEXTS_OF_NEXT_SLIDE) : [];
  return [...beatsOf(lesson, slide, isFinished).slice(1), ...later].map(({ say }) => say).filter((text) => text.trim());
}

/** One after the other, in the order in which they are heard. Answers a function that leaves out the rest. */
function prepareVoice(texts: readonly string[], about: AboutNotes): () => void {
  let isOver = false;
  void (async () => {
    for (const text of texts)
      if (!isOver)
        // It is made again when its turn comes.
        await lessonVoice()
          .prepare?.(text, about)
          .catch(() => {});
  })();
  return () => {
    isOver = true;
  };
}

/** What is being said, phrase by phrase: what was spoken is dark. */
export function NarrationBar({
  clock,
  speed,
  isVoiceOff,
}: {
  clock: NarrationClock;
  speed: number;
  isVoiceOff: boolean;
}): ReactElement {
  const { status, spoken } = useReactive(() => clock.state.get(), [clock], "NarrationBar");
  const phrase = clock.phrases.findLast(({ start }) => start <= spoken) ?? clock.phrases[0];
  const said = Math.max(0, spoken - (phrase?.start ?? 0));
  const characters = [...(phrase?.text ?? "")];
  const isPlaying = status === "playing";
  const Icon = isPlaying ? PauseThickerIcon : status === "done" ? ReplayIcon : PlayFilledIcon;
  const label = isPlaying ? translate("Pause") : status === "done" ? translate("Replay slide") : translate("Play");
  return (
    <>
      <button
        type="button"
        aria-label={label}
        title={label}
        disabled={clock.length === 0}
        data-test="Interactive Learn Play"
        onClick={() => (isPlaying ? clock.pause() : clock.play())}
        className="grid size-9 shrink-0 place-items-center rounded-full bg-(--content-accent) zq-clr-content-on-accent disabled:opacity-40 @max-lg:me-auto"
      >
        <Icon size={16} />
      </button>
      <div className="group relative h-16 min-w-0 flex-1 ps-4 @max-lg:order-first @max-lg:h-10 @max-lg:basis-full">
        <p className="flex h-full items-center text-base zq-clr-content-tertiary" data-test="Interactive Learn Caption">
          {status !== "done" && (
            <span className="truncate">
              <span className="zq-clr-content-primary">{characters.slice(0, said).join("")}</span>
              {characters.slice(said).join("")}
            </span>
          )}
        </p>
        {clock.length > 0 && (
          <div className="absolute inset-x-4 bottom-0 opacity-0 focus-within:opacity-100 group-hover:opacity-100">
            <VideoScrubBar
              small
              fraction={spoken / clock.length}
              seekableFraction={1}
              onScrub={(fraction) => clock.scrub(fraction)}
              onSeek={(fraction) => clock.release(fraction)}
            />
          </div>
        )}
      </div>
      {lessonVoice().speak && (
        <IconButton
          icon={isVoiceOff ? AudioMutedIcon : TextToSpeechIcon}
          label={isVoiceOff ? translate("Let the tutor speak") : translate("Mute the tutor")}
          onClick={() => lessonPreferences.set("isVoiceOff", !isVoiceOff)}
        />
      )}
      <Menu
        placement="top"
        options={speeds.map((value) => ({
          label: `${value}×`,
          isSelected: value === speed,
          action: () => lessonPreferences.set("speed", value),
        }))}
      >
        <Button kind="quiet" className="@max-lg:hidden" aria-label={translate("Speed")}>{`${speed}×`}</Button>
      </Menu>
    </>
  );
}
