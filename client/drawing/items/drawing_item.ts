import type { CoverSettings, DrawingItem as StoredDrawingItem } from "#client/records/drawing_item.ts";
import type { RichText } from "#client/records/rich_text.ts";

/**
 * One thing on a canvas, as it is stored. Items are never changed in place: the store puts a new record there, so a record
 * is as good as a key for what was computed from it. Lengths are workspace units, angles radians.
 */
export type DrawingItem =
  | SquiggleItem
  | ShapeItem
  | ArrowItem
  | TextItem
  | GroupItem
  | ImageItem
  | DocumentEmbedItem
  | PdfAreaHighlightItem
  | ViewableOcclusionAreaItem;

export type DrawingItemType = DrawingItem["type"];

interface ItemBase {
  _id: string;
  createdAt: number;
  updatedAt?: number;
  /** The rectangle before it is turned about its centre. */
  x: number;
  y: number;
  width: number;
  height: number;
  rotation: number;
  /** From 0 to 1. */
  opacity: number;
  /** Larger ones lie in front. Two windows may give the same: the id then decides. */
  zIndex?: number;
  occlusionCard?: StoredDrawingItem["occlusionCard"];
}

/** Left and top are measured from the item's corner; the speed is there only for pens that go by it. */
export type StrokePoint = readonly [x: number, y: number, pressure: number, speed?: number];

export type Dashing = "solid" | "dashed" | "dotted";

export const StrokeType = {
  BALL_PEN: "BALL_PEN",
  BRUSH_PEN: "BRUSH_PEN",
  FOUNTAIN_PEN: "FOUNTAIN_PEN",
  NIB_BALL_PEN: "NIB_BALL_PEN",
  DEV_CUSTOM_NIB_INK: "DEV_CUSTOM_NIB_INK",
  DEFAULT_HIGHLIGHTER: "DEFAULT_HIGHLIGHTER",
  DEFAULT_LINE_SEGMENTS: "DEFAULT_LINE_SEGMENTS",
  DEFAULT_OCCLUSION_TAPE: "DEFAULT_OCCLUSION_TAPE",
} as const;
export type StrokeType = (typeof StrokeType)[keyof typeof StrokeType];

export interface SquiggleItem extends ItemBase {
  type: "squiggle" | "line_segments";
  /** Shared with what is stored: never changed and never copied, since a full canvas has megabytes of them. */
  p: readonly StrokePoint[];
  color: string | number;
  thickness: number;
  dashing: Dashing;
  penType: "ink" | "line_segments";
  strokeType: StrokeType;
  strokeConfigVersion?: number;
  hasRealPressure: boolean;
  hasResizedThickness?: boolean;
  nibInk?: object;
}

export interface ShapeItem extends ItemBase {
  type: "shape";
  shape: string;
  color: string | number;
  thickness: number;
  dashing?: Dashing;
  text?: RichText;
  supportScreenshotHighlight?: boolean;
}

/** `y` is the middle between its ends and not the upper edge: see `arrowEnds`. */
export interface ArrowItem extends ItemBase {
  type: "arrow";
  color: string | number;
  thickness: number;
  arrowType: string;
  shape: "straight" | "curve" | "corner";
  snapTailOntoItemId?: string;
  snapTailEdge?: string;
  snapTailAnchor?: unknown;
  snapHeadOntoItemId?: string;
  snapHeadEdge?: string;
  snapHeadAnchor?: unknown;
  bend?: number;
  bendPosition?: number;
  elbowPoints?: unknown;
  elbowPosition?: number;
  elbowAxis?: string;
  text?: RichText;
}

export interface TextItem extends ItemBase {
  type: "text" | "mindmap";
  text: RichText;
  fontSize: number;
  textAlign?: "left" | "center" | "right";
}

export interface GroupItem extends ItemBase {
  type: "group";
  text: RichText;
}

export interface ImageItem extends ItemBase {
  type: "image";
  url: string;
}

export interface DocumentEmbedItem extends ItemBase {
  type: "document_embed";
  zibId: string;
  collapsed?: boolean;
  locked?: boolean;
}

export interface PdfAreaHighlightItem extends ItemBase {
  type: "pdf_area_highlight";
  zibId: string;
}

/** Nobody sees it but who selects a cover in it. */
export interface ViewableOcclusionAreaItem extends ItemBase, CoverSettings {
  type: "viewable_occlusion_area";
}

export const isSquiggleItem = (item: DrawingItem): item is SquiggleItem =>
  item.type === "squiggle" || item.type === "line_segments";

/** Words can be written in it, and there are some. A text or a node is there for them. */
export const hasWords = (item: DrawingItem): boolean =>
  item.type === "text" ||
  item.type === "mindmap" ||
  (!item.occlusionCard && "text" in item && !!item.text?.some((part) => part !== ""));

/** What lies below markers and tape can be read. */
export const isSeeThrough = (strokeType: StrokeType): boolean =>
  strokeType === StrokeType.DEFAULT_HIGHLIGHTER || strokeType === StrokeType.DEFAULT_OCCLUSION_TAPE;

export const isMarker = (item: DrawingItem): boolean => isSquiggleItem(item) && isSeeThrough(item.strokeType);

/** From the back to the front, the same in every window. Items of old drawings have no number: what was drawn later covers. */
export function compareZOrder(a: DrawingItem, b: DrawingItem): number {
  const byNumber = (a.zIndex ?? 0) - (b.zIndex ?? 0) || a.createdAt - b.createdAt;
  return byNumber || (a._id < b._id ? -1 : a._id > b._id ? 1 : 0);
}

const stroke = { thickness: 0.5, strokeType: StrokeType.BALL_PEN };
const text = { text: [], fontSize: 18 };

/** All kinds, with what is needed to draw one and may be left out where it was not made on a canvas. */
const defaultsOfTypes: Record<DrawingItemType, object> = {
  squiggle: stroke,
  line_segments: stroke,
  shape: { thickness: 1 },
  arrow: { thickness: 1, shape: "straight" },
  text,
  mindmap: text,
  group: { text: [] },
  image: {},
  document_embed: {},
  pdf_area_highlight: {},
  viewable_occlusion_area: {},
};

/**
 * The stored item, ready to be shown. Nothing for a kind that this version does not know, or numbers that are none: one such
 * item would take the whole canvas with it. It stays in storage as it is.
 */
export function readItem(stored: StoredDrawingItem): DrawingItem | undefined {
  if (!Object.hasOwn(defaultsOfTypes, stored.type)) return undefined;
  const defaults = defaultsOfTypes[stored.type as DrawingItemType];
  const item = { rotation: 0, opacity: 1, createdAt: 0, ...defaults, ...stored } as unknown as DrawingItem;
  const numbers = [item.x, item.y, item.width, item.height, item.rotation, item.opacity, item.zIndex ?? 0];
  if ("thickness" in item) numbers.push(item.thickness);
  if ("fontSize" in item) numbers.push(item.fontSize);
  if (!numbers.every(Number.isFinite)) return undefined;
  if ("text" in item && !Array.isArray(item.text ?? [])) return undefined;
  if (item.type === "image" && typeof item.url !== "string") return undefined;
  if (!isSquiggleItem(item)) return item;
  if (!isPointList(item.p)) return undefined;
  // A pen of a later version is drawn with one that this version has.
  return Object.hasOwn(StrokeType, item.strokeType) ? item : { ...item, strokeType: StrokeType.BALL_PEN };
}

function isPointList(points: unknown): boolean {
  if (!Array.isArray(points) || points.length === 0) return false;
  return points.every((point) => Number.isFinite(point?.[0]) && Number.isFinite(point[1]));
}
