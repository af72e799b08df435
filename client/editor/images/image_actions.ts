import { type DrawingElement, type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { LinearEditorSelection } from "../line/items/selection.ts";
import { deleteNode, setItemAttributes } from "../line/items/transforms.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { knowledgeBaseAt } from "../line/view/knowledge_base_at.ts";
import { pictureEditors } from "./needs.ts";

export const SMALLEST_PERCENT = 5;

/** One image of a line that can be edited, and what can be done with it. Once it has gone, nothing. */
export class LineImage {
  constructor(
    readonly line: LineEditor,
    private readonly elementId: string,
  ) {}

  get element(): ImageElement {
    return this.line.core.text[this.path] as ImageElement;
  }

  /** How often it stands in the line before this place: copies are equal in all that is stored. */
  get numSameBefore(): number {
    const { i, url, imgId } = this.element;
    const pictures = this.line.core.text.filter((each) => each.i === i);
    const same = (pictures as (ImageElement & { elementId: string })[]).filter(
      (each) => each.url === url && each.imgId === imgId,
    );
    return Math.max(
      0,
      same.findIndex(({ elementId }) => elementId === this.elementId),
    );
  }

  setPercent(percent: number): void {
    setItemAttributes<ImageElement & { elementId: string }>(this.line.core, { percent }, this.path);
  }

  /** As a whole, so that the next key replaces, copies or deletes it. */
  select(): void {
    const { path } = this;
    if (path < 0) return;
    this.line.focus();
    this.line.core.setSelection(new LinearEditorSelection({ path, offset: 0 }, { path, offset: 1 }));
  }

  /** Who has looked at it, covered parts of it or changed its size writes on behind it, and not in its place. */
  leave(): void {
    this.select();
    if (this.path >= 0) this.line.core.setSelection(new LinearEditorSelection({ path: this.path, offset: 1 }));
  }

  remove(): void {
    if (this.path >= 0) deleteNode(this.line.core, this.path);
  }

  private get path(): number {
    return this.line.core.text.findIndex(({ elementId }) => elementId === this.elementId);
  }
}

/** A click on a drawing opens it. One on an image with Ctrl covers parts of it, and with Shift too it draws there. */
export function pictureActions(line: LineEditor): LineEditorPlugin {
  return {
    onClick({ target, ctrlKey, metaKey, shiftKey }) {
      const { contextZibId, readOnly } = line.inputs;
      const host = (target as Element).closest<HTMLElement>("[data-linear-editor-element-id]");
      const item = line.core.text.find(({ elementId }) => elementId === host?.dataset.linearEditorElementId);
      if (!item || !contextZibId) return false;
      const { showDrawing } = pictureEditors();
      if (readOnly && item.i === RichTextElementKind.DRAWING && showDrawing) {
        showDrawing(contextZibId, item as DrawingElement, knowledgeBaseAt(target as Element));
        return true;
      }
      if (readOnly) return false;
      const { editDrawing, coverImage, drawOnImage } = pictureEditors();
      const usesCards = editingSettings.enableFlashcardFeatures.getNonReactive();
      const editImage = shiftKey || !usesCards ? drawOnImage : coverImage;
      const picture = new LineImage(line, item.elementId);
      const { numSameBefore } = picture;
      if (item.i === RichTextElementKind.DRAWING && editDrawing)
        editDrawing(contextZibId, item as DrawingElement, numSameBefore);
      else if (item.i === RichTextElementKind.IMAGE && editImage && (ctrlKey || metaKey)) {
        picture.leave();
        editImage(contextZibId, item as ImageElement, numSameBefore);
      } else return false;
      return true;
    },
  };
}

/** A click selects an image. Its button and the right mouse button open a menu, and its grip changes its width. */
export function imageActions(line: LineEditor): LineEditorPlugin {
  const imageAt = ({ target }: Event) => {
    const item = (target as Element).closest<HTMLElement>(
      `[data-linear-editor-item-type="${RichTextElementKind.IMAGE}"]`,
    );
    return item ? new LineImage(line, item.dataset.linearEditorElementId!) : undefined;
  };
  const openMenu = async (image: LineImage, anchor: Element | { x: number; y: number }) =>
    (await import("./image_menu.tsx")).openImageMenu(image, anchor);
  return {
    onClick(event) {
      const image = imageAt(event);
      const target = event.target as Element;
      if (!image || target.closest(".image-grip, [data-link-url]")) return false;
      const isMenuButton = target.matches(".image-menu-button");
      // The second click on the picture shows it large.
      if ((event.detail > 1 && !isMenuButton) || target.matches(".image-cover-button")) image.leave();
      else image.select();
      if (isMenuButton) void openMenu(image, target);
      const { contextZibId, readOnly } = line.inputs;
      if (target.matches(".image-delete-button") && !readOnly) image.remove();
      if (target.matches(".image-cover-button") && contextZibId && !readOnly)
        pictureEditors().coverImage?.(contextZibId, image.element, image.numSameBefore);
      return true;
    },
    onContextMenu(event) {
      const image = imageAt(event);
      if (!image) return false;
      image.select();
      void openMenu(image, { x: event.clientX, y: event.clientY });
      return true;
    },
    onMouseDown(event) {
      const grip = (event.target as Element).closest<HTMLElement>(".image-grip");
      const image = imageAt(event);
      if (!grip || !image || line.inputs.readOnly) return false;
      dragImageWidth(event, grip, grip.closest(".linear-editor")!.clientWidth, (percent) => {
        image.setPercent(percent);
        // The click comes when the pointer has gone up.
        setTimeout(() => image.leave());
      });
      return true;
    },
  };
}

/** Written once, when the grip is let go. */
export function dragImageWidth(
  event: MouseEvent,
  grip: HTMLElement,
  lineWidth: number,
  setPercent: (percent: number) => void,
): void {
  const host = grip.parentElement!;
  const startWidth = host.offsetWidth;
  const letGo = new AbortController();
  const { signal } = letGo;
  let percent: number | undefined;
  event.preventDefault();
  event.stopPropagation();
  addEventListener(
    "pointermove",
    ({ clientX }) => {
      const width = startWidth + clientX - event.clientX;
      percent = Math.round(Math.min(100, Math.max(SMALLEST_PERCENT, (width / lineWidth) * 100)));
      host.style.width = `${percent}%`;
    },
    { signal },
  );
  const finish = () => {
    letGo.abort();
    if (percent !== undefined) setPercent(percent);
  };
  addEventListener("pointerup", finish, { signal });
  addEventListener("pointercancel", finish, { signal });
}
