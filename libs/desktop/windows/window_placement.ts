import type { Rect, ShellWindow, WindowOptions } from "#libs/shell/shell.ts";
import type { DesktopSettings, SettingsStore } from "../settings_store.ts";

const SAVE_DELAY_MS = 200;
const SMALLEST_SIDE = 300;
const DEFAULT_SIZE = { width: 800, height: 600 };
/** How far a further window stands right of and below the one that it was opened from. */
const CASCADE_OFFSET = 24;

interface Surroundings {
  /** The window that a further one is opened from. */
  opener?: ShellWindow;
  stored?: DesktopSettings["windowState"];
  displays: Rect[];
}

/** Where a new window goes. Without bounds the system places it. */
export function placeWindow({ opener, stored, displays }: Surroundings): Pick<WindowOptions, "bounds" | "maximized"> {
  if (opener) {
    const { x, y, width, height } = opener.bounds();
    return { bounds: { x: x + CASCADE_OFFSET, y: y + CASCADE_OFFSET, width, height }, maximized: false };
  }
  // The display may have been unplugged since.
  const isWithinBounds = stored !== undefined && isWithinDisplayBounds(stored, displays);
  if (stored) console.log("isWithinBounds", isWithinBounds, JSON.stringify(stored));
  if (!isWithinBounds) return { maximized: true };
  const side = (name: "width" | "height") => Math.max(SMALLEST_SIDE, stored[name] || DEFAULT_SIZE[name]);
  const bounds = { x: stored.x, y: stored.y, width: side("width"), height: side("height") };
  return { bounds, maximized: stored.isMaximized };
}

function isWithinDisplayBounds({ x, y }: { x: number; y: number }, displays: Rect[]): boolean {
  return displays.some((area) => x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height);
}

/** Remembers the place of the window that was last moved, resized or closed. */
export function trackWindowState(window: ShellWindow, settings: SettingsStore): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const save = () => {
    if (window.destroyed) return;
    settings.set("windowState", { ...window.bounds(), isMaximized: window.isMaximized() });
  };
  window.on("bounds", () => {
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_DELAY_MS);
  });
  window.on("close", () => {
    clearTimeout(timer);
    save();
  });
}
