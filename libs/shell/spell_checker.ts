import type { Browser } from "./browser.ts";
import type { DevToolsSession } from "./devtools_pipe.ts";
import type { ShellSession } from "./shell.ts";

interface SpellCheckLanguages {
  available: string[];
  selected: string[];
}

/** The browser offers these settings to its own settings page only, so that one is opened for a moment, minimised. */
export class SpellChecker implements Checker {
  private known: Promise<SpellCheckLanguages> | undefined;

  constructor(private browser: Browser) {}

  languages(): Promise<SpellCheckLanguages> {
    this.known ??= this.onSettingsPage(async (page) => ({
      available: await page.evaluate(`chrome.languageSettingsPrivate.getLanguageList()
        .then((languages) => languages.filter((language) => language.supportsSpellcheck).map(({ code }) => code))`),
      selected: (await readSetting(page, IS_ON)) ? await readSetting(page, DICTIONARIES) : [],
    }));
    this.known.catch(() => {
      this.known = undefined;
    });
    return this.known;
  }

  async select(languages: string[]) {
    const { available } = await this.languages();
    const selected = available.filter((language) => languages.includes(language));
    await this.onSettingsPage(async (page) => {
      await writeSetting(page, DICTIONARIES, selected);
      await writeSetting(page, IS_ON, selected.length > 0);
    });
    this.known = Promise.resolve({ available, selected });
  }

  private async onSettingsPage<Value>(work: (page: DevToolsSession) => Promise<Value>): Promise<Value> {
    // The browser opens this page only from another one.
    const page = await this.browser.openMinimized("about:blank");
    try {
      await page.session.send("Page.navigate", { url: "chrome://settings/languages" });
      await page.session.untilLoaded();
      return await work(page.session);
    } finally {
      await this.browser.closePage(page);
    }
  }
}

type Checker = ShellSession["spellChecker"];

const IS_ON = "browser.enable_spellchecking";
const DICTIONARIES = "spellcheck.dictionaries";

function readSetting(page: DevToolsSession, name: string) {
  return page.evaluate(`chrome.settingsPrivate.getPref("${name}").then(({ value }) => value)`);
}

function writeSetting(page: DevToolsSession, name: string, value: unknown) {
  return page.evaluate(`chrome.settingsPrivate.setPref("${name}", ${JSON.stringify(value)}, "")`);
}
