import type { ComponentType } from "react";
import type { Picture } from "#client/model/payloads/pictures.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { DrawingElement, ImageElement } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";

/** An image or drawing of which a card asks for a part. */
export interface CoveredPictureProps {
  image: Picture;
  clozeId: string;
  isRevealed: boolean;
  /** What other cards ask for is covered too. */
  hidesOthers: boolean;
  /** One card asks for all parts, one after the other: those before this one are open, those behind it are covered. */
  isInOrder?: boolean;
}

/** A handwritten document of which a card asks for a part. */
export interface CoveredDrawingProps extends Omit<CoveredPictureProps, "image" | "isInOrder"> {
  zib: ZibObject;
}

/** A covered part of an image, in parts of the image's size. */
export interface PictureCover {
  clozeId: string;
  left: number;
  top: number;
  width: number;
  height: number;
  /** In radians. */
  rotation: number;
  /** "asked" is what the card asks for, "shown" its answer, "hidden" what belongs to another card. */
  look: "asked" | "shown" | "hidden";
  label?: string;
  /** The outline of its ink, in a box of this size: only what lies below that is covered. */
  tape?: { path: string; width: number; height: number };
}

/** What a card shows of a page, as an SVG that needs no files, and what it covers there. */
export interface CoveredPage {
  page: string;
  covers: PictureCover[];
}

/** An image without what was cut off or painted over. Its address is still that of the whole. */
export interface SeenImage {
  file: Blob;
  image: ImageElement;
}

/** What is drawn on pictures, for those who hand them on. */
export interface PictureInk {
  /** Of an image or a drawing, as an SVG that needs no files. Nothing when it is empty. */
  inkOfPicture(picture: Picture, knowledgeBaseId: string): Promise<string>;
  /** Nothing for an image that is shown as it is. Fails when its file can't be read. */
  seenImage(image: ImageElement, knowledgeBaseId: string): Promise<SeenImage | undefined>;
  /** One file that is shown as these images: in its own size, and blank where none of them shows it. Fails when it can't be read. */
  withoutCutParts(images: readonly ImageElement[], knowledgeBaseId: string): Promise<Blob>;
}

/** Where pictures of a line are drawn on. Without it, drawings only show. */
// Filled in client/drawing/provide_drawing.ts
export const pictureEditors = service<{
  /** `numBefore` counts the same picture further ahead in the line. */
  editDrawing?(zibId: string, drawing: DrawingElement, numBefore?: number): void;
  /** Large, where it cannot be changed. */
  showDrawing?(zibId: string, drawing: DrawingElement, knowledgeBaseId: string): void;
  /** Parts of the image become flashcards. */
  coverImage?(zibId: string, image: ImageElement, numBefore?: number): void;
  /** The same canvas, with a pen in hand. */
  drawOnImage?(zibId: string, image: ImageElement, numBefore?: number): void;
  /** The same, to choose what is seen of it. */
  cropImage?(zibId: string, image: ImageElement, numBefore?: number): void;
  /** Shows on an image of a line what is drawn on it and what its cards ask for, until the image is gone. */
  drawCovers?(host: HTMLElement, image: ImageElement, gone: AbortSignal): void;
  /** What a card covers, for those who show it in another way. */
  coversOf?(card: CoveredPictureProps): Promise<PictureCover[]>;
  coveredPage?(card: CoveredDrawingProps): Promise<CoveredPage | undefined>;
  ink?(): Promise<PictureInk>;
  /** What is drawn in a handwritten document, as an SVG that needs no files. */
  drawnDocument?(zib: ZibObject): Promise<string>;
  CoveredPicture?: ComponentType<CoveredPictureProps>;
  CoveredDrawing?: ComponentType<CoveredDrawingProps>;
}>("pictureEditors", {});
