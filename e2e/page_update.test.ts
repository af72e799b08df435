/*
 * Copies the built page into the user data folder as version 99.0.0 while the application runs,
 * asks it to quit and install, and checks that both windows come back with the note written
 * before. The copy differs from its source only in the names of its scripts and in its version
 * file, so a script's name is what tells the new page from the old one.
 */
import { cpSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, test } from "vitest";
import { ONE_WAY_CHANNEL } from "#libs/shared/ipc_channels.ts";
import type { PageBridge } from "#libs/shared/page_bridge.ts";
import { Application } from "./application.ts";
import { writeDocument } from "./written_notes.ts";

declare const kessaroShell: PageBridge;

let application: Application;
afterEach(() => application?.stop());

/** The present build under a higher version. As in any other build, its scripts have names of their own. */
function plantNewBuild(userDataFolder: string): void {
  const folder = path.join(userDataFolder, "build_overrides", "99.0.0");
  cpSync(path.join(import.meta.dirname, "..", "dist", "page"), folder, { recursive: true });
  const assets = path.join(folder, "assets");
  const scripts = readdirSync(assets).filter((name) => /-[\w-]{8}\.m?js$/.test(name));
  const known = new Set(scripts);
  // Swaps the last four characters before the ending: index-AbCdEfGh.js becomes index-AbCd_new.js.
  // A match in the text that is no copied script keeps its name.
  const newName = (name: string) => (known.has(name) ? name.replace(/.{4}(?=\.m?js$)/, "_new") : name);
  for (const file of [path.join(folder, "index.html"), ...scripts.map((name) => path.join(assets, name))]) {
    writeFileSync(file, readFileSync(file, "utf8").replace(/[\w.-]+-[\w-]{8}\.m?js/g, newName));
  }
  // Renamed only now, because the loop above still opens the scripts by their old names.
  for (const name of scripts) renameSync(path.join(assets, name), path.join(assets, newName(name)));
  writeFileSync(path.join(folder, "version.json"), '{"current":"99.0.0"}');
}

test("all windows show the notes again once they have taken a new build of the page", async () => {
  application = await Application.start();
  const page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Cell biology");
  await application.openWindow();
  const windows = await application.windows(2);
  plantNewBuild(application.userDataFolder);
  await page.evaluate((channel) => kessaroShell.send(channel), ONE_WAY_CHANNEL.requestQuitAndInstall);
  for (const window of windows) {
    // The old page shows the same note, so the new script must be seen first; otherwise the next
    // wait could pass before the page has changed.
    await window.waitForFunction(() => [...document.scripts].some(({ src }) => src.includes("_new.js")));
    await window.locator("aside").getByText("Cell biology").waitFor();
  }
  expect(application.pageErrors).toEqual([]);
});
