/** The browser's menu has further ways to paste. Lines of an outline answer them by themselves. */
export async function pasteIntoField(inOneRow: boolean): Promise<void> {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  const copied = await navigator.clipboard.readText();
  const text = inOneRow ? copied.replace(/\s*\n\s*/g, " ") : copied;
  // The only way that the field's own undo knows of.
  if (document.activeElement === field) document.execCommand("insertText", false, text);
}
