import type { Shell, ShellWindow } from "#libs/shell/shell.ts";

function isWebUrl(address: string): boolean {
  return /^https?:\/\//i.test(address);
}

/** Opens what lies outside the application. Only web addresses open without a question. */
export class Links {
  constructor(private readonly shell: Pick<Shell, "dialogs" | "system">) {}

  /** The address reaches the other program complete and unchanged. */
  async openPersonalLink(address: string, window?: ShellWindow): Promise<void> {
    if (isWebUrl(address) || (await this.isConfirmed("Open this link in another program?", address, window))) {
      await this.shell.system.openExternal(address);
    }
  }

  /** Answers an empty text, or what went wrong. */
  async openLocalPath(path: string, window?: ShellWindow): Promise<string> {
    if (!(await this.isConfirmed("Open this file with its default program?", path, window))) return "";
    return this.shell.system.openPath(path);
  }

  private isConfirmed(message: string, target: string, window?: ShellWindow): Promise<boolean> {
    const detail = `${target}\n\nIt may start a program on this computer. Open it only if you know where it comes from.`;
    return this.shell.dialogs.confirm({ title: "Kessaro", message, detail, confirmLabel: "Open" }, window);
  }
}
