/*
 * Draws the cards with which a question in onboarding is answered. Three exported variants choose
 * the colours and the shape of the mark, and one shared button does the rest. No card keeps state:
 * `isSelected` comes in and `onPress` goes out, so whether one or several can be selected is
 * decided by the parent.
 */
import type { ReactElement } from "react";
import { CheckMark } from "#client/ui/controls/checkbox.tsx";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { type Hue, tint } from "../pictures/sketch_parts.tsx";

export interface OptionCardProps {
  title: string;
  description?: string;
  icon: Icon;
  isSelected: boolean;
  onPress(): void;
  "data-test"?: string;
}

/** One of several, with a colour of its own. */
export function ImageOptionCard({ hue, ...card }: OptionCardProps & { hue: Hue }): ReactElement {
  // The hue colours the icon and its ground, and neither changes with selection. The border and
  // the mark alone show it here.
  return <OptionCard {...card} ground={tint(hue, 16)} color={`var(--hue-${hue})`} />;
}

/** Any number of them can be selected. */
export function CheckboxOptionCard(card: OptionCardProps): ReactElement {
  // The ground grows stronger when selected, from 12 to 32. `isSquare` gives the box with a check
  // mark in place of a circle with a dot.
  return <OptionCard {...card} ground={tint("blue", card.isSelected ? 32 : 12)} isSquare />;
}

export function RadioOptionCard(card: OptionCardProps): ReactElement {
  return <OptionCard {...card} ground={tint("blue", card.isSelected ? 32 : 12)} />;
}

/**
 * What the variants settle and callers do not see. Without a `color`, the icon takes the accent
 * colour.
 */
interface CommonCardProps extends OptionCardProps {
  ground: string;
  color?: string;
  isSquare?: boolean;
}

function OptionCard({
  color,
  description,
  ground,
  icon: OptionIcon,
  isSelected,
  isSquare,
  onPress,
  title,
  ...rest
}: CommonCardProps) {
  // `rest` carries `data-test` to the button. It is spread last, so any further prop that is not
  // taken out above would reach the DOM and could override an attribute.
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onPress}
      className={`flex min-h-[74px] w-full items-center gap-3 overflow-hidden rounded-lg border ps-4 text-start transition-colors ${isSelected ? "zq-clr-border-accent outline-1 outline-(--border-accent)" : "zq-clr-border-strong"}`}
      {...rest}
    >
      <span
        className={`grid size-5 shrink-0 place-items-center border-[1.5px] zq-clr-content-on-accent ${isSquare ? "rounded-[6px]" : "rounded-full"} ${isSelected ? "border-transparent bg-(--content-accent)" : "border-(--border-control)"}`}
      >
        {isSelected && (isSquare ? <CheckMark /> : <span className="size-2 rounded-full bg-(--content-on-accent)" />)}
      </span>
      <span className="min-w-0 flex-1 py-2">
        <span className="block font-medium text-base leading-5">{title}</span>
        {description && <span className="mt-0.5 block text-sm zq-clr-content-secondary">{description}</span>}
      </span>
      <span
        className="grid h-[74px] w-[82px] shrink-0 place-items-center self-stretch"
        style={{ background: ground, color: color ?? "var(--content-accent)" }}
      >
        <OptionIcon size={36} strokeWidth={1.5} />
      </span>
    </button>
  );
}
