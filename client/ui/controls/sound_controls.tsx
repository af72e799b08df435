/*
 * Offers a chip that picks a playback speed, a volume slider, and a mute button that shows this
 * slider in a popup. Speed, volume and muting belong to the caller; the one state kept here is
 * whether the popup is open. Changes pass through `trackClick` with the caller's `surface` on
 * their way to the callbacks. `VolumeButton` reuses `VolumeSlider` under its own component name,
 * so the two uses can be told apart.
 */
import { type ReactElement, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { AudioMutedIcon } from "../icons/icons.ts";
import { makeIcon } from "../icons/make_icon.tsx";
import { Menu } from "../popups/menu.tsx";
import { PopupTriggerKind, PopupWithTrigger } from "../popups/popup_with_trigger.tsx";
import { Button } from "./button.tsx";
import { Slider } from "./slider.tsx";

/* How fast and how loud something speaks. The caller keeps both, and names the place for the counts of clicks. */

/** From a little slower than a person speaks to as fast as one can follow. */
export const playbackSpeedOptions = Array.from({ length: 12 }, (_, index) => 0.75 + 0.25 * index);

/**
 * Serves both the chip and its menu, so that a speed reads the same in both.
 */
export const labelOfSpeed = (rate: number): string => translate("{{rate, number}}×", { rate });

interface SpeedChipProps {
  rate: number;
  onChange(rate: number): void;
  surface: string;
  className?: string;
  "data-test"?: string;
}

export function SpeedChip({ rate, onChange, surface, className = "", ...rest }: SpeedChipProps): ReactElement {
  // The speeds run from 0.75 to 3.5 in steps of 0.25. Binary fractions hold these exactly, so
  // `===` is enough to find the current one; a rate between the steps, such as 1.1, marks none.
  const options = playbackSpeedOptions.map((each) => ({
    label: labelOfSpeed(each),
    isSelected: each === rate,
    action: trackClick(surface, "SpeedChip", "Speaking speed", () => onChange(each)),
  }));
  return (
    <Menu options={[{ heading: translate("Playback speed") }, ...options]} placement="top">
      <Button
        kind="quiet"
        title={translate("Speaking speed")}
        aria-label={`${translate("Speaking speed")}: ${labelOfSpeed(rate)}`}
        className={`px-2! tabular-nums ${className}`}
        {...rest}
      >
        {labelOfSpeed(rate)}
      </Button>
    </Menu>
  );
}

/**
 * The body of the speaker and its first wave, shared by both icons; the loud one adds a second
 * wave.
 */
const SPEAKER =
  '<path d="M11 4.702a.7.7 0 0 0-1.203-.498L6.413 7.587A1.4 1.4 0 0 1 5.416 8H3a1 1 0 0 0-1 1v6a1 1 0 0 0 1 1h2.416a1.4 1.4 0 0 1 .997.413l3.383 3.384A.7.7 0 0 0 11 19.298z"/><path d="M15.5 9a4.5 4.5 0 0 1 0 6"/>';
const QuietIcon = makeIcon("uncolored/volume-quiet", SPEAKER);
const LoudIcon = makeIcon("uncolored/volume-loud", `${SPEAKER}<path d="M18.5 6a9 9 0 0 1 0 12"/>`);

/** From 0 to 1. */
export function iconOfVolume(volume: number) {
  // Exactly 0 gets the muted icon, 0.3 the quiet one, and 0.5 already the loud one.
  if (volume === 0) return AudioMutedIcon;
  return volume < 0.5 ? QuietIcon : LoudIcon;
}

interface VolumeSliderProps {
  surface: string;
  /** Under which its use is counted. */
  component?: string;
  /** From 0 to 1. */
  volume: number;
  onVolumeChange(volume: number): void;
  className?: string;
}

export function VolumeSlider({
  volume,
  onVolumeChange,
  surface,
  component = "VolumeSlider",
  className = "",
}: VolumeSliderProps): ReactElement {
  // Rounded because 100 * 0.55 comes out slightly above 55 in floating point.
  const percentage = Math.round(100 * volume);
  return (
    <div className={`flex items-center gap-3 ${className}`}>
      <Slider
        min={0}
        max={1}
        step={0.05}
        value={volume}
        onChange={trackClick(surface, component, "Volume", onVolumeChange)}
        aria-label={translate("Volume")}
        className="min-w-0 flex-1"
      />
      <span className="w-10 text-right text-sm tabular-nums">
        {translate("{{volume, number}}%", { volume: percentage })}
      </span>
    </div>
  );
}

/**
 * Leaves out `component`, because the button sets that name itself.
 */
interface VolumeButtonProps extends Omit<VolumeSliderProps, "component"> {
  isMuted?: boolean;
  onToggleMute(): void;
}

/** A press makes it silent. The slider comes with the pointer; a finger brings it with its first press. */
export function VolumeButton({ isMuted, onToggleMute, surface, volume, ...slider }: VolumeButtonProps): ReactElement {
  const [isOpen, setOpen] = useState(false);
  // A ref, since the kind of pointer matters to the next click but not to what is drawn. It is
  // empty until a pointer has been pressed, so a click from the keyboard before that toggles the
  // sound.
  const pointerType = useRef("");
  // Muting shows as 0 in the icon and the slider, while `volume` keeps its value for later.
  const shown = isMuted ? 0 : volume;
  const toggle = trackClick(surface, "VolumeButton", "Mute", onToggleMute);
  return (
    <PopupWithTrigger
      triggerKind={PopupTriggerKind.Hover}
      openDelay={0}
      placement="top"
      isOpen={isOpen}
      onOpen={() => setOpen(true)}
      onClose={() => setOpen(false)}
      renderContent={() => (
        <VolumeSlider {...slider} {...{ surface }} component="VolumeButton" volume={shown} className="w-52 px-3 py-2" />
      )}
    >
      {/* A tooltip would lie over the slider. */}
      <Button
        kind="quiet"
        startEnhancer={iconOfVolume(shown)}
        aria-label={isMuted ? translate("Unmute") : translate("Mute")}
        aria-pressed={!!isMuted}
        className="w-[30px] px-0!"
        onPointerDown={(event) => {
          // The press comes before the click, so the click handler below can read which kind of
          // pointer it was.
          pointerType.current = event.pointerType;
        }}
        onClick={() => {
          // A finger can't hover, so its first tap opens the slider and a tap while it is open
          // mutes. With a mouse, a click toggles the sound whether or not the popup is open.
          if (pointerType.current === "touch" && !isOpen) setOpen(true);
          else toggle();
        }}
      />
    </PopupWithTrigger>
  );
}
