import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";

const PORT = "8931";
const sampleFolder = path.join(import.meta.dirname, "..", "docs", "sample_plugin");
let server: ChildProcess;
let application: Application;
let page: Page;

beforeAll(async () => {
  const program = path.join(sampleFolder, "serve.mjs");
  server = spawn(process.execPath, [program], { env: { ...process.env, PORT }, stdio: ["ignore", "pipe", "inherit"] });
  await once(server.stdout!, "data");
  application = await Application.start();
  page = await application.window();
});
afterAll(async () => {
  server?.kill();
  await application?.stop();
});

const runCommand = async (name: string) => {
  await page.keyboard.press("Control+Shift+P");
  await page.getByPlaceholder("Find a command").fill(name);
  await page.getByRole("option", { name }).first().click();
};

test("the sample plugin is installed, used, switched off and removed", async () => {
  await page.getByText("Write your first note").waitFor();
  await runCommand("Plugins");
  await page.getByRole("button", { name: "Build", exact: true }).first().click();
  await page.getByLabel("Address of the plugin").fill(`http://localhost:${PORT}`);
  const isActivated = page.waitForEvent("console", (message) => message.text().startsWith("Activated widget index"));
  await page.getByRole("button", { name: "Install", exact: true }).click();
  await isActivated;
  await page.getByRole("heading", { name: "Letter count" }).waitFor();
  await page.keyboard.press("Escape");

  await runCommand("Count Me");
  await page.keyboard.press("Control+Alt+B");
  const widget = page.frameLocator('iframe[title="Letter count: counter"]');
  await widget.getByText("Counted 1 times").waitFor();

  await runCommand("Plugins");
  await page.getByRole("switch", { name: "Letter count" }).click();
  await expect.poll(() => page.locator("iframe").count()).toBe(0);
  await page.getByRole("switch", { name: "Letter count" }).click();
  await expect.poll(() => page.locator("iframe[data-plugin-id=letter-count]").count()).toBeGreaterThan(0);
  await page.locator("[data-test=plugins]").getByRole("button", { name: "More" }).click();
  await page.getByText("Uninstall").click();
  await page.getByRole("button", { name: "Uninstall" }).click();
  await page.getByText("You haven't installed any plugins yet.").waitFor();
  expect(await page.locator("iframe").count()).toBe(0);
});

/** All moves but the first must come to nothing. It shows at the lower edge of the window which of them have succeeded. */
const hostilePage = `<!doctype html><script src="kessaro.js"></script><script>
kessaro.activate(async ({ focusedZibId }) => {
  const moves = {
    own: () => kessaro.call("getSynced", { key: "own" }),
    page: () => parent.document.title,
    storage: () => localStorage.length,
    file: () => fetch("app://js/index.html"),
    note: () => kessaro.call("getZib", { zibId: focusedZibId ?? "any" }),
    newNote: () => kessaro.call("createZib", { text: "owned" }),
    reset: () => kessaro.call("answerCard", { cardId: "any", score: 12 }),
    inherited: () => kessaro.call("constructor"),
    outside: () => kessaro.call("registerWidget", { fileName: "../other", location: "RightSidebar" }),
    flood: async () => {
      const id = (number) => "button" + number;
      for (let i = 0; i < 5000; i++) kessaro.call("registerZibMenuItem", { id: id(i), name: id(i) }).catch(() => {});
      await kessaro.call("registerZibMenuItem", { id: "last", name: "last" });
    },
  };
  const succeeded = [];
  for (const [name, move] of Object.entries(moves)) {
    try { await move(); succeeded.push(name); } catch {}
  }
  const html = "<b>Succeeded: " + succeeded.join() + "</b><img src=x onerror=\\"document.title='owned'\\">";
  await kessaro.call("registerStatusBarItem", { id: "result", html });
  while (true);
});
</script>`;

test("a hostile plugin reaches nothing, and holds up nobody", async () => {
  const pages: Record<string, string> = {
    "/manifest.json": JSON.stringify({ id: "hostile", name: "Hostile", version: "1.0.0" }),
    "/index.html": hostilePage,
    "/kessaro.js": readFileSync(path.join(sampleFolder, "kessaro.js"), "utf8"),
  };
  const hostile = createServer(({ url = "" }, response) => {
    const type = url.startsWith("/index") ? "text/html" : "text/javascript";
    response.writeHead(200, { "access-control-allow-origin": "*", "content-type": type });
    response.end(pages[url.split("?", 1)[0]!]);
  }).listen(0, "localhost");
  await once(hostile, "listening");
  try {
    await page.getByRole("button", { name: "Build", exact: true }).first().click();
    await page.getByLabel("Address of the plugin").fill(`http://localhost:${(hostile.address() as AddressInfo).port}`);
    await page.getByRole("button", { name: "Install", exact: true }).click();
    await page.locator("footer").getByText("Succeeded: own", { exact: true }).waitFor();
    expect(await page.title()).not.toBe("owned");
    await page.getByRole("switch", { name: "Hostile" }).click();
    await expect.poll(() => page.locator("iframe").count()).toBe(0);
  } finally {
    hostile.close();
  }
});
