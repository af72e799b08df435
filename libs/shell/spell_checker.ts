import { EventEmitter } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import type { Browser } from "./browser.ts";
import type { DevToolsSession } from "./devtools_pipe.ts";
import type { ShellSession } from "./shell.ts";

/**
 * The browser's own spell check. It fetches a dictionary from its maker as soon as somebody types, so pages check nothing
 * until a language has been chosen; the choice is kept beside the browser's own settings.
 */
export class SpellChecker extends EventEmitter<{ change: [] }> implements Checker {
  private selected: string[] = [];
  private available: string[] | undefined;
  /** Somebody may choose several languages quickly: the last choice counts. */
  private readonly settingsPage = new SimpleFlag("settingsPage");

  constructor(private browser: Browser) {
    super();
  }

  get isOn() {
    return this.selected.length > 0;
  }

  start() {
    try {
      this.selected = JSON.parse(readFileSync(this.file(), "utf8"));
    } catch {
      // Nobody has chosen yet.
    }
  }

  async languages() {
    const available: string[] = (this.available ??= await this.onSettingsPage((page) =>
      page.evaluate(`chrome.languageSettingsPrivate.getLanguageList()
        .then((languages) => languages.filter((language) => language.supportsSpellcheck).map(({ code }) => code))`),
    ));
    return { available, selected: this.selected };
  }

  async select(languages: string[]) {
    const { available } = await this.languages();
    const selected = available.filter((language) => languages.includes(language));
    const value = JSON.stringify(selected);
    await this.onSettingsPage((page) =>
      page.evaluate(`chrome.settingsPrivate.setPref("spellcheck.dictionaries", ${value}, "")`),
    );
    writeFileSync(this.file(), value);
    this.selected = selected;
    this.emit("change");
  }

  private file() {
    return path.join(this.browser.profileFolder, "spell_check_languages.json");
  }

  /** The browser offers these settings to its own settings page only, so that one is opened for a moment, minimised. */
  private onSettingsPage<Value>(work: (page: DevToolsSession) => Promise<Value>): Promise<Value> {
    return this.settingsPage.withLock(async () => {
      // It can be reached only from another page.
      const page = await this.browser.openMinimized("about:blank");
      try {
        await page.session.send("Page.navigate", { url: "chrome://settings/languages" });
        await page.session.untilLoaded();
        return await work(page.session);
      } finally {
        await this.browser.closePage(page);
      }
    });
  }
}

type Checker = ShellSession["spellChecker"];
