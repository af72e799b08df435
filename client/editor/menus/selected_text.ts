/*
 * Opens the bar of formats when the pointer is released over selected words, and closes it at the
 * next press, key, blur or loss of the words. The state is one closing function for each line
 * editor, kept in the closure.
 */
import { isTextItem } from "../line/items/items.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";

/** Words that are selected with the pointer get a bar of formats above them. Whoever selects by keys knows the keys. */
export function selectedTextMenu(outline: HierarchyEditorTreeController): (line: LineEditor) => LineEditorPlugin {
  return (line) => {
    let hide: (() => void) | undefined;
    const close = () => {
      hide?.();
      hide = undefined;
    };
    const hasWords = () =>
      line.view.hasNativeFocus && line.commands.selectedItems.some((item) => isTextItem(item) && item.text.trim());
    const open = async () => {
      line.captureSelection();
      if (line.inputs.readOnly || !hasWords()) return;
      const { showSelectedTextMenu } = await import("./selected_text_menu.tsx");
      // Asked again because the selection may have changed while the module was loading.
      if (hasWords() && outline.focus.selectedNodes.length === 0) hide = showSelectedTextMenu(line, outline);
    };
    return {
      onMouseDown({ button }) {
        close();
        // The button may be released outside the line, so the window listens, for one release
        // only.
        if (button === 0) addEventListener("mouseup", open, { once: true, capture: true });
        return false;
      },
      onKeyDown({ key }) {
        // A modifier alone changes no text, so it leaves the bar open.
        if (!["Shift", "Control", "Alt", "Meta"].includes(key)) close();
        return false;
      },
      onSelectionChange() {
        if (hide && !hasWords()) close();
      },
      onBlur: close,
    };
  };
}
