/*
 * Closes the whole application at awkward moments and checks that nothing written shortly before
 * is lost. A test starts its own application, writes or pastes, closes the last window and waits
 * until no process is left. Then it reads the stored texts from the home folder, or starts again
 * on the same folder and looks at the window. The shared variable lets afterEach stop an
 * application that a failed test has left running.
 */
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { Application } from "./application.ts";
import { keepBusy } from "./busy_page.ts";
import { startRecording, withMicrophone } from "./microphone.ts";
import { paste, pastePicture } from "./paste.ts";
import { press } from "./press.ts";
import { storedTexts } from "./stored_notes.ts";
import { writeDocument } from "./written_notes.ts";
import { writtenPdf } from "./written_pdf.ts";

let application: Application;
afterEach(() => application?.stop());

/** The last one, as a person does. */
async function closeWindow(page: Page, timeout = 60_000): Promise<void> {
  // Without a listener, the test's own driver would let the page go at once.
  page.on("dialog", () => {});
  // With runBeforeUnload the page may object to being closed, and the call does not wait for it to
  // be gone. That is why the list of processes is polled next.
  await page.close({ runBeforeUnload: true });
  await expect.poll(() => application.processes(), { timeout }).toEqual([]);
}

test("what was typed a moment before the last window is closed is there at the next start", async () => {
  application = await Application.start();
  let page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Cell biology", "Last");
  // While the disk takes its time, the window is still there, and somebody writes on.
  const server = application.processes().find(({ command }) => command.includes("sqlite_server"))!;
  // SIGSTOP freezes the process without ending it, so what is sent to it gets no answer until
  // SIGCONT.
  process.kill(server.id, "SIGSTOP");
  // Chosen while it is still being looked for.
  await press(page, " ((Ribosome", "Enter");
  // The wait begins before the closing, or the dialog could come and go unnoticed. The closing
  // itself is awaited only after SIGCONT, since it cannot finish while the server is frozen.
  const hasToWait = page.waitForEvent("dialog");
  const closed = closeWindow(page);
  await hasToWait;
  // The browser's own question takes all keys until it has been put away, and a page answers nothing before.
  await page.evaluate("0");
  await page.keyboard.type(" words");
  await page.getByText("Last words").waitFor();
  process.kill(server.id, "SIGCONT");
  await closed;
  // “Last” was typed before the closing and “ words” during it, so finding “Last words” as one
  // text proves that the later keys were stored as well. The order of stored texts does not matter
  // here.
  expect([...storedTexts(application.homeFolder).values()]).toEqual(expect.arrayContaining(["Last words", "Ribosome"]));

  await application.restart();
  page = await application.window();
  await page.locator("main").getByText("Last words").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a window that was loaded anew or kept a moment ago still stores the last words before it closes", async () => {
  application = await Application.start(withMicrophone());
  const page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Cell biology");
  page.on("dialog", () => {});
  const loaded = page.waitForEvent("load");
  // The timer lets evaluate return before the reload destroys the page context in which it runs.
  await page.evaluate(() => void setTimeout(() => location.reload()));
  await loaded;
  await page.locator("main").getByText("Cell biology").waitFor();
  // By now the browser would ask itself, and take the words along.
  await page.waitForTimeout(6000);
  await startRecording(page, "Lecture");
  const question = page.getByText("A recording is running. Do you want to end it?");
  // The first closing is cancelled, so the window has to go on storing afterwards. Only the second
  // one, after more words were typed, is confirmed.
  await page.close({ runBeforeUnload: true });
  await question.waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
  await page.waitForTimeout(6000);
  await page.locator(".outline-title").click();
  await press(page, "End", " on plants");
  await page.close({ runBeforeUnload: true });
  await question.waitFor();
  await page.getByRole("button", { name: "Close window" }).click();
  await expect.poll(() => application.processes()).toEqual([]);
  expect([...storedTexts(application.homeFolder).values()]).toContain("Lecture on plants");
});

test("a window that is closed behind a long paste stays until all of it is written, and asks nothing", async () => {
  application = await Application.start();
  const page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Guests", "");
  const guests = Array.from({ length: 400 }, (_, i) => `guest ${i} is [[Person ${i}]]`);
  await paste(page, { "text/plain": guests.join("\n") });
  // Lines count from 0, so 399 is the last of the 400. Closing waits until the page shows it,
  // though it need not be stored by then.
  await page.locator(".outline-text", { hasText: "guest 399" }).waitFor();
  // For longer than a window waits for a write that may never end.
  await keepBusy(page, 20_000);
  // The page is kept busy first, so this closing gets twice the default time.
  await closeWindow(page, 120_000);
  // The small “g” and the space leave out the title “Guests” and texts that begin with “Person”,
  // so exactly the 400 lines are counted.
  expect([...storedTexts(application.homeFolder).values()].filter((text) => text?.startsWith("guest "))).toHaveLength(
    guests.length,
  );
});

