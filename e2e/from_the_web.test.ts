/*
 * Drives the running application through one shared window and checks what reaches the notes from
 * outside: an article behind a link, an image found by search, and pasted or stored content with
 * markup in it. The article comes from a small server inside the test, while requests to the image
 * archive are answered by routes that `beforeAll` sets on the page. The tests run in order against
 * the same notes, so the one for somebody without notes has to come before those that write
 * documents.
 */
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste } from "./paste.ts";
import { notesFolderIn } from "./stored_notes.ts";
import { writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  // The routes have to be in place before a test searches, or the requests would go out to the
  // real archive.
  await standInForImageArchive();
});
afterAll(() => application?.stop());

/**
 * The route handler adds to this and the image test compares the whole list, so another search
 * made anywhere before that comparison would break it.
 */
const asked: string[] = [];
const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"/>';

async function standInForImageArchive(): Promise<void> {
  // The only thumbnail offered is 330 pixels wide. The test expects an address with 1280px, so the
  // application has to derive that one itself.
  const info = (name: string, width: number) => ({
    user: "Uploader",
    width,
    height: width / 2,
    mime: "image/png",
    url: `https://upload.wikimedia.org/wikipedia/commons/a/a1/${name}`,
    thumburl: `https://upload.wikimedia.org/wikipedia/commons/thumb/a/a1/${name}/330px-${name}`,
    descriptionurl: `https://commons.wikimedia.org/wiki/File:${name}`,
    extmetadata: {
      Artist: { value: '<a href="//commons.wikimedia.org/wiki/User:Ann">Ann</a>' },
      LicenseShortName: { value: "CC BY 4.0" },
      LicenseUrl: { value: "https://creativecommons.org/licenses/by/4.0" },
    },
  });
  // Number-like keys are walked in ascending order, which puts the small cell first, while `index`
  // puts the large one first. The test expects the order of `index`. The third entry has no
  // `imageinfo` and must not show up among the results.
  const pages = {
    7: { title: "File:Small cell.png", index: 2, imageinfo: [info("Small_cell.png", 400)] },
    8: { title: "File:Large cell.png", index: 1, imageinfo: [info("Large_cell.png", 6000)] },
    9: { title: "File:Only a name.png", index: 3 },
  };
  const headers = { "access-control-allow-origin": "*" };
  await page.route("https://upload.wikimedia.org/**", (route) =>
    route.fulfill({ contentType: "image/svg+xml", body: picture }),
  );
  await page.route("https://commons.wikimedia.org/w/api.php?**", (route) => {
    // The application puts a filter before what was typed: "cell" arrives as
    // "filetype:bitmap|drawing cell". That is why the answer below depends on how the words end.
    const words = new URL(route.request().url()).searchParams.get("gsrsearch")!;
    asked.push(words);
    // Nothing found is said by saying nothing.
    return route.fulfill({ headers, json: words.endsWith(" cell") ? { query: { pages } } : { batchcomplete: "" } });
  });
}

test("somebody without notes begins with a link, and a page that can't be read leaves nothing", async () => {
  // The first two forms have to become formulas, the fraction as `\frac{a}{b}`. The third stands
  // in `code` and has to stay text, so two annotations are expected further down and not three.
  const formulas = `<p>Growth is \\(2^n\\), <math><mfrac><mi>a</mi><mi>b</mi></mfrac></math> or <code>\\(x=1\\)</code>.</p>`;
  const article = `<title>Cells</title><article>${"<p>Every living thing is made of cells, of one or of very many.</p>".repeat(9)}${formulas}</article>`;
  // Both addresses send the same article and differ in their status alone, so a refusal of `/gone`
  // can only rest on the 404.
  const site = createServer(({ url }, reply) => {
    reply.writeHead(url === "/cells" ? 200 : 404, { "content-type": "text/html" }).end(article);
  }).listen(0, "127.0.0.1");
  await once(site, "listening");
  // Port 0 lets the system choose a free port, which `address()` knows only once the server
  // listens.
  const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  await page.getByRole("button", { name: "Learn from a PDF or a link" }).click();
  const field = page.getByRole("textbox", { name: "Link" });
  await field.fill(`${origin}/gone`);
  await page.keyboard.press("Enter");
  await page.getByText("Invalid Page!").waitFor();
  await field.fill(`${origin}/cells`);
  await page.keyboard.press("Enter");
  await page.getByText("Every living thing").first().waitFor();
  site.close();
  expect(await page.locator(".katex annotation").allTextContents()).toEqual(["2^n", "\\frac{a}{b}"]);
  await page.getByText("All notes").first().click();
  // `count` doesn't wait. Without the heading, the zero below could come from a list that isn't
  // shown yet.
  await page.getByRole("heading", { name: "All notes" }).waitFor();
  expect(await page.getByText(`${origin}/gone`).count()).toBe(0);
});

