import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import type { Browser } from "./browser.ts";
import type { DevToolsSession } from "./devtools_pipe.ts";
import type { ShellSession } from "./shell.ts";

interface Languages {
  available: string[];
  selected: string[];
}

/**
 * The browser's own spell check. The languages are chosen here or in the browser's menu over a text, which is the same setting. It
 * fetches a dictionary from its maker for each, and begins with none (`prepareProfile`).
 */
export class SpellChecker implements Checker {
  /** Somebody may choose several languages quickly: the last choice counts. */
  private readonly settingsPage = new SimpleFlag("settingsPage");
  private chosen: string[] = [];

  constructor(private browser: Browser) {}

  languages(): Promise<Languages> {
    return this.onSettingsPage((page) =>
      page.evaluate(`Promise.all([
        chrome.languageSettingsPrivate.getLanguageList(),
        chrome.settingsPrivate.getPref("spellcheck.dictionaries"),
      ]).then(([languages, { value }]) => {
        const available = languages.filter((language) => language.supportsSpellcheck).map(({ code }) => code);
        return { available, selected: available.filter((code) => value.includes(code)) };
      })`),
    );
  }

  async select(languages: string[]) {
    this.chosen = languages;
    await this.onSettingsPage((page) =>
      page.evaluate(`chrome.settingsPrivate.setPref("spellcheck.dictionaries", ${JSON.stringify(this.chosen)}, "")`),
    );
  }

  /** The browser offers these settings to its own settings page only, so that one is opened for a moment, minimised. */
  private onSettingsPage<Value>(work: (page: DevToolsSession) => Promise<Value>): Promise<Value> {
    return this.settingsPage.withLock(async () => {
      // It can be reached only from another page.
      const page = await this.browser.openMinimized("about:blank");
      try {
        await page.session.send("Page.navigate", { url: "chrome://settings/languages" });
        // The page itself takes seconds, and nobody looks at it.
        await page.session.untilLoaded("!!chrome.languageSettingsPrivate && !window.stop()");
        return await work(page.session);
      } finally {
        await this.browser.closePage(page);
      }
    });
  }
}

type Checker = ShellSession["spellChecker"];
