import type { DrawingElement, ImageElement } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";

/** Where pictures of a line are drawn on. Without it, drawings only show. */
export const pictureEditors = service<{
  editDrawing?(zibId: string, drawing: DrawingElement): void;
  /** Parts of the image become flashcards. */
  coverImage?(zibId: string, image: ImageElement): void;
}>("pictureEditors", {});
