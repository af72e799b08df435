const hues = ["blue", "green", "yellow", "orange", "red", "purple"];
const shades = [0, 5, 10, 15, 20, 30, 40, 50, 60, 70, 80, 90, 100];

/** The shade that is the theme's hue itself. */
const PURE = 60;
const GROUND = "var(--background-primary)";
const INK = "var(--content-primary)";

const mix = (color: string, percent: number, rest: string) =>
  `color-mix(in oklab, ${color} ${Math.round(percent)}%, ${rest})`;

/**
 * Colours that data names, such as "purple70": the higher the number, the further from the page's ground. They are mixed from
 * the roles, so they follow the theme. Screens name roles.
 */
const ColorPalette: ReadonlyMap<string, string> = new Map(
  shades.flatMap((shade) => [
    [`gray${shade}`, mix(INK, Math.max(2, shade), GROUND)] as const,
    ...hues.map((hue) => {
      const pure = `var(--hue-${hue})`;
      const color =
        shade <= PURE ? mix(pure, Math.max(5, (shade / PURE) * 100), GROUND) : mix(INK, (shade - PURE) * 2, pure);
      return [`${hue}${shade}`, color] as const;
    }),
  ]),
);

/** A name that the palette lacks is taken for a colour of CSS. */
export function resolveColor(name?: string, fallback?: string): string {
  const chosen = name || fallback || "gray100";
  return ColorPalette.get(chosen) ?? chosen;
}
