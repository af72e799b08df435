/*
 * Runs the real application against a small local HTTP server that hands out translation
 * catalogues, and checks in which language its sidebar comes up. The server's address reaches the
 * application through the environment, so the server has to listen before the application starts.
 * Both tests share one application with what it has stored: the first ends in German, and the
 * second begins there.
 */
import { type EventEmitter, once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";

/** Stands in for the web application, where the translations come from. */
const catalogues: Record<string, object> = {
  "/assets/translations/de.json": { "All notes": "Alle Notizen", Today: "Tag", Search: "", "type a hint)": "Tipp)" },
  "/assets/translations/de_static.json": { Today: "Heute" },
};
const webApp = createServer((request, response) => {
  const catalogue = catalogues[request.url!];
  // Closing each connection after its answer means that no later request can come over an old one
  // once the server stops listening.
  response.writeHead(catalogue ? 200 : 404, { "access-control-allow-origin": "*", connection: "close" });
  response.end(JSON.stringify(catalogue ?? { error: "missing" }));
});

let application: Application;
let env: Record<string, string>;
beforeAll(async () => {
  await once(webApp.listen(0, "127.0.0.1"), "listening");
  env = { KESSARO_WEB_APP: `http://127.0.0.1:${(webApp.address() as AddressInfo).port}` };
  application = await Application.start({ env });
});
afterAll(async () => {
  await application?.stop();
  webApp.close();
});

test("a language chosen later on another device comes after one restart, and stays without a connection", async () => {
  let page = await application.window();
  await page.locator("aside").waitFor();
  await page.evaluate(() =>
    localStorage.setItem("translation_languagecode", '{"languageCode":"fr","lastChangedAt":5}'),
  );
  await page.keyboard.press("Control+r");
  // The account takes the device's choice, and then another device makes a later one.
  const chooseGerman = async () => {
    // Runs in the page and is polled: it returns false until the account holds "fr", and then
    // stores "de" with the later time 9 against 5.
    const account = (globalThis as any).UserDataStore?.leechThreshold.getCollection();
    const [stored] = account?.find({ key: "currentLanguageSetting" }).fetch() ?? [];
    if (document.documentElement.lang !== "fr" || stored?.value.languageCode !== "fr") return false;
    await account.update(stored._id, { $set: { value: { languageCode: "de", lastChangedAt: 9 } } });
    return true;
  };
  await expect.poll(() => page.evaluate(chooseGerman).catch(() => false), { timeout: 30_000 }).toBe(true);
  // The listener is set before the key press, or a quick end of the browser could be missed.
  const hasEnded = once(page.context().browser()! as unknown as EventEmitter, "disconnected");
  await page.keyboard.press("Control+r");
  await hasEnded;

  // From here on no catalogue can be fetched, so the German names must come from what the
  // application kept.
  webApp.close();
  await application.connectAnew();
  page = await application.window();
  const rows = () => page.locator("aside [data-row] > span:first-of-type").allTextContents();
  await page.locator("aside").waitFor();
  // "Today" stands in both catalogues, and the static one wins over "Tag". The empty "Search" and
  // the absent "Flashcards" stay English.
  expect(await rows()).toEqual(["Search", "Heute", "Flashcards", "Alle Notizen", "New document"]);
  const hint = () => getComputedStyle(document.documentElement).getPropertyValue("--text-type-a-hint");
  expect(await page.evaluate(hint)).toBe('"Tipp)"');
  // Noted last, and only by a start that does not lead to another.
  await page.waitForFunction(() => localStorage.getItem("lastPowerupNameLanguage") === "de");
});

test("a stored language that is none leaves the application in English", async () => {
  const page = await application.window();
  await page.evaluate(() =>
    localStorage.setItem("translation_languagecode", '{"languageCode":"n o!","lastChangedAt":99}'),
  );
  await page.keyboard.press("Control+r");
  await page.locator("aside").getByText("All notes").waitFor();
  await page.keyboard.press("Control+n");
  await page.keyboard.type("Cells");
  await page.locator("aside").getByText("All notes").click();
  await page.getByText("Edited just now").waitFor();
});
