import type { ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { useReactive } from "../hooks/use_reactive.ts";
import { showBeforeNextKey } from "./before_next_key.ts";
import { type MenuEntry, MenuPopup } from "./menu.tsx";
import type { Placement, PopupAnchor } from "./placement.ts";

interface MenuAtPlace {
  /** Another one for each menu: one that follows another at once takes the focus as well. */
  key: number;
  anchor: PopupAnchor;
  options: readonly MenuEntry[];
  placement?: Placement;
}

const shownMenu = new ReactiveVar<MenuAtPlace | undefined>(undefined, Object.is, "shownMenu");
let lastKey = 0;

/**
 * Opens a menu from an event: at the pointer for a right click, below the element when the keyboard asked for it.
 * It takes the place of the browser's own menu. Its options may have to be loaded first.
 */
export function showContextMenu(
  event: { clientX: number; clientY: number; preventDefault(): void; currentTarget: EventTarget | null },
  options: readonly MenuEntry[] | Promise<readonly MenuEntry[]>,
): void {
  event.preventDefault();
  const isFromKeyboard = event.clientX === 0 && event.clientY === 0 && event.currentTarget instanceof Element;
  const anchor = isFromKeyboard ? (event.currentTarget as Element) : { x: event.clientX, y: event.clientY };
  if (options instanceof Promise) void options.then((loaded) => showMenu(anchor, loaded));
  else showMenu(anchor, options);
}

/** Opens a menu beside an element or a point, for code that draws without components. */
export function showMenu(anchor: PopupAnchor, options: readonly MenuEntry[], placement?: Placement): void {
  shownMenu.set({ key: ++lastKey, anchor, options, placement });
  showBeforeNextKey();
}

export function closeMenu(): void {
  shownMenu.set(undefined);
  showBeforeNextKey();
}

export function ShownMenu(): ReactElement | null {
  const menu = useReactive(() => shownMenu.get(), [], "ShownMenu");
  if (!menu) return null;
  // In a low window it may cover the point, so that all of it is seen.
  const usualPlacement = menu.anchor && "getBoundingClientRect" in menu.anchor ? "bottom-start" : "right-start";
  const { key, placement = usualPlacement, ...content } = menu;
  return <MenuPopup key={key} {...content} placement={placement} gap={2} onClose={() => shownMenu.set(undefined)} />;
}
