import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";

const sizesByName = { small: 14, medium: 20, large: 32 } as const;

export interface SpinnerProps {
  size?: number | keyof typeof sizesByName;
  className?: string;
}

/** Turns in the colour of the text around it; it stands wherever an icon may stand. */
export function Spinner({ size = "medium", className = "" }: SpinnerProps): ReactElement {
  const pixels = typeof size === "number" ? size : sizesByName[size];
  return (
    <svg
      aria-hidden
      width={pixels}
      height={pixels}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2.5}
      className={`shrink-0 animate-spin ${className}`}
    >
      <circle cx="12" cy="12" r="9" opacity={0.2} />
      <path d="M12 3a9 9 0 0 1 9 9" strokeLinecap="round" />
    </svg>
  );
}

/**
 * Fills the space that it is given, as the placeholder of what is still loading. It shows after a moment, so that what
 * comes quickly doesn't flicker.
 */
export function CenteredSpinner({ label = translate("Loading…") }: { label?: string }): ReactElement {
  return (
    <div
      role="status"
      aria-label={label}
      className="flex h-full w-full items-center justify-center py-8 zq-clr-content-tertiary"
    >
      <Spinner className="[animation:spin_900ms_linear_infinite,appear_120ms_ease-out_200ms_backwards]" />
    </div>
  );
}
