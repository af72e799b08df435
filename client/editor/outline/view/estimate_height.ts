/*
 * Reckons a line's height from its node type, depth and text, without reading the DOM. Blocks and
 * portal headings get fixed heights; a text line is measured as a single image or else as wrapped
 * characters.
 */
import { length as lengthOfText } from "#client/model/rich_text/positions.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import type { LineText } from "../../line/needs.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";

const TEXT_LINE = 24;
const PADDING = 4;
export const INDENT_STEP = 25;
export const BULLET_WIDTH = 24;
/** Of the text face at 15 px. */
const CHARACTER_WIDTH = 7.1;
const PORTAL_HEADING = 30;
const TABLE = 240;
const QUEUE = 534;
const LARGEST_IMAGE = 800;

/** How high a line will be, for lines that were never on screen. Wrong guesses move the scroll bar, not the text. */
export function estimateHeight(node: EditorTreeNode, text: LineText, width: number): number {
  if (node.depth === 0) return 0;
  if (node.nodeType === EditorNodeType.TABLE) return TABLE;
  if (node.nodeType === EditorNodeType.QUEUE) return QUEUE;
  if (node.nodeType !== EditorNodeType.ZIB) return PORTAL_HEADING;
  // At depth 3 and width 700 this leaves 626. The floor of 100 keeps the divisor below positive.
  const textWidth = Math.max(100, width - BULLET_WIDTH - (node.depth - 1) * INDENT_STEP);
  const image = heightOfOnlyImage(text, textWidth);
  if (image) return image + PADDING;
  const characters = lengthOfText(text.key) + (text.value ? lengthOfText(text.value) + 3 : 0);
  // At 626 wide, 200 characters need 1420 px, so 3 lines and 76 px. An empty text still takes one
  // line.
  return PADDING + TEXT_LINE * Math.max(1, Math.ceil((characters * CHARACTER_WIDTH) / textWidth));
}

function heightOfOnlyImage({ key }: LineText, textWidth: number): number | undefined {
  const [item] = key;
  if (key.length !== 1 || typeof item === "string" || item.i !== RichTextElementKind.IMAGE) return undefined;
  const { width, height, percent } = item;
  if (!width || !height) return undefined;
  // At 626 wide, a 1600 by 1200 image without a percent is shown 626 wide and 469.5 high.
  const shown = Math.min(percent ? (textWidth * percent) / 100 : width, textWidth, LARGEST_IMAGE);
  return Math.max(TEXT_LINE, (height * shown) / width);
}
