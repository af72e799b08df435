/*
 * Builds the content of a small question window: confirmDialog hands over the options, a size and
 * a build function, which fills the document and ends through shell.finish with true or false.
 */
import type { DialogPage } from "./dialog_window.ts";
import type { ConfirmDialogOptions } from "./shell.ts";

/** A question with two answers. The result is true when it was confirmed. */
export function confirmDialog(options: ConfirmDialogOptions): DialogPage<ConfirmDialogOptions> {
  return { content: options, build, size: { width: 480, height: options.detail ? 260 : 180 } };
}

const build: DialogPage<ConfirmDialogOptions>["build"] = (options, shell) => {
  const { title, message, detail, confirmLabel = "OK", cancelLabel = "Cancel" } = options;
  // Only a missing title falls back to the message; an empty string is kept.
  document.title = title ?? message;
  const add = <Tag extends keyof HTMLElementTagNameMap>(parent: Element, tag: Tag, text: string) => {
    const element = document.createElement(tag);
    element.textContent = text;
    parent.append(element);
    return element;
  };
  add(document.body, "strong", message);
  const text = add(document.body, "div", detail ?? "");
  // Long addresses are shown whole: their end may be what matters.
  text.style.cssText = "flex: 1; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere";
  const footer = add(document.body, "footer", "");
  add(footer, "button", cancelLabel).onclick = () => shell.finish(false);
  const confirm = add(footer, "button", confirmLabel);
  confirm.onclick = () => shell.finish(true);
  // With the focus here, pressing Enter confirms at once, without a click or Tab.
  confirm.focus();
};
