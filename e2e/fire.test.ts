import { once } from "node:events";
import { createServer } from "node:net";
import { afterEach, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";

let application: Application;
afterEach(() => application?.stop());

const shot = async (name: string) => {
  const p = (await application.windows(1))[0];
  await p.screenshot({ path: `/tmp/try/week/${name}.png` });
};

test("with all ports but one taken it starts, and keeps what is written meanwhile", async () => {
  const others = Array.from({ length: 679 }, (_, index) => createServer().listen(9320 + index, "127.0.0.1"));
  await Promise.all(others.map((server) => once(server, "listening")));
  application = await Application.start();
  let page = await application.window();
  const t = Date.now();
  await page.getByText("Write your first note").waitFor();
  await press(page, "Control+n");
  await page.locator(".outline-title:focus").waitFor();
  await press(page, "written early", "Enter", "first line");
  await expect.poll(() => application.debugLog(), { timeout: 60_000 }).toContain('"port":9999');
  console.log("ready", Date.now() - t);
  await page.waitForTimeout(2000);
  await application.restart();
  page = await application.window();
  await page.locator("main").getByText("first line").waitFor();
  for (const server of others) server.close();
});
