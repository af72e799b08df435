/*
 * Draws the controls of a player that is handed in, and keeps no state of its own. Time, speed and
 * whether it plays come from `useStateHook`, each control calls the player, and the change comes
 * back through the hook. Skip buttons, play button and slider are off until something is loaded.
 */
import type { CSSProperties, ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Slider } from "#client/ui/controls/slider.tsx";
import { After15sIcon, Before15sIcon } from "#client/ui/icons/icons.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { PlaybackSpeedControl } from "../player/playback_speed.tsx";

/**
 * The labels and icons of both buttons say 15 themselves, so they have to change along with this.
 */
const SKIP_SECONDS = 15;
/** A tenth of a second, as when it is dragged, would be no step for a key. */
const secondsByKey: Partial<Record<string, number>> = { ArrowLeft: -5, ArrowDown: -5, ArrowRight: 5, ArrowUp: 5 };
/**
 * A pressed button shrinks for a moment, but not for those who want less motion.
 */
const SKIP_LOOK = "transition-transform duration-150 active:scale-[0.84] motion-reduce:transform-none";

/** At the foot of a recording. */
export function PlaybackBar({ player }: { player: AudioPlayerController }): ReactElement {
  const { currentTime, isPlaying, loaded, playbackRate } = player.useStateHook();
  // Read anew at each render, as it is no part of the hook's state. The slider gets at least 0.1
  // as its end, so that its range is not empty when the total is 0.
  const total = player.getTotalDurationSeconds();
  return (
    <div className="@container flex h-16 shrink-0 items-center gap-1 border-t zq-clr-border pr-3 pl-4 text-ui">
      <IconButton
        icon={Before15sIcon}
        label={translate("Back 15 seconds")}
        disabled={!loaded}
        className={SKIP_LOOK}
        onClick={() => void player.goBackwardSeconds(SKIP_SECONDS)}
      />
      <button
        type="button"
        data-play=""
        aria-label={isPlaying ? translate("Pause") : translate("Play")}
        disabled={!loaded}
        onClick={() => (isPlaying ? player.pause() : void player.play())}
        className="grid size-9 shrink-0 place-items-center rounded-full bg-(--content-accent) zq-clr-content-on-accent disabled:opacity-50"
      >
        <PlayOrPause isPlaying={isPlaying} />
      </button>
      <IconButton
        icon={After15sIcon}
        label={translate("Forward 15 seconds")}
        disabled={!loaded}
        className={SKIP_LOOK}
        onClick={() => void player.goForwardSeconds(SKIP_SECONDS)}
      />
      <time className="mx-2 text-xs tabular-nums zq-clr-content-tertiary">{formatRecordingClock(currentTime)}</time>
      <Slider
        min={0}
        max={Math.max(total, 0.1)}
        step={0.1}
        value={currentTime}
        disabled={!loaded}
        onChange={(seconds) => void player.seekTo(seconds, true)}
        onKeyDown={(event) => {
          // ArrowLeft gives -5, and going forward by -5 seconds is going back by 5. A key without
          // an entry returns before `preventDefault`, so the slider deals with it as usual; for
          // the arrows its own step of 0.1 is held back.
          const seconds = secondsByKey[event.key];
          if (!seconds) return;
          event.preventDefault();
          void player.goForwardSeconds(seconds);
        }}
        aria-label={translate("Position")}
        className="min-w-0 flex-1"
      />
      <time className="mx-2 hidden text-xs tabular-nums zq-clr-content-tertiary @md:inline">
        {formatRecordingClock(total)}
      </time>
      <PlaybackSpeedControl speed={playbackRate} handleSpeedChange={(rate) => player.setPlaybackRate(rate)} />
    </div>
  );
}

/** Both signs have two halves, which turn into those of the other. */
const halves = {
  playing: ["M6 5L10 5L10 19L6 19Z", "M14 5L18 5L18 19L14 19Z"],
  paused: ["M6 5L12 8L12 16L6 19Z", "M12 8L20 12L20 12L12 16Z"],
};

/**
 * A browser can blend two paths only if their commands match, so each half is one M, three L and a
 * Z in both states. That is why the tip of the triangle, 20 12, stands there twice: its half needs
 * four points as well.
 */
function PlayOrPause({ isPlaying }: { isPlaying: boolean }): ReactElement {
  return (
    <svg width={20} height={20} viewBox="0 0 24 24" fill="currentColor" aria-hidden>
      {halves[isPlaying ? "playing" : "paused"].map((half, i) => (
        <path
          // biome-ignore lint/suspicious/noArrayIndexKey: each half stays the same element
          key={i}
          className="transition-[d] duration-[180ms] ease-in-out motion-reduce:transition-none"
          style={{ d: `path("${half}")` } as CSSProperties}
        />
      ))}
    </svg>
  );
}
