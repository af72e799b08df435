import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { LinearEditorSelection } from "../line/selection.ts";
import { setItemAttributes } from "../line/transforms.ts";

const SMALLEST_PERCENT = 5;

/** One image of a line that can be edited, and what can be done with it. */
export class LineImage {
  constructor(
    private readonly line: LineEditor,
    private readonly elementId: string,
  ) {}

  get element(): ImageElement {
    return this.line.core.text[this.path] as ImageElement;
  }

  setPercent(percent: number): void {
    setItemAttributes<ImageElement & { elementId: string }>(this.line.core, { percent }, this.path);
  }

  /** As a whole, so that the next key replaces, copies or deletes it. */
  select(): void {
    const { path } = this;
    this.line.focus();
    this.line.core.setSelection(new LinearEditorSelection({ path, offset: 0 }, { path, offset: 1 }));
  }

  private get path(): number {
    return this.line.core.text.findIndex(({ elementId }) => elementId === this.elementId);
  }
}

/** A click selects an image, a double click shows it large. Its button opens a menu, and its grip changes its width. */
export function imageActions(line: LineEditor): LineEditorPlugin {
  return {
    onClick(event) {
      const { target, detail } = event;
      const item =
        target instanceof Element &&
        target.closest<HTMLElement>(`[data-linear-editor-item-type="${RichTextElementKind.IMAGE}"]`);
      if (!item || line.inputs.readOnly) return false;
      const image = new LineImage(line, item.dataset.linearEditorElementId!);
      if (target.closest(".image-grip")) return true;
      image.select();
      const isMenu = target.matches(".image-menu-button");
      if (isMenu || detail === 2) {
        void import("./image_menu.tsx").then(({ openImageMenu, showLarge }) =>
          isMenu ? openImageMenu(image, target) : showLarge(image.element),
        );
      }
      return true;
    },
    onMouseDown(event) {
      const grip = event.target instanceof Element && event.target.closest<HTMLElement>(".image-grip");
      const item = grip ? grip.closest<HTMLElement>("[data-linear-editor-element-id]") : undefined;
      if (!grip || !item || line.inputs.readOnly) return false;
      dragWidth(event, grip, new LineImage(line, item.dataset.linearEditorElementId!));
      return true;
    },
  };
}

/** Written once, when the grip is let go. */
function dragWidth(event: MouseEvent, grip: HTMLElement, image: LineImage): void {
  const host = grip.parentElement!;
  const lineWidth = host.closest(".linear-editor")!.clientWidth;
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
    if (percent !== undefined) image.setPercent(percent);
  };
  addEventListener("pointerup", finish, { signal });
  addEventListener("pointercancel", finish, { signal });
}
