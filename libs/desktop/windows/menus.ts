import { DesktopMenuAction } from "#libs/shared/ipc_channels.ts";
import type { MenuItem, Shell, ShellWindow } from "#libs/shell/shell.ts";
import type { AppWindows } from "./app_windows.ts";

const NEW_TAB_KEYS = "CommandOrControl+T";
const NEW_WINDOW_KEYS = "CommandOrControl+Shift+N";

/** The menus of the system and the keys that they show. */
export class Menus {
  private dueCount = 0;
  /** Shown in the menus, but run by `listenToKeys`: so they work where there is no menu bar too. */
  private readonly actionsByKeys: Record<string, () => void> = {
    [NEW_TAB_KEYS]: () => this.windows.notifyMain("ipcListenOnDesktopMenuAction", DesktopMenuAction.NEW_TAB),
    [NEW_WINDOW_KEYS]: () => void this.windows.create(),
  };

  constructor(
    private readonly shell: Pick<Shell, "menus">,
    private readonly windows: AppWindows,
  ) {}

  install(): void {
    this.rebuild();
    this.shell.menus.setDock([{ label: "New Window", click: () => void this.windows.create() }]);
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
    this.rebuild();
  }

  listenToKeys(window: ShellWindow): void {
    window.setAccelerators(Object.keys(this.actionsByKeys));
    window.on("accelerator", (keys) => this.actionsByKeys[keys]?.());
  }

  private rebuild(): void {
    this.shell.menus.setApplication(this.template());
  }

  private template(): MenuItem[] {
    const item = (id: string, label: string, accelerator: string): MenuItem => {
      return { id, label, accelerator, registerAccelerator: false, click: this.actionsByKeys[accelerator] };
    };
    return [
      { label: "Kessaro", role: "appMenu" },
      {
        label: "File",
        submenu: [
          item("newTab", "New Tab", NEW_TAB_KEYS),
          item("newWindow", "New Window", NEW_WINDOW_KEYS),
          { type: "separator" },
          { id: "dueCards", label: `Flashcards due: ${this.dueCount}`, enabled: false },
        ],
      },
      { label: "Edit", role: "editMenu" },
      { label: "Window", role: "windowMenu" },
    ];
  }
}
