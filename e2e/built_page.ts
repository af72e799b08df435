/*
 * Bundles a folder with Vite in memory and shows the result in a browser without any server:
 * requests under one local address are caught and answered from the bundle. The caller has to call
 * the returned `close`, which ends the whole browser.
 */
import path from "node:path";
import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { build, type Rollup } from "vite";

const address = "http://localhost/";

/** A page of its own, bundled from a folder beside the tests, in a real browser. What its scripts throw lands in `errors`. */
export async function openBuiltPage(folder: string, options: BrowserContextOptions = {}) {
  const root = path.join(import.meta.dirname, folder);
  const { output } = (await build({
    root,
    configFile: false,
    logLevel: "warn",
    build: { write: false },
  })) as Rollup.RollupOutput;
  const browser = await launchBrowser();
  // A `permissions` list in the options replaces the clipboard permissions and is not added to
  // them.
  const context = await browser.newContext({ permissions: ["clipboard-read", "clipboard-write"], ...options });
  const page: Page = await context.newPage();
  const errors: Error[] = [];
  page.on("pageerror", (error) => errors.push(error));
  await page.route(`${address}**`, (route) => {
    // The bare address gives an empty path, which stands for the index page.
    const name = new URL(route.request().url()).pathname.slice(1) || "index.html";
    const file = output.find(({ fileName }) => fileName === name);
    if (!file) return route.fulfill({ status: 404 });
    const contentType = name.endsWith(".js") ? "text/javascript" : name.endsWith(".css") ? "text/css" : "text/html";
    return route.fulfill({ contentType, body: file.type === "chunk" ? file.code : Buffer.from(file.source) });
  });
  await page.goto(address);
  return { page, errors, close: () => browser.close() };
}

/** Without windows, and without the application. */
export function launchBrowser(): Promise<Browser> {
  // Chromium does not start as root with its sandbox on. `getuid` is missing on Windows, hence the
  // optional call.
  return chromium.launch({
    executablePath: process.env.KESSARO_BROWSER ?? "/usr/bin/chromium",
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
}