test("an image found in the archive comes into the line, and its menu names who made it", async () => {
  await writeDocument(page, "Cells", "look ");
  await page.keyboard.type("/image");
  await page.locator(".command-menu, [role=listbox]").getByText("Image", { exact: true }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Image Search" }).click();
  await page.getByRole("button", { name: "Search there" }).click();
  // Nothing is clicked before typing, so the button must have put the cursor into the search
  // field.
  await page.keyboard.type("xyz");
  await page.getByText("No images for “xyz”").waitFor();
  const field = page.getByLabel("Search Images");
  await field.fill("cell");
  const found = page.getByRole("dialog").getByRole("img");
  await expect
    .poll(() => found.evaluateAll((images) => images.map((image) => (image as HTMLImageElement).alt)))
    .toEqual(["Large cell", "Small cell"]);
  // Three letters were typed one after the other, yet one search is expected for them: the
  // application has to wait for a pause before it asks.
  expect(asked).toEqual(["filetype:bitmap|drawing xyz", "filetype:bitmap|drawing cell"]);

  await found.first().click();
  const image = page.locator(".line-image img");
  await expect
    .poll(() => image.getAttribute("src"))
    .toMatch(/\/thumb\/a\/a1\/Large_cell\.png\/1280px-Large_cell\.png$/);
  await image.click({ button: "right" });
  await page.getByText("Image sourced from Wikimedia Commons. From Ann under CC BY 4.0").waitFor();
});

test("what a hostile page has copied brings neither styles nor frames, and a stored picture runs no script", async () => {
  await writeDocument(page, "Copied", "");
  // Put into an attribute as it is, this would close the attribute and the `svg`, add a style and
  // a frame, and open another `svg` to take up the rest.
  const width = '1"></svg><style>:root{--broken:1}</style><iframe></iframe><svg x="';
  const drawing = { i: "r", imgId: "a", drawing: { bounds: { type: "fixed", height: 3, width } } };
  const copied = { lines: [[{ key: [drawing], children: [] }]], origin: { knowledgeBaseId: "x", names: {} } };
  await paste(page, { "application/x-outline-lines": JSON.stringify(copied), "text/plain": "x" });
  // The drawing has to be there before frames and styles are counted, or zero would prove nothing.
  // It need not be visible, as its width is no number.
  await page.locator(".line-drawing svg").waitFor({ state: "attached" });
  expect(await page.locator("iframe, .line-drawing style").count()).toBe(0);

  const files = path.join(notesFolderIn(application.homeFolder), "files");
  mkdirSync(files, { recursive: true });
  const script = '<script>parent.postMessage("ran", "*")</script>';
  writeFileSync(path.join(files, "a.svg"), picture.replace("/>", `>${script}</svg>`));
  const address = `http://local-files.kessaro.localhost/${encodeURIComponent(path.join(files, "a.svg"))}`;
  const seen = await page.evaluate(async (src) => {
    const heard: unknown[] = [];
    addEventListener("message", ({ data }) => heard.push(data));
    const added = (name: "iframe" | "style") => document.body.appendChild(document.createElement(name));
    const frame = added("iframe") as HTMLIFrameElement;
    // Listening starts before the address is set, so the load can't be missed. A script in the
    // picture would have run by then and left "ran" in `heard`.
    const isLoaded = new Promise((resolve) => frame.addEventListener("load", resolve));
    frame.src = src;
    await isLoaded;
    frame.remove();
    // The page adds the same rule to itself. An empty `--broken` shows that the browser doesn't
    // apply such a style even when it gets into the document.
    added("style").textContent = ":root{--broken:1}";
    return { heard, broken: getComputedStyle(document.documentElement).getPropertyValue("--broken") };
  }, address);
  expect(seen).toEqual({ heard: [], broken: "" });
});
