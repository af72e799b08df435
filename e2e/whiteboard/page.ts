import { markDarkGround } from "#client/ui/safe_svg/figure_parts.ts";
import { cleanSketchMarkup, toSafeSvg } from "#client/ui/safe_svg/safe_svg.ts";

const tools = { cleanSketchMarkup, markDarkGround, toSafeSvg };

declare global {
  interface Window {
    tools: typeof tools;
  }
}
Object.assign(window, { tools });
