/*
 * Draws the side images of the lines on screen and keeps them in step with their notes. Both
 * update and the listener for changed notes lead to show, which compares the slot of the note with
 * what the map holds for the row and redraws only on a difference. Whether images stand in the
 * margin is decided apart from that, by a class on the whole outline that follows its size. The
 * code that changes images is loaded only when somebody uses the button, the grip or the menu.
 */
import { imageSlotOfImagePowerup } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/rich_text_store.ts";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { drawImage } from "../../images/draw_image.ts";
import { dragImageWidth } from "../../images/image_actions.ts";
import { rightFloatingImageMode } from "../../images/image_element.ts";
import type { OutlineAddition } from "../needs.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import "./side_images.css";

const SIDE_IMAGE_WIDTH = 200;
const GAP = 16;

interface ShownImage {
  element: HTMLElement;
  /**
   * The slot as it was drawn. It is compared by identity, so a new array counts as a change.
   */
  text: RichText;
  /**
   * Missing for the button, and where drawImage returned nothing.
   */
  remove?(): void;
}

/** The image that a note has beside its text: in the margin where there is room for it, else at the end of the line. */
export class SideImages implements OutlineAddition {
  /**
   * By row. An entry and its element come and go together, through show and hide.
   */
  private readonly shown = new Map<HTMLElement, ShownImage>();
  private readonly stopListening: () => void;

  constructor(private readonly outline: OutlineOnScreen) {
    const { controller, view } = outline;
    this.stopListening = controller.notes.onChange(({ zibId, look, text }) => {
      if (look || text) for (const node of controller.tree.nodesOf(zibId)) this.show(node);
    });
    // The room depends on the right edges of both elements, so both are observed. An observer also
    // reports once as it starts, which sets the class without any resize.
    const resizes = new ResizeObserver(() => this.findRoom());
    resizes.observe(view.scroller);
    resizes.observe(view.element);
    outline.signal.addEventListener("abort", () => resizes.disconnect());
  }

  update(): void {
    for (const node of this.outline.view.mountedNodes) this.show(node);
    // Rows that have left the document would otherwise stay in the map with their images. Deleting
    // from a Map while going through it is allowed.
    for (const [row, image] of this.shown) if (!row.isConnected) this.hide(row, image);
  }

  dispose(): void {
    this.stopListening();
    for (const [row, image] of this.shown) this.hide(row, image);
  }

  private findRoom(): void {
    const { element, scroller } = this.outline.view;
    const room = scroller.getBoundingClientRect().right - element.getBoundingClientRect().right;
    // The image needs a gap on either side: 200 + 2 * 16 = 232 pixels. With right edges at 1200
    // and 950 there are 250, which is enough; with 1200 and 980 there are 220, which is not.
    const isInGutter = rightFloatingImageMode.getNonReactive() === "gutter" && room >= SIDE_IMAGE_WIDTH + 2 * GAP;
    element.classList.toggle("has-images-in-gutter", isInGutter);
  }

  /** In each frame of scrolling too, so most lines cost one look at their note. */
  private show(node: EditorTreeNode): void {
    const { controller, view } = this.outline;
    const row = view.lineOf(node)?.row;
    if (!row) return;
    const zib = findZib(controller, node.zibId);
    const text = zib && imageSlotOfImagePowerup(zib);
    const before = this.shown.get(row);
    // Also ends here for a line that has no slot and had none, since both sides are undefined.
    if (before?.text === text) return;
    if (before) this.hide(row, before);
    if (!text) return;
    const image = text.find((item) => isRichTextImageItem(item) && item.url !== "") as ImageElement | undefined;
    // A slot without an image to draw offers a button to writers and nothing to readers. What
    // stood there before is already hidden by now.
    if (!image && controller.readOnly) return;
    const element = document.createElement("span");
    element.className = "outline-side-image";
    const shown: ShownImage = { element, text };
    this.shown.set(row, shown);
    if (image) {
      const host = document.createElement("span");
      element.append(host);
      shown.remove = drawImage(host, image)?.remove;
      this.listen(element, host, node, image);
    } else element.append(this.makeButton(node));
    row.append(element);
  }

  private hide(row: HTMLElement, { element, remove }: ShownImage): void {
    // First what drawImage set up is undone, then the element goes, then the entry, so that show
    // can draw the row afresh.
    remove?.();
    element.remove();
    this.shown.delete(row);
  }

  private makeButton(node: EditorTreeNode): HTMLElement {
    const button = document.createElement("button");
    Object.assign(button, { type: "button", textContent: translate("Insert Image"), className: "outline-badge" });
    button.addEventListener("click", async (event) => {
      event.stopPropagation();
      const { chooseSideImage } = await import("./side_image_changes.ts");
      await chooseSideImage(this.outline.controller, node.zibId, button.getBoundingClientRect());
    });
    return button;
  }

  /** A press on it is none on the line. */
  private listen(element: HTMLElement, host: HTMLElement, { zibId }: EditorTreeNode, image: ImageElement): void {
    const { controller } = this.outline;
    const changes = () => import("./side_image_changes.ts");
    element.addEventListener("pointerdown", (event) => event.stopPropagation());
    element.addEventListener("mousedown", (event) => {
      const grip = (event.target as Element).closest<HTMLElement>(".image-grip");
      if (!grip || controller.readOnly) return;
      // The percentage is of the 200 pixels, not of the line: 50 gives a width of 100. The height
      // follows from the proportions of the host, so one of 200 by 150 gives 75.
      dragImageWidth(event, grip, SIDE_IMAGE_WIDTH, async (percent) => {
        const { width, height } = host.getBoundingClientRect();
        const shownWidth = (SIDE_IMAGE_WIDTH * percent) / 100;
        await (await changes()).resizeSideImage(controller, zibId, shownWidth, (shownWidth * height) / width);
      });
    });
    const openMenu = async (event: MouseEvent) => {
      // Must come before the await: once the import has resolved, the event is over and the
      // browser's own menu could no longer be held back.
      event.preventDefault();
      event.stopPropagation();
      const { clientX: x, clientY: y } = event;
      (await changes()).showSideImageMenu(controller, zibId, image, { x, y });
    };
    element.addEventListener("contextmenu", openMenu);
    element.addEventListener("click", (event) => {
      event.stopPropagation();
      const target = event.target as Element;
      // Both buttons open the menu, so deleting takes a second choice there. Other clicks on the
      // image end here.
      if (target.matches(".image-menu-button, .image-delete-button")) void openMenu(event);
    });
  }
}
