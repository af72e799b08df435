/*
 * Draws thin lines as borders, between blocks, between items of a row, or on both sides of a
 * translated word.
 */
import type { ComponentProps, ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";

/** `className` takes the place of its margins. */
export function HorizontalDivider({
  className = "my-1",
  colorClassName = "",
  ...rest
}: ComponentProps<"hr"> & { colorClassName?: string }): ReactElement {
  return <hr className={`zq-divider w-full border-t ${colorClassName} ${className}`} {...rest} />;
}

export function VerticalDivider({ className = "my-1", ...rest }: ComponentProps<"div">): ReactElement {
  // Its height comes from `self-stretch`, so it needs a flex row around it. `rest` comes last and
  // can override `aria-hidden`.
  return <div aria-hidden className={`zq-divider shrink-0 self-stretch border-l ${className}`} {...rest} />;
}

/** Between two ways to reach the same thing. */
export function LabeledDivider({ dashClassName = "" }: { dashClassName?: string }): ReactElement {
  // One element may stand in two places, since React elements are only descriptions.
  const dash = <span className={`flex-1 border-t ${dashClassName}`} />;
  return (
    <div className="flex w-full items-center gap-2 text-ui zq-clr-content-tertiary">
      {dash}
      {translate("or", {}, "cff34e2e")}
      {dash}
    </div>
  );
}
