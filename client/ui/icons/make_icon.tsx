import type { ReactElement, SVGProps } from "react";

export interface IconProps extends Omit<SVGProps<SVGSVGElement>, "children" | "name"> {
  /** Width and height in pixels, 24 when nothing is given. */
  size?: number;
  /** A colour class of the theme, such as "zq-clr-content-accent"; "use-tailwind" leaves it to `className`. */
  color?: string;
}

/** A component made once for each icon: controls take the handle itself and choose the size. */
export interface Icon {
  (props: IconProps): ReactElement;
  readonly iconName: string;
}

interface Look {
  /** The shapes are areas and not strokes. */
  isFilled?: boolean;
  /** A hue of the theme, or the colour of a brand. Without it the icon takes the colour of the text around it. */
  color?: string;
}

export function makeIcon(name: string, shapes: string, look: Look = {}): Icon {
  const ownColor = look.color && (look.color.startsWith("#") ? look.color : `var(--hue-${look.color})`);
  const paint = look.isFilled
    ? { fill: "currentColor" }
    : ({
        fill: "none",
        stroke: "currentColor",
        strokeWidth: 1.75,
        strokeLinecap: "round",
        strokeLinejoin: "round",
      } as const);

  // biome-ignore lint/correctness/noComponentHookFactories: each icon is made once, when its module loads
  function DrawnIcon({ size = 24, color, className = "", style, ...rest }: IconProps): ReactElement {
    return (
      <svg
        aria-hidden={rest["aria-label"] ? undefined : true}
        width={size}
        height={size}
        viewBox="0 0 24 24"
        {...paint}
        {...rest}
        className={`shrink-0 ${color && color !== "use-tailwind" ? color : ""} ${className}`}
        style={ownColor ? { color: ownColor, ...style } : style}
        // biome-ignore lint/security/noDangerouslySetInnerHtml: the shapes are constants of icons.ts
        dangerouslySetInnerHTML={{ __html: shapes }}
      />
    );
  }
  return Object.assign(DrawnIcon, { iconName: name, displayName: name });
}
