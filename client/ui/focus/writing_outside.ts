/** What comes late takes the keys from nobody: whoever writes elsewhere meanwhile goes on writing. Without an element: anywhere. */
export function isWritingOutside(element: HTMLElement | null): boolean {
  const { activeElement } = document;
  const isTextField =
    activeElement instanceof HTMLElement &&
    (activeElement.isContentEditable || activeElement.matches("textarea, input:not([type=checkbox], [type=radio])"));
  return isTextField && !element?.contains(activeElement);
}
