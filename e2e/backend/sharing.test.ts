/*
 * Shares documents from one application and checks what the backend receives, what a reader sees
 * by the link, and what is asked when shared notes are deleted or made private. A single backend,
 * application and page serve all the tests, so notes, calls and open views carry over from one to
 * the next. Many tests therefore press Escape first, use a document name of their own, and look at
 * the latest call or at a difference in counts. Sharing goes through the buttons of the page, and
 * reading through the link that was copied to the clipboard.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { looksOf, seenLooks, writeCutPicture } from "../cut_picture.ts";
import { press } from "../press.ts";
import { indentedLines, withNotes, writeDocument } from "../written_notes.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/**
 * Needs a link in the clipboard, so "Copy Link" has to come first. Only the path of the link is
 * used, which keeps the page on its own origin. Changing the history loads nothing by itself; the
 * reload makes the application start at that path. It is done once the button that only a reader
 * needs is there.
 */
async function openCopiedLink(): Promise<void> {
  const link = await page.evaluate(() => navigator.clipboard.readText());
  const opened = page.waitForEvent("load");
  await page.evaluate((path) => {
    history.pushState({}, "", path);
    location.reload();
  }, new URL(link).pathname);
  await opened;
  await page.getByRole("button", { name: "Save to my notes" }).waitFor();
}

/**
 * In the order of the calls, and growing through the whole file: later tests take the last one.
 */
const published = () => backend.calls("/api/platform/articles/publish");

