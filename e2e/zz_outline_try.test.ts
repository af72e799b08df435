/*
 * Runs the started application through an outline session and prints how long key presses take to
 * show. It builds a small outline by keyboard, pastes 3000 lines, then measures typing, Enter and
 * Tab in that large document. The page gathers samples in two arrays on its `window`; `stat`
 * prints and empties them, so a figure covers what came since the previous call. Nothing is
 * asserted.
 */
import { test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
test("try", async () => {
  const app = await Application.start();
  try {
    const page = await app.window();
    await page.setViewportSize?.({ width: 1280, height: 800 }).catch(() => {});
    page.on("console", (m) => console.log("console:", m.type(), m.text().slice(0, 300)));
    page.on("pageerror", (e) => console.log("PAGEERROR", e.message, e.stack?.slice(0, 600)));
    await page.getByRole("button", { name: "New document" }).first().click();
    await page.locator(".outline-title").click();
    await press(page, "cell biology", "Enter", "Mitochondria::make most of the cell’s energy", "Enter", "Tab");
    await page.keyboard.press("Enter"); await press(page, "Tab", "Have two membranes", "Enter", "Carry their own DNA", "Enter", "Shift+Tab", "Ribosomes >>build proteins");
    await page.waitForTimeout(800);
    await page.screenshot({ path: "/tmp/outline/app1.png" });
    const text = Array.from({ length: 3000 }, (_, i) => `${"  ".repeat(i % 4)}- line ${i} with a few words in it`).join("\n");
    await page.evaluate(() => { const w = window as any; w.long = []; w.lat = []; new PerformanceObserver((l) => { for (const e of l.getEntries()) w.long.push(Math.round(e.duration)); }).observe({ entryTypes: ["longtask"] });
      // The message posted from the animation frame arrives after that frame's work, so the sample
      // runs from the key event to about the drawn result. Capturing on `window` comes before the
      // page's own handlers.
      window.addEventListener("keydown", (e) => { const s = e.timeStamp; requestAnimationFrame(() => { const c = new MessageChannel(); c.port1.onmessage = () => w.lat.push(Math.round(performance.now() - s)); c.port2.postMessage(0); }); }, { capture: true }); });
    // Quantiles pick an existing sample: of 60, p95 is index floor(0.95 * 59) = 56.
    const stat = async (name: string) => console.log(name, await page.evaluate(() => { const w = window as any; const r = [w.lat.sort((a: number, b: number) => a - b), w.long]; w.lat = []; w.long = []; const q = (p: number) => r[0][Math.floor(p * (r[0].length - 1))]; return `n ${r[0].length} median ${q(0.5)} p95 ${q(0.95)} max ${q(1)} long ${r[1].join()}`; }));
    const t = Date.now();
    // `dispatchEvent` runs the handlers before it returns, so the time printed below includes
    // their work.
    await page.evaluate((t) => { const d = new DataTransfer(); d.setData("text/plain", t); document.activeElement!.dispatchEvent(new ClipboardEvent("paste", { clipboardData: d, bubbles: true, cancelable: true })); }, text);
    console.log("pasted", Date.now() - t);
    await page.waitForTimeout(200);
    for (let i = 0; i < 40; i++) { await page.keyboard.type("a"); await page.waitForTimeout(30); }
    await stat("typing while it is written");
    await page.waitForTimeout(15000);
    await stat("rest");
    for (let i = 0; i < 60; i++) { await page.keyboard.type("b"); await page.waitForTimeout(30); }
    await page.waitForTimeout(1500); await stat("typing");
    for (let i = 0; i < 60; i++) { await page.keyboard.press("Enter"); await page.waitForTimeout(40); }
    await page.waitForTimeout(1500); await stat("enter");
    for (let i = 0; i < 60; i++) { await page.keyboard.press(i % 2 ? "Shift+Tab" : "Tab"); await page.waitForTimeout(40); }
    await page.waitForTimeout(1500); await stat("tab");
    await page.screenshot({ path: "/tmp/outline/app2.png" });
    console.log(app.pageErrors);
  } finally { await app.stop(); }
});
