/*
 * Keeps the list of open windows and hands each report of the browser and its companion to the
 * window it concerns, found by the browser's id for it. Reports that name no window go to the
 * focused one, or else to the one created last. Windows join the list in `create` and leave it on
 * their own "closed" event; the last one to leave calls `allClosed`.
 */
import { fromServedAddress, toServedAddress } from "#libs/shared/page_bridge.ts";
import { AppWindow, type WindowSurroundings } from "./app_window.ts";
import type { MenuItem, Rect, ShellWindows, WindowOptions } from "./shell.ts";

/** All windows of the application. */
export class Windows implements ShellWindows {
  private open: AppWindow[] = [];
  private areas: Rect[] = [];
  private menuItemsByAccelerator = new Map<string, MenuItem>();
  private lastId = 0;

  constructor(
    private around: WindowSurroundings,
    private allClosed: () => void,
  ) {
    around.companion.on("windows", (windows) => {
      for (const facts of windows) this.open.find((window) => window.browserId === facts.id)?.update(facts);
    });
    around.companion.on("zoom", (browserId, factor) => {
      this.open.find((window) => window.browserId === browserId)?.zoomed(factor);
    });
    around.browser.on("stray-page", (served) => {
      const address = fromServedAddress(served);
      // With no window open, the address is dropped.
      (this.focused() ?? this.open.at(-1))?.emit("new-window", { address });
    });
    around.browser.on("language-settings", () => {
      (this.focused() ?? this.open.at(-1))?.emit("language-settings");
    });
  }

  async start() {
    // A failure of both sources leaves an empty list, so starting does not fail for want of
    // displays.
    const { browser, companion } = this.around;
    // Older browsers tell only the extension.
    this.areas = await browser.displays().catch(() => companion.displays().catch(() => []));
  }

  /** The browser has ended. */
  lose() {
    for (const window of this.open) window.lose();
  }

  restore() {
    for (const window of this.open) void window.open();
  }

  create(options: WindowOptions = {}) {
    const window = new AppWindow(++this.lastId, options, this.around);
    this.open.push(window);
    // The map is read at the key press, so a window created earlier also follows a later
    // `setMenuItems`.
    window.on("accelerator", (text) => this.menuItemsByAccelerator.get(text)?.click?.(window));
    window.once("closed", () => {
      // A new array takes the place of the old one, so a loop over the windows skips none when one
      // closes during it. The window is out of the list before `allClosed` runs.
      this.open = this.open.filter((other) => other !== window);
      if (this.open.length === 0) this.allClosed();
    });
    return window;
  }

  /** Items of the application menu that a key combination calls in every window. */
  setMenuItems(itemsByAccelerator: Map<string, MenuItem>) {
    this.menuItemsByAccelerator = itemsByAccelerator;
    this.around.menuAccelerators = [...itemsByAccelerator.keys()];
    for (const window of this.open) window.tellSettings();
  }

  all() {
    return [...this.open];
  }

  focused() {
    return this.open.find((window) => window.isFocused());
  }

  displays() {
    return this.areas;
  }

  async evaluateHidden(address: string, script: string) {
    const page = await this.around.browser.openHidden(toServedAddress(address));
    try {
      await page.session.untilLoaded();
      return await page.session.evaluate(script);
    } finally {
      // The hidden page is closed also when loading or the script fails.
      await this.around.browser.closePage(page);
    }
  }
}
