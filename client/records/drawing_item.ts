import type { RichText } from "./rich_text.ts";

/** One thing on a canvas. The fields of the single kinds belong to the canvas. */
export interface DrawingItem {
  _id: string;
  type: string;
  createdAt?: number;
  updatedAt?: number;
  /** When the item went to the trash. */
  deletedAt?: number | null;
  /** Present on an image-occlusion area that makes a card. */
  occlusionCard?: OcclusionCardInfo | null;
  text?: RichText;
  [field: string]: unknown;
}

export interface OcclusionCardInfo {
  cId: string;
  label?: RichText | string;
  frontLabel?: RichText | string;
  linkedZibId?: string;
  detectedText?: string;
  primary?: boolean;
}

/** What an area around covers may say of their cards. */
export interface CoverSettings {
  typeInLabelsInQueue?: boolean;
  autoZoomInQueue?: boolean;
  hideAllTestOne?: boolean;
}

/** Whether it is there for cards alone: a cover, or an area with settings for some. Nobody has drawn or written it. */
export const isForCards = ({ occlusionCard, type }: Pick<DrawingItem, "occlusionCard" | "type">): boolean =>
  !!occlusionCard || type === "viewable_occlusion_area";

export type DrawingBounds =
  | { type: "fixed"; width: number; height: number; crop?: { x?: number; y?: number; width: number; height: number } }
  | { type: "infinite" };

export interface DrawingState {
  items: DrawingItem[];
  bounds?: DrawingBounds;
  zOrderVersion?: number;
  [field: string]: unknown;
}

/** What stands on a drawing, in the order in which it was read. */
export interface HandwritingText {
  /** From 1. A page on which more was written later is there again, with what is new. */
  passages: readonly { page: number; text: string }[];
  readPages: readonly string[];
}
