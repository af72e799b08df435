import {
  type KeyboardEvent,
  type RefObject,
  type SyntheticEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useLatestRef } from "../hooks/use_latest_ref.ts";

export const textFields = 'input:not([type=checkbox], [type=radio], [type=range]), textarea, [contenteditable="true"]';
const focusable =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [contenteditable="true"], [tabindex]:not([tabindex="-1"])';

/**
 * Moves the keyboard focus into a layer when it opens: to the element marked `data-autofocus`, else to the first text
 * field, else to the dialog itself or the first element of a menu. When the layer goes, the focus goes back.
 */
export function useFocusInLayer(layer: RefObject<HTMLElement | null>, isEnabled: boolean): void {
  useFocusGivenBack(layer, isEnabled);
  useLayoutEffect(() => {
    const element = layer.current;
    if (!isEnabled || !element || element.contains(document.activeElement)) return;
    const target =
      element.querySelector<HTMLElement>("[data-autofocus]") ??
      focusableIn(element).find((each) => each.matches(textFields)) ??
      element.querySelector<HTMLElement>("[role=dialog]") ??
      focusableIn(element)[0];
    (target ?? element).focus({ preventScroll: true });
  }, [layer, isEnabled]);
}

/** What had the focus when the element came has it again when the element goes. */
export function useFocusGivenBack(ref: RefObject<HTMLElement | null>, isEnabled = true): void {
  // In its first render: a field in it may take the focus before any effect runs.
  const [atFirst] = useState(() => document.activeElement);
  useLayoutEffect(() => {
    const element = ref.current;
    if (!isEnabled || !element) return;
    const now = document.activeElement;
    focusBefore.set(element, element.contains(now) ? atFirst : now);
    goneLayers.delete(element);
    return () => {
      goneLayers.add(element);
      // Whoever has taken the focus elsewhere meanwhile keeps it.
      const isFree = element.contains(document.activeElement) || document.activeElement === document.body;
      const before = elementBefore(element);
      if (isFree && before instanceof HTMLElement) before.focus({ preventScroll: true });
    };
  }, [ref, isEnabled, atFirst]);
}
const focusBefore = new WeakMap<Node, Element | null>();
const goneLayers = new WeakSet<Node>();

/** What had the focus before a layer came. The menu that it was opened from may have gone, or go along: then what was before that. */
function elementBefore(layer: Node): Element | null | undefined {
  const before = focusBefore.get(layer);
  for (let at: Node | null = before ?? null; at; at = at.parentNode) {
    if (goneLayers.has(at)) return elementBefore(at);
  }
  return before;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/**
 * Handlers for the element of a layer. What happens in it would otherwise also reach the components that it was opened
 * from: a choice in the menu of a row would click the row.
 */
export const layerEvents = {
  onClick: stop,
  onDoubleClick: stop,
  onContextMenu: stop,
  onKeyDown(event: KeyboardEvent<HTMLElement>) {
    keepTabInside(event);
    // Escape and the shortcuts of the application are heard further out.
    if (event.key !== "Escape" && !event.ctrlKey && !event.metaKey) event.stopPropagation();
  },
};

/** Tab goes round inside the layer. */
function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== "Tab" || event.defaultPrevented) return;
  const elements = focusableIn(event.currentTarget);
  const edge = event.shiftKey ? elements[0] : elements.at(-1);
  const isAtEdge = !edge || document.activeElement === edge || document.activeElement === event.currentTarget;
  if (!isAtEdge) return;
  event.preventDefault();
  (event.shiftKey ? elements.at(-1) : elements[0])?.focus();
}

const closingPresses = new WeakSet<Event>();

/** Whether a press was meant to close a popup, and so for nothing below it. To be asked when the pointer has gone up. */
export const hasClosedPopup = (press: Event): boolean => closingPresses.has(press);

/**
 * Calls `onPress`, which answers whether it closes something, when the pointer goes down outside of a layer. Attach the handler that it answers to the layer:
 * presses in menus and popups that were opened from inside reach it through the component tree and count as inside.
 * The same when another page has come, as by a key, and takes the keyboard: the layer belonged to the one before.
 */
export function useOutsidePress(onPress: (event: Event) => boolean): () => void {
  const latest = useLatestRef(onPress);
  const isInside = useRef(false);
  useEffect(() => {
    const { pathname } = location;
    const onFocusIn = (event: FocusEvent) => {
      if (location.pathname !== pathname && (event.target as Element).closest("#root")) latest.current(event);
    };
    const onPointerDown = (event: PointerEvent) => {
      if (!isInside.current && latest.current(event)) closingPresses.add(event);
      isInside.current = false;
    };
    document.addEventListener("pointerdown", onPointerDown);
    document.addEventListener("focusin", onFocusIn);
    return () => {
      document.removeEventListener("pointerdown", onPointerDown);
      document.removeEventListener("focusin", onFocusIn);
    };
  }, [latest]);
  return () => {
    isInside.current = true;
  };
}

/** Everything around a dialog is out of reach while it is open: for the pointer, the keyboard and screen readers. */
export function useInertSurroundings(layer: RefObject<HTMLElement | null>, isEnabled = true): void {
  useLayoutEffect(() => {
    const element = layer.current;
    if (!isEnabled || !element) return;
    const others = [...document.body.children].filter(
      (child): child is HTMLElement =>
        child instanceof HTMLElement && !child.contains(element) && !("staysReachable" in child.dataset),
    );
    for (const other of others) block(other, 1);
    return () => {
      for (const other of others) block(other, -1);
    };
  }, [layer, isEnabled]);
}

/** Dialogs may close in any order: an element is in reach again when the last one lets go of it. */
function block(element: HTMLElement, change: 1 | -1): void {
  const count = (blockersByElement.get(element) ?? 0) + change;
  blockersByElement.set(element, count);
  element.inert = count > 0;
}
const blockersByElement = new WeakMap<HTMLElement, number>();

function focusableIn(element: HTMLElement): HTMLElement[] {
  return [...element.querySelectorAll<HTMLElement>(focusable)].filter((each) => each.checkVisibility());
}
