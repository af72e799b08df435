import { type ApplicationMenuItem, DesktopMenuAction } from "#libs/shared/ipc_channels.ts";
import type { MenuItem, Shell, ShellWindow } from "#libs/shell/shell.ts";
import type { AppWindowRegistry } from "./app_windows.ts";
import { zoomWindow } from "./zoom.ts";

const NEW_WINDOW_KEYS = "CommandOrControl+Shift+N";

/** The menus of the system and the keys that they show. */
export class Menus {
  private dueCount = 0;

  constructor(
    private readonly shell: Pick<Shell, "app" | "menus">,
    private readonly windows: AppWindowRegistry,
  ) {}

  install(): void {
    this.rebuildApplicationMenu();
    this.shell.menus.setDock([{ label: "New Window", click: () => void this.windows.createWindow() }]);
    this.shell.menus.setEditableItems([
      {
        id: "paste-without-formatting",
        label: "Paste without formatting",
        click: (window) => this.windows.notify(window, "ipcListenOnPasteWithoutFormatting"),
      },
      {
        id: "paste-all-in-one-bullet",
        label: "Paste all in one bullet",
        click: (window) => this.windows.notify(window, "ipcListenOnPasteAllInOneBullet"),
      },
    ]);
  }

  /** Anything but a number changes nothing. */
  setDueCount(count: unknown): void {
    if (typeof count !== "number" || !Number.isFinite(count)) return;
    this.dueCount = Math.max(0, Math.floor(count));
    this.rebuildApplicationMenu();
  }

  /** The menu shows this key too, but there may be no menu bar to run it. */
  openWindowsByKey(window: ShellWindow): void {
    window.setAccelerators([NEW_WINDOW_KEYS]);
    window.on("accelerator", () => void this.windows.createWindow());
  }

  /** For a page to draw: the windows have no menu bar. */
  describe(): ApplicationMenuItem[][] {
    return this.groups().map((items) =>
      items.map(({ id, label = "", accelerator, click }) => ({ id: click && id, label, accelerator })),
    );
  }

  /** What the person has chosen in the menu that the window's page has drawn. */
  run(id: string, window: ShellWindow): void {
    const items = this.groups().flat();
    items.find((item) => item.id === id)?.click?.(window);
  }

  private groups(): MenuItem[][] {
    return this.getMenuTemplate().map(({ submenu = [] }) => submenu);
  }

  private rebuildApplicationMenu(): void {
    this.shell.menus.setApplication(this.getMenuTemplate());
  }

  private getMenuTemplate(): MenuItem[] {
    const withKeys = (id: string, label: string, accelerator: string, click: MenuItem["click"]): MenuItem => {
      return { id, label, accelerator, registerAccelerator: false, click };
    };
    return [
      {
        label: "File",
        submenu: [
          // Its key is the page's own: by way of this process it would arrive behind keys that were pressed later.
          withKeys("newTab", "New Tab", "CommandOrControl+T", () =>
            this.windows.sendDesktopMenuAction(DesktopMenuAction.NEW_TAB),
          ),
          withKeys("newWindow", "New Window", NEW_WINDOW_KEYS, () => void this.windows.createWindow()),
          { id: "dueCards", label: `Flashcards due: ${this.dueCount}`, enabled: false },
        ],
      },
      {
        // Their keys are the browser's own.
        label: "View",
        submenu: [
          withKeys("zoomIn", "Zoom In", "CommandOrControl+=", (window) => void zoomWindow(window, "in")),
          withKeys("zoomOut", "Zoom Out", "CommandOrControl+-", (window) => void zoomWindow(window, "out")),
          withKeys("actualSize", "Actual Size", "CommandOrControl+0", (window) => void window?.setZoomFactor(1)),
        ],
      },
      {
        label: "Window",
        submenu: [
          { id: "closeWindow", label: "Close Window", click: (window) => window?.close() },
          { id: "quit", label: "Quit Kessaro", click: () => this.shell.app.quit() },
        ],
      },
    ];
  }
}