test("a shared document is read by its link, saved, and shared no more", async () => {
  await press(page, "Control+n", "cells", "Enter", "the wall>>keeps it together", "Enter", "the core");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Copied to your clipboard").waitFor();
  // The first call can be taken here only because no test before this one has shared anything.
  const [{ body }] = published();
  expect(body).toMatchObject({ title: "cells", publishingLevel: "UNLISTED" });
  expect(JSON.stringify(body.zib)).toContain("keeps it together");
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");

  // The caret goes to the end of the last line, which becomes "the core and more".
  await press(page, "Control+End", " and more");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Update" }).click();
  // An update is one more call to the same address. The click does not wait for it, so the last
  // call is polled until it has the new words.
  await expect.poll(() => JSON.stringify(published().at(-1)!.body.zib)).toContain("and more");
  await page.keyboard.press("Escape");

  await openCopiedLink();
  await page.getByRole("main").getByText("the core and more").waitFor();
  await page.getByRole("button", { name: "Save to my notes" }).click();
  // The button goes when the document is saved. Looking for the text sooner could find it in the
  // shared view instead.
  await page.getByRole("button", { name: "Save to my notes" }).waitFor({ state: "detached" });
  await page.locator(".outline-text", { hasText: "the core and more" }).waitFor();

  await page.locator("aside").getByText("cells", { exact: true }).first().click();
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Unshare" }).click();
  await page.getByRole("button", { name: "OK" }).click();
  await expect.poll(() => page.getByRole("button", { name: "Unshare" }).count()).toBe(0);

  // Nothing is left to be asked about it.
  await page.keyboard.press("Escape");
  await page.locator("aside").getByText("cells", { exact: true }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  // The dialog has to close after this one click. For a document that is still shared, the next
  // test gets a further question here.
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

test("a shared document that is deleted need not stay readable", async () => {
  await page.keyboard.press("Escape");
  await writeDocument(page, "spores", "how far>>they travel far");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");
  const numUnshared = () => backend.calls().filter(({ path }) => path.endsWith("/unpublish")).length;
  // Earlier tests have ended sharing as well, so the check is for one call more and not for a
  // total.
  const before = numUnshared();

  const row = page.locator("aside [data-row]", { hasText: "spores" });
  await row.first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Unshare" }).click();
  await expect.poll(numUnshared).toBe(before + 1);
  // Polled, as the row may go a little later than the call is made.
  await expect.poll(() => row.count()).toBe(0);
});

test("who makes a line of a shared document private is asked whether others may go on reading", async () => {
  await page.keyboard.press("Escape");
  await writeDocument(page, "bank", "my PIN is 1234");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");
  // Written at the end of the line that is to become private; the command is taken from the list
  // that opens.
  await press(page, "Control+End", " /private");
  await page.getByRole("option", { name: "Private" }).first().waitFor();
  await press(page, "Enter");
  await page.getByRole("dialog").getByText("“bank”").waitFor();
  // Listening begins before the click, because the response could otherwise arrive unseen.
  const unshared = page.waitForResponse((response) => response.url().endsWith("/unpublish"));
  await page.getByRole("button", { name: "Unshare" }).click();
  await unshared;
});

test("readers of a shared document get no part of a picture that is cut off or painted over", async () => {
  await page.keyboard.press("Escape");
  await writeCutPicture(page, "statement");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");
  // The entry of the document itself has no parent. The first that has one is the line with the
  // picture.
  const line = published()
    .at(-1)!
    .body.zib.find(({ parent }: { parent: string | null }) => parent);
  // The content of a line is a list of texts and objects. A text has no field "i" and is passed
  // over, so what is found is the object of the picture.
  const { drawingData, url } = line.key.find(({ i }: { i?: string }) => i === "i");
  // The drawing would tell readers what is painted over, and where, so it must not be sent beside
  // the picture.
  expect(drawingData).toBeUndefined();
  // Fetched from the published address, as a reader would get it. As a data URL the page can then
  // draw it and compare its pixels.
  const picture = Buffer.from(await (await fetch(url)).arrayBuffer()).toString("base64");
  expect(await looksOf(page, `data:image/png;base64,${picture}`)).toEqual(seenLooks);
});

test("readers see what is drawn in a shared document, and open it large", async () => {
  await page.keyboard.press("Escape");
  await writeDocument(page, "sketch", "/drawing");
  await page
    .getByText("/dra", { exact: true })
    .or(page.getByRole("option", { name: "Drawing" }))
    .first()
    .waitFor();
  await press(page, "Enter");
  const canvas = page.locator(".drawing-canvas");
  await canvas.waitFor();
  // The stroke is put into the store of the open canvas instead of being drawn by mouse. Its box
  // of 90 by 9 matches its points, which run from 0, 0 to 90, 9.
  await page.evaluate(() => {
    const ink = {
      color: 0,
      thickness: 6,
      dashing: "solid",
      penType: "ink",
      strokeType: "BALL_PEN",
      p: [
        [0, 0, 1],
        [90, 9, 1],
      ],
    };
    const place = { x: 50, y: 50, width: 90, height: 9, rotation: 0, opacity: 1, zIndex: 1, createdAt: 1 };
    (globalThis as any).drawingCanvas.store.addItems([{ _id: "line", type: "squiggle", ...ink, ...place }]);
  });
  // A click in the corner, outside the canvas, leads back to the note, where the stroke is then
  // expected.
  await page.mouse.click(5, 5);
  const stroke = page.locator(".line-drawing path");
  // Asks only that the path is in the page, and not that the browser counts it as visible.
  await stroke.waitFor({ state: "attached" });
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");

  // Who reads it has not the author's notes.
  await page.locator("aside [data-row]", { hasText: "sketch" }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  // The note is gone from the account, but its link still works. What is seen below must therefore
  // come from the shared copy.
  await page.getByRole("button", { name: "Keep it shared" }).click();
  await openCopiedLink();
  await stroke.waitFor({ state: "attached" });
  // The drawing in the line is small; the click has to bring up the canvas again, now for a
  // reader.
  await page.locator(".line-drawing").click();
  await canvas.waitFor();
});

test("readers of a shared document practise the queue in it, and see its lines", async () => {
  await page.keyboard.press("Escape");
  await writeDocument(page, "roots", "what for>>water", "behind");
  // The notes are handed over in the order of their names. The card gets a portal in the document,
  // placed with "behind", and its type is changed to the one that readers meet as an embedded
  // queue.
  await withNotes(page, ["roots", "behind", "what for"], async (roots, behind, card) => {
    const place = { forceAddPortal: true };
    const portal = await roots!.makeVisibleInDocumentOrCreatePortal(behind!._id, card, 1, place);
    await portal!.changePortalType(3);
  });
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");
  await openCopiedLink();

  const queue = page.locator(".embedded-queue__container");
  await queue.locator(".queue-card").click();
  await press(page, "3");
  // One card is all the queue has, so a single rating finishes it.
  await queue.getByText("Done: one card").waitFor();
  await queue.getByText("View This Queue in a Portal").click();
  // The line of the card must be readable in the portal too, although the reader has only the
  // shared document.
  await page.locator(".outline-portal").getByText("what for").waitFor();
});

test("the cards of a shared document are practised without saving it", async () => {
  await page.keyboard.press("Escape");
  await writeDocument(page, "leaves", "green by>>chlorophyll", "shed in>>autumn");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");
  await openCopiedLink();

  const card = page.locator(".queue-card");
  const isNew = card.getByText("New", { exact: true });
  await page.getByRole("button", { name: "Practice its cards" }).click();
  await isNew.waitFor();
  // Either answer will do, because the test does not rely on which card comes first.
  const answer = card.getByText(/chlorophyll|autumn/);
  // One round for each card; the words themselves are not used.
  for (const _ of ["both", "cards"]) {
    await press(page, "Space");
    await answer.waitFor();
    await press(page, "3");
    // The next Space must not come before this answer is gone, or it could still reach the card
    // that was just rated.
    await answer.waitFor({ state: "detached" });
  }
  await page.getByText("Done: 2 cards").waitFor();
  await page.getByRole("button", { name: "Go back to “leaves”" }).click();
  // What the account knows of them is there when they are made anew.
  await page.getByRole("button", { name: "Practice its cards" }).click();
  await card.waitFor();
  // Read once, after a card is shown. A card whose rating was forgotten would be marked as new
  // again.
  expect(await isNew.count()).toBe(0);
});

test("a line of a shared document that has the caret is copied into one’s own notes", async () => {
  await page.keyboard.press("Escape");
  await writeDocument(page, "bark", "around the trunk>>it protects");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");
  await openCopiedLink();
  // The click sets a caret and selects nothing, so the copy has to take the whole line.
  await page.locator("main .outline-text", { hasText: "around" }).click();
  await press(page, "Control+c");
  // The empty text gives the new document a line to paste into.
  await writeDocument(page, "mine", "");
  await press(page, "Control+v");
  // The two signs that made the line a card are shown as an arrow, so the card has come along and
  // not just its words.
  await expect.poll(() => indentedLines(page)).toEqual(["around the trunk→it protects"]);
});

test("a notification leads to what it is about", async () => {
  const path = "/tags";
  // Set before the menu is opened. Only the second notification has a path, and it is the one that
  // is clicked.
  backend.reply("notifications", [
    { _id: "1", type: "STREAK", text: "7 days in a row", createdAt: 1 },
    { _id: "2", type: "NEW_COMMENT", text: "Grace has commented", createdAt: 2, path },
  ]);
  await page.keyboard.press("Escape");
  await page.locator("[data-test=knowledge-base-menu]").click();
  await page.getByRole("menuitem", { name: "Notifications" }).click();
  await page.getByText("7 days in a row").waitFor();
  await page.getByRole("button", { name: "Grace has commented" }).click();
  // The address changes some time after the click, so it is polled.
  await expect.poll(() => new URL(page.url()).pathname).toBe(path);
});

test("others see the name that a person gives the profile", async () => {
  // Has to listen before the script runs, since the script itself causes the reload.
  const loaded = page.waitForEvent("load");
  await page.evaluate(() => {
    const signIn = JSON.parse(localStorage.getItem("signIn")!);
    // The name is changed in the stored sign-in, and the reload makes the application read it from
    // there.
    signIn.user.username = "ada";
    localStorage.setItem("signIn", JSON.stringify(signIn));
    history.pushState({}, "", "/settings/Account");
    location.reload();
  });
  await loaded;
  await page.getByRole("button", { name: "Edit Profile" }).click();
  await page.getByRole("textbox", { name: "Name" }).fill("Ada L.");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Ada L." }).waitFor();
  // Looked at after the new heading is shown. Only the display name may be sent, as any further
  // field would fail this comparison.
  expect(backend.calls("/auth/change_profile")[0]!.body).toEqual({ displayName: "Ada L." });
});

test("who deletes all notes at once is asked whether others may go on reading", async () => {
  await page.keyboard.press("Escape");
  await writeDocument(page, "moss", "it is green");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByRole("button", { name: "Copy Link" }).click();
  await page.getByText("Others see the latest version").waitFor();
  await page.keyboard.press("Escape");
  await page.locator("[data-test=knowledge-base-menu]").click();
  await page.getByRole("menuitem", { name: "Settings of this knowledge base…" }).click();
  await page.getByRole("button", { name: "Delete…" }).first().click();
  await page.getByRole("button", { name: "Continue" }).click();
  // The deletion has to be confirmed by typing this word. Only then comes the question about what
  // is shared.
  await page.keyboard.type("delete");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").getByText("“moss”").waitFor();
  const unshared = page.waitForResponse((response) => response.url().endsWith("/unpublish"));
  await page.getByRole("button", { name: "Unshare" }).click();
  await unshared;
  // Comes after the answer about sharing: the notes are put into the trash only once that is
  // settled.
  await page.getByText("are in its trash").waitFor();
});
