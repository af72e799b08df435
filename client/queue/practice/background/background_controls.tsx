/*
 * Controls that a parent drives: a text field for a hex colour, a round arrow button, and a handle
 * that is dragged over the preview. The field and the handle don't own the value they edit: it
 * comes in by props, changes go out through a callback, and the new value shows once the parent
 * renders again. Only the raw text of the field is kept here, so that a half-typed colour isn't
 * rewritten. Places are percentages, so they hold at whatever size the preview has.
 */
import { type KeyboardEvent, type PointerEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ArrowLeftIcon, ArrowRightIcon } from "#client/ui/icons/icons.ts";
import { colorOfTyping } from "./background_input.ts";

interface BackgroundColorFieldProps {
  label: string;
  color: string;
  /** The picker below belongs to it. */
  active: boolean;
  onFocus(): void;
  onChange(color: string): void;
}

/** Keeps what is typed as it is until the field is left. */
export function BackgroundColorField(props: BackgroundColorFieldProps): ReactElement {
  const { active, color, label, onChange, onFocus } = props;
  // The text together with the colour that was current for it. It stops counting as soon as the
  // color prop is another one.
  const [typing, setTyping] = useState<{ text: string; color: string }>();
  const type = (text: string) => {
    const typed = colorOfTyping(text);
    // An unfinished "#12" gives no colour and is stored with the present one, so it stays in the
    // field. "#00FF00" typed over "#ff0000" is stored with "#00ff00" and reported.
    setTyping({ text, color: typed ?? color });
    if (typed && typed !== color) onChange(typed);
  };
  // Another colour that comes from elsewhere takes the place of the typed one.
  const text = typing?.color === color ? typing.text : color.toUpperCase();
  return (
    <label
      className={`flex min-w-0 flex-1 items-center gap-2 rounded-sm border px-2 py-1 ${active ? "zq-clr-border-accent" : "zq-clr-border-strong"}`}
      onMouseDown={onFocus}
    >
      <span className="size-5 shrink-0 rounded-full border" style={{ background: color }} />
      <span className="min-w-0">
        <span className="block text-xs zq-clr-content-tertiary">{label}</span>
        <input
          value={text}
          spellCheck={false}
          className="w-full bg-transparent text-ui outline-none"
          onFocus={onFocus}
          onChange={(event) => type(event.target.value)}
          onBlur={() => setTyping(undefined)}
        />
      </span>
    </label>
  );
}

interface BackgroundPreviewNavButtonProps {
  direction: "next" | "previous";
  onClick(): void;
}

export function BackgroundPreviewNavButton({ direction, onClick }: BackgroundPreviewNavButtonProps): ReactElement {
  // Arrow needs its capital: JSX would take a lower-case name for an HTML tag.
  const [Arrow, label] =
    direction === "next"
      ? [ArrowRightIcon, translate("Next card preview")]
      : [ArrowLeftIcon, translate("Previous card preview")];
  return (
    <button
      type="button"
      aria-label={label}
      className="grid size-7 place-items-center rounded-full border zq-clr-background-elevated zq-clr-content-secondary"
      onClick={onClick}
    >
      <Arrow size={16} />
    </button>
  );
}

/** In percent of the preview. */
export interface HandlePlace {
  x: number;
  y: number;
}

interface GradientHandleProps {
  at: HandlePlace;
  color: string;
  small?: boolean;
  label: string;
  onMove(to: HandlePlace): void;
}

const KEY_STEP = 2;
const steps: Record<string, HandlePlace | undefined> = {
  ArrowLeft: { x: -KEY_STEP, y: 0 },
  ArrowRight: { x: KEY_STEP, y: 0 },
  ArrowUp: { x: 0, y: -KEY_STEP },
  ArrowDown: { x: 0, y: KEY_STEP },
};

/** Goes where the pointer takes it within the element that it stands in. */
export function GradientHandle({ at, color, label, onMove, small }: GradientHandleProps): ReactElement {
  const follow = ({ clientX, clientY, currentTarget, pointerId }: PointerEvent<HTMLButtonElement>) => {
    // Moves also arrive while the pointer merely hovers. The capture taken on pointer down tells a
    // drag from that, and keeps the moves coming when the pointer leaves the button.
    if (!currentTarget.hasPointerCapture(pointerId)) return;
    const { height, left, top, width } = currentTarget.offsetParent!.getBoundingClientRect();
    // In an element 400 px wide that starts at 100, a pointer at 300 gives 50.
    onMove({ x: within(((clientX - left) / width) * 100), y: within(((clientY - top) / height) * 100) });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = steps[event.key];
    // Other keys, such as Tab, keep what they do in the browser.
    if (!step) return;
    event.preventDefault();
    onMove({ x: within(at.x + step.x), y: within(at.y + step.y) });
  };
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      style={{ left: `calc(${at.x}% - 18px)`, top: `calc(${at.y}% - 18px)` }}
      className="absolute grid size-9 cursor-grab touch-none place-items-center rounded-full active:cursor-grabbing"
      onPointerDown={({ currentTarget, pointerId }) => currentTarget.setPointerCapture(pointerId)}
      onPointerMove={follow}
      onKeyDown={onKeyDown}
    >
      <span
        style={{ background: color }}
        className={`rounded-full border-2 border-white shadow-20 ${small ? "size-3.5" : "size-[18px]"}`}
      />
    </button>
  );
}

/**
 * Keeps a place inside the preview, to a tenth of a percent: 104 becomes 100, 33.333 becomes 33.3.
 */
const within = (percent: number): number => Math.round(Math.min(100, Math.max(0, percent)) * 10) / 10;