test("a photo that was pasted a moment before the window closes is there at the next start", async () => {
  application = await Application.start();
  let page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Cell biology", "Photo ");
  await pastePicture(page, { isPhoto: true });
  await closeWindow(page);
  await application.restart();
  page = await application.window();
  await page.locator("main .outline-text img").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test.each([
  { place: "the sidebar", selector: "aside" },
  { place: "a document", selector: ".outline-title" },
])(
  "PDFs that were dropped on $place a moment before the window closes are there at the next start",
  async ({ selector }) => {
    application = await Application.start();
    const page = await application.window();
    await page.getByText("Write your first note").waitFor();
    await writeDocument(page, "Botany");
    const bytes = (await writtenPdf(["One"])).toString("base64");
    // A DataTransfer with files has to be built inside the page, so the PDF travels there as
    // base64 text and is turned back into bytes.
    await page.locator(selector).evaluate((element, bytes) => {
      const dataTransfer = new DataTransfer();
      const pdf = Uint8Array.from(atob(bytes), (sign) => sign.charCodeAt(0));
      // Each name is also appended to the bytes, so the two files differ in content and not just
      // in what they are called.
      for (const name of ["Roots.pdf", "Leaves.pdf"])
        dataTransfer.items.add(new File([pdf, name], name, { type: "application/pdf" }));
      const { x, y } = element.getBoundingClientRect();
      const at = { clientX: x + 5, clientY: y + 5 };
      element.dispatchEvent(new DragEvent("drop", { ...at, dataTransfer, bubbles: true, cancelable: true }));
    }, bytes);
    page.on("dialog", () => {});
    await page.close({ runBeforeUnload: true });
    await expect.poll(() => application.processes()).toEqual([]);
    expect([...storedTexts(application.homeFolder).values()]).toEqual(expect.arrayContaining(["Roots", "Leaves"]));
  },
);

test("a long document is read on where it was left, at every width and after a start", async () => {
  application = await Application.start();
  let page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Short");
  await writeDocument(page, "Long", "");
  const lines = Array.from({ length: 2000 }, (_, i) => `${i} ${"water ".repeat((i * 7) % 60)}`);
  await paste(page, { "text/plain": lines.join("\n") });
  const countLines = "currentFocusedDocument().descendantsInViewSortedAsync().then((zibs) => zibs.length)";
  await expect.poll(() => page.evaluate(countLines)).toBe(lines.length);
  // The caret is at the end, so nothing but the place itself leads back.
  await page.locator(".zq-pane__body").evaluate((scroller) => scroller.scrollTo(0, 30_000));
  // Looks 2 pixels below the upper edge of the outline or of the scrolling area, whichever is
  // lower, and reads the first number of the line found there. Where no line is found the result
  // is NaN, which also fails every comparison in isThere.
  const numberInView = () =>
    page.evaluate(() => {
      const { left, top } = document.querySelector(".outline")!.getBoundingClientRect();
      const edge = document.querySelector(".zq-pane__body")!.getBoundingClientRect().top;
      const line = document.elementsFromPoint(left + 60, Math.max(top, edge) + 2);
      return Number(line.find((each) => each.matches(".outline-line"))?.textContent.match(/\d+/)?.[0]);
    });
  // The position is read only after the scrolling has had its effect, or a line near the start
  // might be remembered.
  await expect.poll(numberInView).toBeGreaterThan(100);
  const left = await numberInView();
  // The line with the caret stays where it is, and those above it may take more room.
  const isThere = async () => Math.abs((await numberInView()) - left) < 5;

  await page.locator("aside").getByText("Short").click();
  await expect.poll(numberInView).toBeNaN();
  await page.keyboard.press("Alt+ArrowLeft");
  await expect.poll(isThere).toBe(true);
  await page.setViewportSize({ width: 640, height: 700 });
  // Until the outline has really become narrow, the old layout could pass the next check.
  await expect.poll(() => page.locator(".outline").evaluate((outline) => outline.clientWidth)).toBeLessThan(500);
  await expect.poll(isThere).toBe(true);
  await closeWindow(page);
  await application.restart();
  page = await application.window();
  // The helpers read the variable page at each call, so they now look at the new window.
  await expect.poll(isThere).toBe(true);
});
