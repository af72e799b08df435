import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { Router } from "#client/window/routes/router.ts";

export type RequiredPage = {
  /** Reactive. `isShown` is for a page that stays longer than what brought it. */
  isRequired(isShown: boolean): boolean;
} & (
  | {
      /** Takes the window without an address: that stays where the user wanted to go. */
      show(): void;
    }
  | {
      /** A screen of a feature, by the name of its route. It counts only where that is registered. */
      route: string;
    }
);

/** Pages that come before everything else while their state lasts, the first one first. None of them adds to the history. */
export class RequiredPages {
  private shown: RequiredPage | undefined;
  /** Where the user wanted to go, while the window is at the address of a required page. */
  private wantedPath: string | undefined;

  constructor(
    private readonly router: Router,
    private readonly pages: readonly RequiredPage[],
  ) {}

  /** True when a required page has the window. Asking again changes nothing. */
  check(): boolean {
    return Tracker.nonreactive(() => {
      const [before, required] = [this.shown, this.findRequired()];
      this.shown = required;
      if (!required) return false;
      if ("route" in required) this.leadTo(required.route, required !== before);
      else if (required !== before) required.show();
      return true;
    });
  }

  /** From now on the window goes to a page when it is required, and back when it no longer is. */
  watch(): void {
    const read = () => {
      // Both ways: `shown` may change without anything that was read changing.
      for (const page of this.available()) {
        page.isRequired(false);
        page.isRequired(true);
      }
    };
    Tracker.runOnDepsChange(read, () => setTimeout(() => this.showWhatIsDue()), "required-page-redirects");
  }

  /** Resolves when the window shows what the user wanted to see. */
  async waitUntilNoneIsRequired(): Promise<void> {
    await this.waitUntil(() => !this.findRequired());
    this.showWhatIsDue();
  }

  /** Resolves when the window shows one of them. */
  async waitUntilOneIsRequired(): Promise<void> {
    await this.waitUntil(() => !!this.findRequired());
    this.check();
  }

  private waitUntil(isSo: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      Tracker.autorun((wait) => {
        if (!isSo()) return;
        wait.stop("over");
        resolve();
      }, "waitUntilRequiredPagesChange");
    });
  }

  private showWhatIsDue(): void {
    const before = this.shown;
    if (this.check() || !before) return;
    const { wantedPath } = this;
    this.wantedPath = undefined;
    if (this.isAtRequiredPage()) this.router.redirect(wantedPath ?? "/");
    else this.router.reload();
  }

  private leadTo(route: string, isNew: boolean): void {
    const { name, path } = this.router.current();
    if (name === route && !isNew) return;
    if (!this.isAtRequiredPage()) this.wantedPath = path;
    this.router.redirect(this.router.pathFor(route));
  }

  private isAtRequiredPage(): boolean {
    const { name } = this.router.current();
    return this.pages.some((page) => "route" in page && page.route === name);
  }

  private findRequired(): RequiredPage | undefined {
    return this.available().find((page) => page.isRequired(page === this.shown));
  }

  private available(): RequiredPage[] {
    return this.pages.filter((page) => !("route" in page) || this.router.has(page.route));
  }
}
