/*
 * Draws one large folder, two small faded ones, a card at each and a dashed curve, all in colours
 * of the theme's variables. SVG paints in source order, so the large folder is drawn in two
 * pieces, with the curve and its card between back and front. The small folders reuse one finished
 * group through `use`, each painted after its card. The caller's properties are spread last on the
 * root and win over the size and `aria-hidden` given there.
 */
import { type ReactElement, type SVGProps, useId } from "react";

/** Cards on their way from folder to folder, for places where notes will be. */
export function FolderWithCardsIllustration(props: SVGProps<SVGSVGElement>): ReactElement {
  // Ids hold for the whole page, so a second illustration with the same ones could pick up the
  // gradients of the first. The prefix keeps each instance to its own definitions.
  const id = useId();
  const paint = (name: string) => `url(#${id}${name})`;
  return (
    <svg width="215" height="290" viewBox="0 0 215 290" fill="none" aria-hidden="true" {...props}>
      <defs>
        <radialGradient id={`${id}body`} cx="0.3" cy="0" r="1.1">
          <stop stopColor="var(--hue-blue)" />
          <stop offset="1" stopColor="var(--hue-purple)" />
        </radialGradient>
        <radialGradient id={`${id}front`} cx="0.25" cy="0" r="1.2">
          <stop stopColor="var(--background-accent)" />
          <stop offset="1" stopColor="var(--hue-blue)" stopOpacity="0.55" />
        </radialGradient>
        <linearGradient id={`${id}edge`} x2="0" y2="1">
          <stop stopColor="var(--background-primary)" />
          <stop offset="1" stopColor="var(--hue-blue)" stopOpacity="0.3" />
        </linearGradient>
        <linearGradient id={`${id}curve`} x1="0" y1="1" x2="1" y2="0">
          <stop stopColor="var(--hue-blue)" stopOpacity="0.2" />
          <stop offset="0.5" stopColor="var(--hue-blue)" />
          <stop offset="1" stopColor="var(--hue-purple)" stopOpacity="0.2" />
        </linearGradient>
        <filter id={`${id}shadow`} x="-40%" y="-40%" width="180%" height="180%">
          <feDropShadow dy="3" stdDeviation="4" floodColor="var(--hue-blue)" floodOpacity="0.25" />
        </filter>
        <g id={`${id}folder`}>
          <path d={FOLDER} fill={paint("body")} opacity="0.3" />
          <path d={FOLDER_FRONT} fill={paint("front")} stroke={paint("edge")} strokeWidth="0.8" opacity="0.85" />
        </g>
      </defs>

      <path d={FOLDER} fill={paint("body")} opacity="0.3" />
      <path
        d="M21.5 128C34 176 78 196 104 158S120 62 152 44S186 32 198.6 30"
        stroke={paint("curve")}
        strokeWidth="1.08219"
        strokeDasharray="4.33 4.33"
      />
      <Card x={109.5} y={147.4} width={29.2} height={26} turn={-18.8} filter={paint("shadow")} />
      <path d={FOLDER_FRONT} fill={paint("front")} stroke={paint("edge")} strokeWidth="0.8" opacity="0.85" />

      <g opacity="0.56">
        <Card x={30} y={112} width={20} height={14} turn={8} />
        <use href={`#${id}folder`} transform="translate(-21.6 43.3) scale(0.41)" />
      </g>
      <g opacity="0.45">
        <Card x={172} y={12} width={17} height={11} turn={-35.5} />
        <use href={`#${id}folder`} transform="translate(137 -39.5) scale(0.29)" />
      </g>
    </svg>
  );
}

/**
 * Drawn in the coordinates of the large folder. The small ones scale first and then move: the left
 * edge at 68.7 comes to 68.7 × 0.41 − 21.6, about 6.6. The constant may stand below the component
 * because it is read at rendering, after the module has run.
 */
const FOLDER =
  "M68.7 163a8 8 0 0 1 8-8h17.5a8 8 0 0 1 5.7 2.4l4.6 4.6a8 8 0 0 0 5.7 2.4h41.1a8 8 0 0 1 8 8v56.4a8 8 0 0 1-8 8H76.7a8 8 0 0 1-8-8Z";
/**
 * Shares the coordinates of `FOLDER`, and both end near y = 237. Moving one path alone pulls front
 * and back apart in all three folders.
 */
const FOLDER_FRONT =
  "M83.2 188.8a8 8 0 0 1 7.8-6.2h73.3a7.8 7.8 0 0 1 7.6 9.6l-8.9 38.7a8 8 0 0 1-7.8 6.2H79.4a7.8 7.8 0 0 1-7.6-9.6Z";

interface CardProps {
  /** Of its middle. */
  x: number;
  y: number;
  width: number;
  height: number;
  /** In degrees. */
  turn: number;
  /**
   * A reference such as `paint("shadow")`; without it the card has no shadow.
   */
  filter?: string;
}

/**
 * The lines, corners and stroke of the text are fractions of the card's size, so a small card
 * keeps the proportions of a large one.
 */
function Card({ x, y, width, height, turn, filter }: CardProps): ReactElement {
  // From the middle to the corner that `rect` needs: 30 and 112 with a size of 20 by 14 give 20
  // and 105. The rotation turns about the same middle, so `turn` does not shift the card.
  const [left, top] = [x - width / 2, y - height / 2];
  return (
    <g transform={`rotate(${turn} ${x} ${y})`} filter={filter}>
      <rect
        x={left}
        y={top}
        width={width}
        height={height}
        rx={height * 0.16}
        fill="var(--background-elevated)"
        stroke="var(--border-strong)"
        strokeWidth="0.5"
      />
      <path
        d={`M${left + width * 0.2} ${top + height * 0.36}h${width * 0.6}M${left + width * 0.2} ${top + height * 0.62}h${width * 0.36}`}
        stroke="var(--border-strong)"
        strokeWidth={height * 0.08}
        strokeLinecap="round"
      />
    </g>
  );
}
