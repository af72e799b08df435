import type { ReactElement } from "react";
import { formatRecordingClock } from "#client/runtime/clocks.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Slider } from "#client/ui/controls/slider.tsx";
import { After15sIcon, Before15sIcon, PauseThickerIcon, PlayFilledIcon } from "#client/ui/icons/icons.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { PlaybackSpeedControl } from "../player/playback_speed.tsx";

const SKIP_SECONDS = 15;

/** At the foot of a recording. */
export function PlaybackBar({ player }: { player: AudioPlayerController }): ReactElement {
  const { currentTime, isPlaying, loaded, playbackRate } = player.useStateHook();
  const total = player.getTotalDurationSeconds();
  const PlayIcon = isPlaying ? PauseThickerIcon : PlayFilledIcon;
  return (
    <div className="@container flex h-16 shrink-0 items-center gap-1 border-t zq-clr-border pr-3 pl-4 text-ui">
      <IconButton
        icon={Before15sIcon}
        label={translate("Back 15 seconds")}
        disabled={!loaded}
        onClick={() => void player.goBackwardSeconds(SKIP_SECONDS)}
      />
      <button
        type="button"
        aria-label={isPlaying ? translate("Pause") : translate("Play")}
        disabled={!loaded}
        onClick={() => (isPlaying ? player.pause() : void player.play())}
        className="grid size-9 shrink-0 place-items-center rounded-full bg-(--content-accent) zq-clr-content-on-accent disabled:opacity-50"
      >
        <PlayIcon size={16} className="[&_*]:fill-current" />
      </button>
      <IconButton
        icon={After15sIcon}
        label={translate("Forward 15 seconds")}
        disabled={!loaded}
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
