/*
 * Puts the camera and three functions for drawings on window as tools, where code evaluated in the
 * page can reach them.
 */
import { WhiteboardCamera } from "#client/learning/lessons/whiteboard/whiteboard_camera.ts";
import { markDarkGround } from "#client/ui/safe_svg/figure_parts.ts";
import { cleanSketchMarkup, toSafeSvg } from "#client/ui/safe_svg/safe_svg.ts";

const tools = { WhiteboardCamera, cleanSketchMarkup, markDarkGround, toSafeSvg };

declare global {
  interface Window {
    tools: typeof tools;
  }
}
Object.assign(window, { tools });
