import { outlinesOnScreen } from "../outline/outlines_on_screen.ts";

/** The browser's menu has further ways to paste. Lines of an outline answer them by themselves. */
export async function pasteIntoField(inOneRow: boolean): Promise<void> {
  const field = document.activeElement;
  const isText = field instanceof HTMLElement && field.isContentEditable;
  const isOfOutline = [...outlinesOnScreen].some(({ controller }) => controller.focus.editor?.element === field);
  const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  if (!isField && (!isText || isOfOutline)) return;
  const copied = await navigator.clipboard.readText();
  const text = inOneRow ? copied.replace(/\s*\n\s*/g, " ") : copied;
  if (document.activeElement !== field) return;
  if (isText) {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    return;
  }
  // The only way that the field's own undo knows of.
  document.execCommand("insertText", false, text);
}
