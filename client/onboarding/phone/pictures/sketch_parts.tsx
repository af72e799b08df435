import type { CSSProperties, ReactElement, ReactNode } from "react";
import { PlusIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

/*
 * What the pictures of the application are put together from. Their colours are those of the theme, so they stand in the dark as
 * well. Their words belong to the picture, which is read out by its own name.
 */

export type Hue = "blue" | "green" | "yellow" | "orange" | "red" | "purple" | "gray";

export function tint(hue: Hue, percent: number): string {
  return `color-mix(in srgb, var(--hue-${hue}) ${percent}%, var(--background-primary))`;
}

interface BoxProps {
  children?: ReactNode;
  className?: string;
  style?: CSSProperties;
}

/** The ground on which a picture stands. */
export function Stage({ children, className = "", hue = "blue" }: BoxProps & { hue?: Hue }): ReactElement {
  return (
    <div
      className={`relative flex w-full flex-col gap-3 overflow-hidden rounded-[24px] p-5 ${className}`}
      style={{ background: `linear-gradient(165deg, ${tint(hue, 20)}, ${tint(hue, 7)})` }}
    >
      {children}
    </div>
  );
}

export function Paper({ children, className = "", style }: BoxProps): ReactElement {
  return (
    <div className={`rounded-md border zq-clr-background-elevated shadow-10 ${className}`} style={style}>
      {children}
    </div>
  );
}

/** Text that is too small to be read. */
export function TextBar({ width }: { width: string }): ReactElement {
  return <div className="h-[7px] rounded-full bg-(--border-strong) opacity-60" style={{ width }} />;
}

export function OutlineLine({ children, depth = 0 }: { children: ReactNode; depth?: number }): ReactElement {
  return (
    <div className="flex items-baseline gap-2.5 text-md" style={{ paddingInlineStart: depth * 20 }}>
      <span className="size-[6px] shrink-0 -translate-y-[2px] rounded-full bg-(--content-tertiary)" />
      <span>{children}</span>
    </div>
  );
}

export function Badge({ hue, icon: BadgeIcon, size = 40 }: { hue: Hue; icon: Icon; size?: number }): ReactElement {
  return (
    <span
      className="grid shrink-0 place-items-center rounded-md"
      style={{ width: size, height: size, background: tint(hue, 14), color: `var(--hue-${hue})` }}
    >
      <BadgeIcon size={size * 0.55} />
    </span>
  );
}

/** A question above its answer. */
export function CardSketch({
  answer,
  className = "",
  question,
}: {
  answer: string;
  className?: string;
  question: string;
}) {
  return (
    <Paper className={`flex flex-col gap-2 px-4 py-3 text-md ${className}`}>
      <span className="font-semibold">{question}</span>
      <span className="border-t pt-2 zq-clr-content-secondary">{answer}</span>
    </Paper>
  );
}

export function Words({ children }: { children: ReactNode }): ReactElement {
  return <p className="text-ui leading-5 zq-clr-content-secondary">{children}</p>;
}

export function RoundPlus({ size = 48 }: { size?: number }): ReactElement {
  return (
    <span
      className="grid shrink-0 place-items-center rounded-full bg-(--content-accent) zq-clr-content-on-accent shadow-50"
      style={{ width: size, height: size }}
    >
      <PlusIcon size={size / 2} />
    </span>
  );
}
