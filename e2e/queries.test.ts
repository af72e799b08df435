/*
 * Builds queries in the window as a user would and compares the rows that a search portal, the
 * filter of a document and the graph show for them. The tests share one application and build on
 * each other: the portal made in the first is damaged in the second, and the last one starts from
 * a line of the document before it and looks for notes of the first. Most results are polled,
 * because rows follow the typed words with a delay.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Application } from "./application.ts";
import { paste } from "./paste.ts";
import { press } from "./press.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(() => application?.stop());

/**
 * Takes the lines of the whole page, rows of portals included, while listed takes the rows of
 * portals alone. A note that is also found by a portal in its own document therefore appears twice
 * here.
 */
const lines = () => page.locator(".outline-text").allTextContents();
const listed = () => page.locator(".outline-portal .outline-text").allTextContents();
const builder = () => page.locator("[data-test='Query Builder']");

test("who has never written a query builds one above a search portal, and the rows follow", async () => {
  await writeDocument(page, "Photosynthesis", "Thylakoid membrane", "Light");
  await writeDocument(page, "Cell biology", "Membrane", "Nucleus", "/sp");
  await page.getByRole("option", { name: "Search Portal" }).waitFor();
  await press(page, "Enter", "membrane");
  await expect.poll(listed).toEqual(["Membrane", "Thylakoid membrane"]);
  await builder().getByText("2 notes").waitFor();

  await builder().getByRole("button", { name: "Condition", exact: true }).click();
  await builder().locator("[data-test='Query Kind']").last().click();
  await page.locator("[role=menu]").getByText("In Document", { exact: true }).click();
  await page.locator("[data-test='Query Note']:focus").waitFor();
  await press(page, "photo");
  await page.getByRole("option", { name: "Photosynthesis" }).waitFor();
  await press(page, "Enter");
  await expect.poll(listed).toEqual(["Thylakoid membrane"]);
  await press(page, "Escape");
  await builder().waitFor({ state: "detached" });
  // Typed without a click: closing the builder must have put the caret into a line of the
  // document. The name field is handled the same way below, where Enter has to lead back to this
  // line so that " apparatus" continues "golgi".
  await press(page, "golgi");

  const name = page.getByRole("textbox", { name: "Name of the search" });
  await name.click();
  await press(page, "Membranes elsewhere", "Enter", " apparatus");
  await expect.poll(lines).toEqual(["Membrane", "Nucleus", "Thylakoid membrane", "golgi apparatus"]);
  await page.getByRole("button", { name: "Refresh" }).click();
  await expect.poll(() => name.inputValue()).toBe("Membranes elsewhere");
  // The membrane of this document would be listed again if refreshing had lost the condition "In
  // Document".
  expect(await listed()).toEqual(["Thylakoid membrane"]);
});

test("a query that nobody can read is still stored after its builder was open", async () => {
  // Runs inside the window, where the focused document is reached through a global function. The
  // query is handed back as JSON text, which makes it easy to search for a word.
  const storedQuery = () =>
    page.evaluate(async () => {
      const { currentFocusedDocument } = globalThis as unknown as { currentFocusedDocument(): ZibObject };
      const portal = (await currentFocusedDocument().childrenZibAsync()).find((child) => child.isPortal())!;
      return JSON.stringify(portal.getPowerupPropertyAsRichText("sp", "q"));
    });
  await withNotes(page, ["Cell biology"], async (document) => {
    // Writes an unclosed query straight into the portal that the first test has left in "Cell
    // biology", past the builder.
    const portal = (await document!.childrenZibAsync()).find((child) => child.isPortal())!;
    await portal.setPowerupProperty("sp", "q", ["query: ((nonsense"]);
  });
  // Checked before the builder is opened as well, so that the same check at the end speaks of what
  // opening and closing it has done.
  expect(await storedQuery()).toContain("nonsense");
  await page.getByRole("button", { name: "Visual Query Builder" }).click();
  await builder().locator("input:focus").waitFor();
  await press(page, "Escape");
  await builder().waitFor({ state: "detached" });
  expect(await storedQuery()).toContain("nonsense");
});

