/*
 * Draws the thin lines that set content apart: across, down, or on both sides of a translated
 * "or".
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";

export function HorizontalDivider({ className = "my-1" }: { className?: string }): ReactElement {
  return <hr className={`zq-divider w-full border-t ${className}`} />;
}

export function VerticalDivider({ className = "my-1" }: { className?: string }): ReactElement {
  // Its height comes from `self-stretch`, so it needs a parent that lays its children out in a
  // row, such as a flex one.
  return <div aria-hidden className={`zq-divider w-px shrink-0 self-stretch bg-(--border) ${className}`} />;
}

/** Between two ways to reach the same thing. */
export function LabeledDivider(): ReactElement {
  return (
    <div className="flex w-full items-center gap-2 text-ui zq-clr-content-tertiary">
      <span className="h-px flex-1 bg-(--border)" />
      {translate("or", {}, "cff34e2e")}
      <span className="h-px flex-1 bg-(--border)" />
    </div>
  );
}
