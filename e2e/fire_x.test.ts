/*
 * Damages the stored notes and records what the window then shows. One test halves the database
 * file while the application is down, the other removes and moves the folder while it runs.
 * Nothing is asserted: screenshots, page text and the end of the log are left for a person to
 * read, and a test fails only when a step throws.
 */
import { readdirSync, renameSync, rmSync, statSync, truncateSync } from "node:fs";
import path from "node:path";
import { afterEach, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";

let application: Application;
afterEach(() => application?.stop());
const shot = async (name: string) => {
  const p = (await application.windows(1))[0];
  await p.screenshot({ path: `/tmp/try/week/${name}.png` });
};
const body = async () => {
  const p = (await application.windows(1))[0];
  return (await p.locator("body").innerText()).replaceAll("\n", "|").slice(0, 800);
};
/**
 * Needs an application that has already made its notes folder. The first entry with the prefix is
 * taken, and the printed listing shows what else was there.
 */
const folder = () => {
  const f = path.join(application.homeFolder, "kessaro");
  console.log(readdirSync(f));
  return path.join(f, readdirSync(f).find((e) => e.startsWith("kessaro-local"))!);
};

test("cut", async () => {
  application = await Application.start();
  let page = await application.window();
  await press(page, "Control+n", "cut file", "Enter");
  for (let i = 0; i < 20; i++) await press(page, `line ${i}`, "Enter");
  await page.waitForTimeout(3000);
  await application.kill("SIGTERM");
  const file = path.join(folder(), "kessaro.db");
  console.log(readdirSync(folder()), statSync(file).size);
  // Done after the application has ended, so it meets the damage at its next start. A file of
  // 100,001 bytes is cut to 50,000.
  truncateSync(file, Math.floor(statSync(file).size / 2));
  await application.restart();
  page = await application.window();
  await page.waitForTimeout(6000);
  await shot("c1");
  console.log(await body());
  console.log(application.debugLog().split("\n").slice(-30).join("\n"));
});

test("removed", async () => {
  application = await Application.start();
  const page = await application.window();
  await press(page, "Control+n", "removed folder", "Enter", "one", "Enter");
  await page.waitForTimeout(3000);
  const f = folder();
  rmSync(f, { recursive: true });
  await press(page, "written after", "Enter");
  await page.waitForTimeout(6000);
  await shot("c2");
  console.log(await body());
  await press(page, "written later", "Enter");
  await page.waitForTimeout(2000);
  // The folder was deleted above, so this works only if the application has made it anew.
  // Otherwise the rename throws and ends the test.
  renameSync(f, f + "-moved");
  await press(page, "written much later", "Enter");
  await page.waitForTimeout(5000);
  await shot("c3");
  console.log(await body());
  renameSync(f + "-moved", f);
  await page.getByRole("button", { name: "Reload" }).click();
  await page.waitForTimeout(5000);
  await shot("c4");
  console.log(await body());
  console.log(application.debugLog().split("\n").slice(-30).join("\n"));
});