test("who has set up a search sees what it has found, and writes on behind that", async () => {
  await writeDocument(page, "Quarry", "");
  // Forty lines give the portal more rows than fit the window, so there is something to scroll.
  await paste(page, { "text/plain": Array.from({ length: 40 }, (_, i) => `vein ${i}`).join("\n") });
  await writeDocument(page, "Survey", "/sp");
  await page.getByRole("option", { name: "Search Portal" }).waitFor();
  await press(page, "Enter", "vein");
  await expect.poll(listed).toContain("vein 9");
  await press(page, "Escape");
  await page.locator(".outline-text:focus").waitFor();
  const scrollTop = () => page.evaluate(() => document.querySelector("#tile__document")!.scrollTop);
  // The caret stands behind the long portal, yet the view must still be at its top. The first
  // typed letter is what brings the line into view, and it must not be lost by that: "n" and "ext"
  // have to end up as "next".
  expect(await scrollTop()).toBe(0);
  await press(page, "n");
  await expect.poll(scrollTop).toBeGreaterThan(0);
  await press(page, "ext");
  expect(await page.locator(".outline-text:focus").textContent()).toBe("next");
});

test("a query filters the lines of a document, and stays there as a search portal", async () => {
  await writeDocument(page, "Physics", "energy is kept", "heat", "energy flows");
  await writeDocument(page, "Energy", "energy elsewhere");
  // The document "Energy" was written last and is open, so the test goes back to the one it wants
  // to filter. "energy elsewhere" must then be missing from the result.
  await page.locator("aside").getByText("Physics").click();
  await page.getByText("energy flows").click();
  await press(page, "Control+f", "Control+f", "Control+f", "Control+f");
  await builder().locator("input:focus").waitFor();
  await press(page, "energy");
  await expect.poll(lines).toEqual(["energy is kept", "energy flows"]);
  await page.getByRole("button", { name: "Save Query to Search Portal" }).click();
  // The filter is gone and the three lines are back. The two rows behind them belong to the new
  // portal, which finds the first and the third line again.
  await expect.poll(lines).toEqual(["energy is kept", "heat", "energy flows", "energy is kept", "energy flows"]);
});

test("the graph opens on the note that one came from, and finds others", async () => {
  await page.getByText("heat").click();
  await press(page, "End", " /gv");
  await page.getByRole("option", { name: "Graph View" }).waitFor();
  await press(page, "Enter");
  const graph = page.locator("[data-test='Graph Viewer']");
  // The graph is ready for the search once its canvas carries a scale in its style.
  await expect.poll(() => graph.locator("canvas").first().getAttribute("style")).toContain("scale");
  const find = page.getByRole("combobox", { name: "Find a note" });
  await find.fill("nucleus");
  await page.getByRole("option", { name: "Nucleus" }).waitFor();
  await find.press("Enter");
  await page.getByText("This bullet doesn't match the current filters").waitFor();
  await find.fill("photosynthesis");
  await page.getByRole("option", { name: "Photosynthesis" }).waitFor();
  await find.press("Enter");
  // It comes to the middle of what the legend leaves free.
  const { x, y, width, height } = (await graph.boundingBox())!;
  const clickInMiddle = async () => {
    // Each round of the poll clicks again until the note has come to the middle. With a width of
    // 1256 the click lands 500 to the right of the left edge. Once the graph is gone there are no
    // more clicks, which would otherwise hit the opened document.
    if (await graph.isVisible()) await page.mouse.click(x + (width - 256) / 2, y + height / 2);
    return page.locator(".outline-title").allTextContents();
  };
  await expect.poll(clickInMiddle).toEqual(["Photosynthesis"]);
  expect(application.pageErrors).toEqual([]);
});
