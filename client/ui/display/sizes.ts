import { Env } from "#libs/shared/env.ts";

const IconSize = { XSMALL: 0, SMALL: 1, DEFAULT: 2, LARGE: 3 } as const;
export type IconSize = (typeof IconSize)[keyof typeof IconSize];

const Orientation = { VERTICAL: 0, HORIZONTAL: 1 } as const;
export type Orientation = (typeof Orientation)[keyof typeof Orientation];

/** For what stands at the upper right of its container, clear of a rounded corner. */
export const cornerOffsetClasses = "top-[26px] right-[17px]";

/** In pixels. Cards are larger on what is held in the hand, unless they stand within other text. */
export function getQueueFontSize(isInline: boolean): number {
  if (isInline) return 16;
  return Env.mobile.mode.isPhone ? 24 : Env.mobile.mode.isTablet ? 18 : 16;
}
