import { type ReactElement, useLayoutEffect, useMemo, useRef } from "react";
import { markDarkGround } from "./figure_parts.ts";
import { type SafeSvgOptions, toSafeSvg } from "./safe_svg.ts";

/** A drawing of a model, as wide as its place allows. Nothing for what is no drawing. In the dark its colours turn light, unless it is dark itself. */
export function SafeSvgView({
  markup,
  label,
  className = "",
  ...options
}: SafeSvgOptions & { markup: string; label?: string; className?: string }): ReactElement | null {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the other options don't change while it is shown
  const svg = useMemo(() => toSafeSvg(markup, options), [markup]);
  const place = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each drawing is measured once, when it is there
  useLayoutEffect(() => {
    if (place.current) markDarkGround(place.current);
  }, [svg]);
  if (!svg) return null;
  return (
    <div
      ref={place}
      role="img"
      aria-label={label}
      className={`[&>svg]:mx-auto [&>svg]:h-auto [&>svg]:max-h-[inherit] [&>svg]:max-w-full dark:[&>svg:not([data-is-dark])]:hue-rotate-180 dark:[&>svg:not([data-is-dark])]:invert-90 ${className}`}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: cleaned by the one door for such drawings
      dangerouslySetInnerHTML={{ __html: svg }}
    />
  );
}
