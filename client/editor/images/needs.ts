import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { DrawingElement, ImageElement } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";

/** An image of which a card asks for a part. */
export interface CoveredPictureProps {
  image: ImageElement;
  clozeId: string;
  isRevealed: boolean;
  /** What other cards ask for is covered too. */
  hidesOthers: boolean;
}

/** A handwritten document of which a card asks for a part. */
export interface CoveredDrawingProps extends Omit<CoveredPictureProps, "image"> {
  zib: ZibObject;
}

/** Where pictures of a line are drawn on. Without it, drawings only show. */
export const pictureEditors = service<{
  editDrawing?(zibId: string, drawing: DrawingElement): void;
  /** Parts of the image become flashcards. */
  coverImage?(zibId: string, image: ImageElement): void;
  /** Shows on an image of a line what its cards ask for. The host holds the image and goes with it. */
  drawCovers?(host: HTMLElement, image: ImageElement): void;
  CoveredPicture?: ComponentType<CoveredPictureProps>;
  CoveredDrawing?: ComponentType<CoveredDrawingProps>;
}>("pictureEditors", {});
