import { createServer, type Server } from "node:net";
import { afterEach, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";

let application: Application;
afterEach(() => application?.stop());

const shot = async (name: string) => {
  const p = (await application.windows(1))[0];
  await p.screenshot({ path: `/tmp/try/week/${name}.png` });
};

test("all ports but one are taken", async () => {
  const servers: Server[] = [];
  for (let port = 9320; port < 9999; port++) {
    const server = createServer();
    servers.push(server);
    await new Promise<void>((r) => {
      server.on("error", () => r());
      server.listen(port, "127.0.0.1", r);
    });
  }
  const t = Date.now();
  application = await Application.start();
  const page = await application.window();
  console.log("started", Date.now() - t);
  await page.waitForTimeout(5000);
  await shot("p1");
  await page.getByText("Write your first note").waitFor({ timeout: 90000 });
  console.log("ready", Date.now() - t);
  await press(page, "Control+n");
  await page.waitForTimeout(500);
  await press(page, "late ports", "Enter", "one");
  for (let i = 0; i < 20; i++) {
    await page.waitForTimeout(5000);
    await shot(`p${2 + (i % 3)}`);
    console.log(
      Date.now() - t,
      application.processes().length,
      application
        .debugLog()
        .split("\n")
        .filter((l) => /sqlite/i.test(l))
        .slice(-2),
      (await page.locator("body").innerText()).slice(0, 400).replaceAll("\n", "|"),
    );
  }
  for (const s of servers) s.close();
});
