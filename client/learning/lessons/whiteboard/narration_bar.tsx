/*
 * Plays the narration of a slide and draws its controls. `useNarration` keeps a clock for the
 * present slide, replaces it when another script has to be taken, and hands it speed, volume and
 * voice before starting it. The clock holds the place in the text; the bar reads it and passes
 * presses and scrubbing back. Speed and mute go a longer way: the bar writes them to the
 * preferences, and they return to the clock through the hook.
 */
import { dequal } from "dequal";
import { type ReactElement, useEffect, useRef, useState } from "react";
import { tutorVoice } from "#client/ai_agent/needs.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { VideoScrubBar } from "#client/ui/controls/scrub_bar.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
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
import { getLessonSlideVisualStatus } from "../player/lesson_flow.ts";
import type { LessonInPlay } from "../player/lesson_in_play.tsx";
import { lessonPreferences } from "../player/lesson_settings.ts";
import { takeScript } from "./narration.ts";
import { NarrationClock, type NarrationState } from "./narration_clock.ts";
import { beatsOf } from "./stops.ts";

const speeds = [0.75, 1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/** The tutor's words on a slide. They begin by themselves; on one that the student has seen before, with a press. */
export function useNarration(
  { isFinished, lesson, source }: LessonInPlay,
  slide: LessonSlide | undefined,
  { isOn, isKnown }: { isOn: boolean; isKnown: boolean },
): { clock: NarrationClock; speed: number; isVoiceOff: boolean } {
  const { speed, isVoiceOff, volume } = useReactive(
    () => ({
      speed: lessonPreferences.get("speed"),
      isVoiceOff: lessonPreferences.get("isVoiceOff"),
      volume: tutorVoice().volume(),
    }),
    [],
    "narrationSettings",
  );
  const isWritten =
    slide !== undefined &&
    getLessonSlideVisualStatus(slide, lesson.figureRequestsByBlockId, { mainVisualsSettled: isFinished }) !== "writing";
  // Until the slide is written there are no beats, and a clock of length 0 does not play. When
  // they come, nothing has been spoken yet, so `takeScript` answers “begin”.
  const beats = isOn && isWritten ? beatsOf(lesson, slide, isFinished) : [];
  const isAskedFor = (lesson.requestedVideoScriptsBySlideId[slide?.blockId ?? ""]?.beats.length ?? 0) > 0;
  const { clock, place, isReplayed } = useClock(
    isOn && slide ? getLessonSlideKey(slide) : undefined,
    beats,
    isAskedFor,
  );
  // A new clock has speed 1, volume 1 and no voice. Effects run in the order written, so it has
  // its settings by the time the last one plays it.
  useEffect(() => clock.setSpeed(speed), [clock, speed]);
  useEffect(() => clock.setVolume(volume), [clock, volume]);
  useEffect(() => {
    const { speak } = lessonVoice();
    const about = [source.zib] as const;
    // `setVoice` tells voices apart by identity, and this function is new on each run: a run in
    // the middle of a beat stops the voice and says the rest anew.
    clock.setVoice(speak && !isVoiceOff ? (text, options) => speak(text, { ...options, about }) : undefined);
  }, [clock, isVoiceOff, source]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with the clock, the slide is another one
  useEffect(() => {
    // The function returned is the cleanup, so another clock or a muted voice ends this
    // preparation.
    if (isOn && !isVoiceOff && !isKnown) return prepareVoice(textsAhead(lesson, slide, isFinished), [source.zib]);
  }, [clock, isOn, isVoiceOff]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once it is known the words need not stop
  useEffect(() => {
    // There is a place only after “go on”. The new clock is put there, moved back to the beginning
    // of a word. It then stays still if the old one was paused, finishes if that was over on a
    // known slide, and plays otherwise.
    if (place) clock.seek(place.spoken);
    // More may come of a slide to which the student has gone back: that is silent too.
    if (isKnown && !isReplayed && (!place || place.status === "done")) clock.finish();
    else if (place?.status !== "paused") clock.play();
    // Without this a replaced clock would tick and speak on beside the new one.
    return () => clock.dispose();
  }, [clock]);
  return { clock, speed, isVoiceOff };
}

interface Narration {
  name: string | undefined;
  clock: NarrationClock;
  /** Where it goes on from the one before it. */
  place?: NarrationState;
  /**
   * Lets the words be heard even on a slide that is already known.
   */
  isReplayed?: boolean;
}

/** One for each slide, and another one only where `takeScript` wants that. */
function useClock(name: string | undefined, beats: NarrationClock["beats"], isAskedFor: boolean): Narration {
  const [, drawAnew] = useState(0);
  const latest = useLatestRef(beats);
  // Replaced while drawing, so that the caller gets the new clock in the same pass and its effects
  // run for that one.
  const narration = useRef<Narration>(undefined);
  const before = narration.current;
  const heard = before?.clock.state.getNonReactive();
  // Compared with the clock's own beats, not with those of the last draw: after “stay”, a
  // differing script is weighed again each time and can still be taken once it is asked for.
  const change =
    before?.name === name && before && heard
      ? takeScript(before.clock.beats, beats, { hasBegun: heard.spoken > 0, isAskedFor })
      : "begin";
  if (!before || change !== "stay") {
    const place = change === "go on" ? heard : undefined;
    // Written anew at the student's wish, it speaks also on a slide that they have read.
    const isReplayed = change === "begin" && before?.name === name && isAskedFor;
    narration.current = { name, clock: new NarrationClock(beats, 1, undefined), place, isReplayed };
  }
  const { clock } = narration.current!;
  // `play` calls this when all has been said. False lets the clock rewind itself; true means that
  // a newer script has got its own clock, which the effects then start.
  clock.onReplay = () => {
    if (dequal(latest.current, clock.beats)) return false;
    narration.current = { name, clock: new NarrationClock(latest.current, 1, undefined), isReplayed: true };
    // A changed ref does not draw by itself.
    drawAnew((count) => count + 1);
    return true;
  };
  return narration.current!;
}

const TEXTS_OF_NEXT_SLIDE = 2;

/** The first one is asked for at once by the clock. */
function textsAhead(lesson: LessonInPlay["lesson"], slide: LessonSlide | undefined, isFinished: boolean): string[] {
  if (!slide) return [];
  const next = lesson.slides[lesson.slides.indexOf(slide) + 1];
  const later = next ? beatsOf(lesson, next, isFinished).slice(0, TEXTS_OF_NEXT_SLIDE) : [];
  // Blank texts are left out, as the clock does not give them to the voice either. With four beats
  // here and two or more on the next slide, 3 + 2 texts remain.
  return [...beatsOf(lesson, slide, isFinished).slice(1), ...later].map(({ say }) => say).filter((text) => text.trim());
}

/** One after the other, in the order in which they are heard. Answers a function that leaves out the rest. */
function prepareVoice(texts: readonly string[], about: AboutNotes): () => void {
  // Looked at before each text: one under way runs to its end, and later ones are not begun. A
  // failure is swallowed, so the next text still gets its turn.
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
  // Between two phrases the earlier one stays until the next begins. The first one also serves
  // before its own start, which is above 0 when the text begins with blanks.
  const phrase = clock.phrases.findLast(({ start }) => start <= spoken) ?? clock.phrases[0];
  // With 17 characters spoken and a phrase that starts at 12, the first 5 are dark.
  const said = Math.max(0, spoken - (phrase?.start ?? 0));
  // Split into whole characters, the unit of `spoken`; slicing the string could cut an emoji in
  // two.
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
