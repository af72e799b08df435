/*
 * Renders a button with the current playback speed and a popup that changes it by steps, slider or
 * reset. The component keeps no speed of its own: a control computes the next value, `change`
 * rounds and limits it, and the caller's handler receives it. The display moves only when the
 * caller passes the new value back as `speed`.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Slider } from "#client/ui/controls/slider.tsx";
import { MinusIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";

/**
 * Lower limit for the minus button, the slider, the ticks and the rounding alike, so they agree on
 * where the range begins.
 */
const MIN_SPEED = 0.5;
/**
 * What one press on minus or plus changes. From 2.9, plus asks for 3.15, which becomes 3 under the
 * default limit.
 */
const SPEED_STEP = 0.25;
/**
 * Distance between the labels under the slider. It does not restrict which speeds can be set.
 */
const TICK_STEP = 0.5;

/** As it can be set: in hundredths, and neither too slow nor too fast. */
export const settableSpeed = (speed: number, maxSpeed = 3): number =>
  Math.min(Math.max(Math.round(speed * 100) / 100, MIN_SPEED), maxSpeed);

interface PlaybackSpeedControlProps {
  /** 1 is the speed at which it was spoken. */
  speed: number;
  handleSpeedChange(speed: number): void;
  /**
   * Upper limit of the slider, the plus button and the ticks, 3 if left out.
   */
  maxSpeed?: number;
  onOpen?(): void;
  /**
   * Moves the label within the trigger button. The popup itself opens at `top-end` either way.
   */
  justifySide?: "start" | "end";
}

/** Shows how fast something plays, and opens what changes it. Whoever plays keeps the speed. */
export function PlaybackSpeedControl({
  speed,
  handleSpeedChange,
  maxSpeed = 3,
  onOpen,
  justifySide = "start",
}: PlaybackSpeedControlProps): ReactElement {
  // Reset, both buttons and the slider report through here, so the handler gets values that are
  // already rounded and limited.
  const change = (next: number) => handleSpeedChange(settableSpeed(next, maxSpeed));
  return (
    <PopupWithTrigger
      placement="top-end"
      onOpen={onOpen}
      renderContent={({ close }) => (
        <div className="w-[328px] max-w-[92vw] p-4">
          <div className="flex items-center justify-between">
            <h2 className="font-semibold text-md">{translate("Playback Speed")}</h2>
            <Button kind="quiet" size="small" onClick={() => change(1)}>
              {translate("Reset")}
            </Button>
          </div>
          <p className="my-3 text-center font-semibold text-2xl tabular-nums">{labelOf(speed)}</p>
          <div className="flex items-center gap-3">
            <IconButton
              icon={MinusIcon}
              label={translate("Decrease playback speed")}
              disabled={speed <= MIN_SPEED}
              onClick={() => change(speed - SPEED_STEP)}
            />
            <Slider
              min={MIN_SPEED}
              max={maxSpeed}
              step={0.05}
              value={speed}
              onChange={change}
              aria-label={translate("Playback Speed")}
              className="min-w-0 flex-1"
            />
            <IconButton
              icon={PlusIcon}
              label={translate("Increase playback speed")}
              disabled={speed >= maxSpeed}
              onClick={() => change(speed + SPEED_STEP)}
            />
          </div>
          <div className="mx-[42px] mt-2 flex justify-between text-xs zq-clr-content-tertiary" aria-hidden>
            {speedTicks(maxSpeed).map((tick) => (
              <span key={tick} className="w-4 text-center">
                {labelOf(tick)}
              </span>
            ))}
          </div>
          <Button kind="primary" size="large" className="mt-4 w-full" onClick={close}>
            {translate("Done")}
          </Button>
        </div>
      )}
    >
      <Button
        kind="quiet"
        title={translate("Playback Speed ({{speed, number}}x)", { speed })}
        className={`min-w-9 px-2! tabular-nums ${justifySide === "end" ? "justify-end!" : ""}`}
      >
        {labelOf(speed)}
      </Button>
    </PopupWithTrigger>
  );
}

const labelOf = (rate: number) => translate("{{rate, number}}×", { rate });

function speedTicks(maxSpeed: number): number[] {
  // The added 1 counts the tick at the minimum itself: a limit of 3 gives floor(2.5 / 0.5) + 1 = 6
  // ticks, from 0.5 to 3. With a limit of 2.25 there are 4, and the last one stands at 2.
  const count = Math.floor((maxSpeed - MIN_SPEED) / TICK_STEP) + 1;
  return Array.from({ length: count }, (_, index) => MIN_SPEED + index * TICK_STEP);
}
