import { DesktopMenuAction } from "#libs/shared/ipc_channels.ts";
import type { Shell } from "#libs/shell/shell.ts";
import type { SettingsStore } from "../settings_store.ts";
import type { AppWindowRegistry } from "./app_windows.ts";

/** The shortcuts that work while another program has the focus. People can change them or switch them off. */
export class GlobalShortcuts {
  private readonly shortcuts = [
    {
      id: "operatingSystemQuickAddOpen",
      standard: "CommandOrControl+Alt+Shift+`",
      standardName: "fallback global quick add shortcut:",
      press: () => {
        this.windows.bringToFront();
        this.windows.sendDesktopMenuAction(DesktopMenuAction.OPEN_QUICK_ADD);
      },
    },
    {
      id: "operatingSystemFocus",
      standard: "CommandOrControl+Alt+Shift+R",
      standardName: "fallback global shortcut:",
      press: () => this.windows.bringToFront(),
    },
  ] as const;

  constructor(
    private readonly shell: Pick<Shell, "shortcuts">,
    private readonly settings: SettingsStore,
    private readonly windows: AppWindowRegistry,
  ) {}

  async registerGlobalShortcuts(): Promise<void> {
    for (const { id, standard, standardName, press } of this.shortcuts) {
      const accelerator = this.settings.get(`globalShortcuts.${id}`) ?? standard;
      if (!accelerator) continue;
      const isRegistered = await this.tryToRegister(accelerator, press, `global shortcut '${accelerator}':`);
      if (!isRegistered && accelerator !== standard) await this.tryToRegister(standard, press, standardName);
    }
  }

  /** `false` for no shortcut. */
  async change(id: string, accelerator: string | false): Promise<void> {
    const shortcut = this.shortcuts.find((known) => known.id === id);
    if (!shortcut) throw new Error(`There is no global shortcut "${id}"`);
    // Each window tells them when it starts.
    if (accelerator === (this.settings.get(`globalShortcuts.${shortcut.id}`) ?? shortcut.standard)) return;
    console.log("Updating global shortcut", id, accelerator);
    this.settings.set(`globalShortcuts.${shortcut.id}`, accelerator);
    await this.updateGlobalShortcuts();
  }

  private async updateGlobalShortcuts(): Promise<void> {
    this.shell.shortcuts.unregisterAll();
    await this.registerGlobalShortcuts();
  }

  /** Answers false for keys that cannot be read. Keys that the system declines are left at that: another program has them. */
  private async tryToRegister(accelerator: string, press: () => void, name: string): Promise<boolean> {
    try {
      await this.shell.shortcuts.register(accelerator, press);
      return true;
    } catch (error) {
      console.warn(`Failed to register ${name}`, error);
      return false;
    }
  }
}
