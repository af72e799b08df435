/*
 * Pastes huge and odd content into a note, and moves the clock while a note is open. Nothing is
 * asserted: durations, page text, page errors and screenshots go to the console and to a folder
 * for a person to read. Each test starts an application of its own, which afterEach stops.
 */
import { afterEach, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { setClockAhead } from "./shifted_clock.ts";

let application: Application;
afterEach(() => application?.stop());
const shot = async (name: string) => {
  const p = (await application.windows(1))[0];
  await p.screenshot({ path: `/tmp/try/week/${name}.png` });
};
/**
 * Line breaks become bars and the text ends after 800 characters, so that a whole page fits into
 * one entry of the log.
 */
const body = async () => {
  const p = (await application.windows(1))[0];
  return (await p.locator("body").innerText()).replaceAll("\n", "|").slice(0, 800);
};

test("paste", async () => {
  application = await Application.start();
  const page = await application.window();
  // Once there is a listener, the driver no longer closes dialogs itself, and an open one would
  // hold up the page.
  page.on("dialog", (d) => {
    console.log("DIALOG", d.message());
    void d.dismiss();
  });
  await press(page, "Control+n", "pastes", "Enter", "big ");
  await page.locator(".outline-text", { hasText: "big" }).waitFor();
  // Sends a made-up paste event to whatever has the focus. Handlers run inside dispatchEvent(), so
  // the answered milliseconds cover them, but not the work that they put off.
  const paste = (type: string, text: string) =>
    page.evaluate(
      ([t, x]) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData(t, x);
        const s = performance.now();
        document.activeElement!.dispatchEvent(
          new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
        );
        return performance.now() - s;
      },
      [type, text],
    );
  console.log("5 MB, one line", await paste("text/plain", "word ".repeat(1_000_000)));
  let t = Date.now();
  await page.waitForTimeout(500);
  // The page answers this only when its thread is free, so the time includes work left over from
  // the paste. It also includes the fixed 500 ms above.
  await page.evaluate(() => 1);
  console.log("answers after", Date.now() - t);
  await shot("q1");
  console.log((await body()).slice(0, 300));
  t = Date.now();
  await press(page, "x");
  await page.evaluate(() => 1);
  console.log("key", Date.now() - t);
  t = Date.now();
  await press(page, "Control+z");
  await page.waitForTimeout(500);
  await page.evaluate(() => 1);
  console.log("undo", Date.now() - t);
  t = Date.now();
  await press(page, "Control+z");
  await page.waitForTimeout(500);
  await page.evaluate(() => 1);
  console.log("undo", Date.now() - t);
  await shot("q2");
  console.log((await body()).slice(0, 300));
  await press(page, "Control+n");
  await page.waitForTimeout(500);
  await press(page, "html", "Enter");
  // Each script or handler that sets window.hacked has its own number, so the value logged below
  // tells which one ran last. Undefined means that none did. An alert would show up through the
  // dialog listener.
  await paste(
    "text/html",
    `<script>window.hacked=1</script><style>body{display:none}</style><p onclick="window.hacked=2">a <b onmouseover="alert(1)">bold</b> <img src="x" onerror="window.hacked=3"><a href="javascript:window.hacked=4">link</a></p><iframe src="javascript:parent.hacked=5"></iframe><svg onload="window.hacked=6"><script>window.hacked=7</script></svg>`,
  );
  await page.waitForTimeout(1500);
  await shot("q3");
  console.log(
    await body(),
    await page.evaluate(() => (window as any).hacked),
    await page.locator("main .outline-line").evaluateAll((e) => e.map((x) => x.innerHTML)),
  );
  await press(page, "Enter");
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    // The names contain line breaks, a space before the ending and steps to a parent folder, to
    // show what becomes of them in the note.
    clipboardData.items.add(new File(["abc"], "a\nb\r\nc .txt", { type: "text/plain" }));
    clipboardData.items.add(
      new File([new Uint8Array([137, 80, 78, 71, 13, 10, 26, 10])], "../../x\ny.png", { type: "image/png" }),
    );
    document.activeElement!.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  });
  await page.waitForTimeout(1500);
  await shot("q4");
  console.log(await body());
  await press(page, "Enter");
  await paste("text/plain", "/home/me/strange\nname\r\n.txt");
  await page.waitForTimeout(1500);
  await shot("q5");
  console.log(await body());
  console.log(application.pageErrors);
});

test("clock", async () => {
  application = await Application.start();
  const page = await application.window();
  await press(page, "Control+n", "clocks", "Enter", "before>>a", "Enter");
  await page.locator(".outline-text", { hasText: "before" }).waitFor();
  await page.waitForTimeout(2000);
  // SIGSTOP freezes every process at once and SIGCONT lets them go on, much as when a computer
  // sleeps. The 15 seconds are counted by the test itself, which is not frozen.
  for (const pid of application.processes()) process.kill(pid.id, "SIGSTOP");
  await new Promise((r) => setTimeout(r, 15000));
  for (const pid of application.processes()) process.kill(pid.id, "SIGCONT");
  // Eight hours in milliseconds: 8 * 3,600,000 = 28,800,000.
  await setClockAhead(page, 8 * 3600_000);
  await press(page, "after sleep", "Enter");
  await page.waitForTimeout(3000);
  await shot("r1");
  console.log(await body());
  await setClockAhead(page, 24 * 3600_000);
  await press(page, "tomorrow", "Enter");
  await page.waitForTimeout(3000);
  await shot("r2");
  console.log(await body());
  await setClockAhead(page, 0);
  await press(page, "today again", "Enter");
  await page.waitForTimeout(3000);
  await shot("r3");
  console.log(await body());
  await application.restart();
  // This page belongs to the run before the restart, so waiting on it may be refused. The plain
  // timer after it waits in any case.
  await page.waitForTimeout(3000).catch(() => {});
  await new Promise((r) => setTimeout(r, 3000));
  await shot("r4");
  console.log(await body());
  console.log(application.pageErrors, application.debugLog().split("\n").slice(-30).join("\n"));
});
