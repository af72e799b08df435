import { type RefObject, useEffect } from "react";

/** What speaks belongs to something on screen, such as the button that silences it. Nobody is to hear what they cannot stop. */
const sources = new Set<() => Element | null | undefined>();
const hiding = new Set<object>();

const CHECK_MS = 500;

/** In a view component: while it is seen, speech may go on. */
export function useSpeechSourceVisibility(element: RefObject<Element | null>): void {
  useEffect(() => {
    const getElement = () => element.current;
    sources.add(getElement);
    return () => void sources.delete(getElement);
  }, [element]);
}

/** In a view component: while the flag is set, all sources count as hidden. */
export function useHideSpeechSources(isHiding: boolean): void {
  useEffect(() => {
    if (!isHiding) return;
    const token = {};
    hiding.add(token);
    return () => void hiding.delete(token);
  }, [isHiding]);
}

export function isAnySpeechSourceVisible(): boolean {
  if (hiding.size > 0) return false;
  return [...sources].some((getElement) => {
    const element = getElement();
    const center = element && centerInWindow(element);
    // Not below a dialog or a menu.
    return !!center && element.contains(document.elementFromPoint(center.x, center.y));
  });
}

/** Calls back once, soon after the last source has left the screen. Answers what ends the watch before. */
export function watchSpeechSourceVisibility(onHidden: () => void): () => void {
  const timer = setInterval(() => {
    if (isAnySpeechSourceVisible()) return;
    clearInterval(timer);
    onHidden();
  }, CHECK_MS);
  return () => clearInterval(timer);
}

function centerInWindow(element: Element): { x: number; y: number } | undefined {
  const { left, top, width, height } = element.getBoundingClientRect();
  const [x, y] = [left + width / 2, top + height / 2];
  const isSeen = element.isConnected && width > 0 && height > 0;
  return isSeen && x >= 0 && y >= 0 && x <= innerWidth && y <= innerHeight ? { x, y } : undefined;
}
