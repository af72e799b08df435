/*
 * Plays the life of accounts through the windows of the built application, which talks to a test
 * backend. The tests share one application, one page and one backend, and need their order: the
 * first makes an account, the second works in it, the third logs out and signs in as another, and
 * the last goes on in that session. Each thus begins with the screen that the one before has left.
 * A small script at the front of `PATH` catches the address meant for the browser.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { encryptDesktopLoginToken } from "#client/pages/account/desktop_login_crypto.ts";
import { Application, type StartOptions } from "../application.ts";
import { writeDocument } from "../written_notes.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
let options: StartOptions;
/** Stands in for the browser: notes which address it was to open. */
const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-browser-"));
const openedAddress = path.join(folder, "address");

beforeAll(async () => {
  const opener = path.join(folder, "xdg-open");
  // `printf %s` adds no line break, so the key at the end of the address is read back unchanged.
  writeFileSync(opener, `#!/bin/sh\nprintf %s "$1" > "${openedAddress}"\n`);
  chmodSync(opener, 0o755);
  backend = await TestBackend.start();
  // This folder comes first, so its `xdg-open` is found before the one of the system. A later
  // start has to pass the same options again, because each process gets its environment anew.
  options = { env: { KESSARO_BACKEND: backend.url, PATH: `${folder}:${process.env.PATH}` } };
  application = await Application.start(options);
  page = await application.window();
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
  rmSync(folder, { recursive: true });
});

/**
 * The default is taken at each call, when `beforeAll` has already set `page`.
 */
async function openSettings(pane: string, window = page): Promise<void> {
  await window.locator("[data-test=knowledge-base-menu]").click();
  await window.getByRole("menuitem", { name: "Settings", exact: true }).click();
  await window.locator(`[data-test=settings-pane-${pane}]`).click();
}

const enterNeverSplits = () => page.getByRole("switch", { name: "Enter never splits a line" });

async function openSignIn(): Promise<void> {
  await page.locator("[data-test=knowledge-base-menu]").click();
  await page.getByRole("menuitem", { name: "Sign in" }).click();
}

async function whileItLoads(run: () => Promise<unknown>): Promise<void> {
  // Listens before the step runs: a load that is over quickly would otherwise be missed, and the
  // wait would end in a timeout.
  const loaded = page.waitForEvent("load");
  await run();
  await loaded;
}

test("who makes an account keeps the settings, and writes in the account from then on", async () => {
  await openSettings("Writing");
  await enterNeverSplits().click();
  await page.keyboard.press("Escape");

  await openSignIn();
  await page.getByRole("button", { name: "Create an account" }).click();
  await page.getByLabel("Email").pressSequentially("ada@example.org");
  await page.getByLabel("Name").pressSequentially("Ada");
  await page.getByLabel("Password").pressSequentially("a long secret");
  await whileItLoads(() => page.keyboard.press("Enter"));
  expect(backend.calls("/auth/register")[0].body).toEqual({
    email: "ada@example.org",
    displayName: "Ada",
    password: "a long secret",
  });
  await page.locator("aside").getByText("Ada").waitFor();
  const { user } = await page.evaluate(() => JSON.parse(localStorage.getItem("signIn")!));
  await writeDocument(page, "Cells");
  // The whole store is searched as text, so the test needs no knowledge of how a note is laid out.
  const sentNotes = () => JSON.stringify([...backend.documentsOf(user._id, "quanta").storedById.values()]);
  await expect.poll(sentNotes).toContain("Cells");
  await openSettings("Writing");
  await expect.poll(() => enterNeverSplits().getAttribute("aria-checked")).toBe("true");
});

test("a further knowledge base of the account gets another name and its end, and the window goes on with another one", async () => {
  await page.keyboard.press("Escape");
  // A locator looks its element up at each use, so this one outlives the page loads below.
  const current = page.locator("[data-test=knowledge-base-menu]");
  const choose = async (name: string) => {
    await current.click();
    await page.getByRole("menuitem", { name, exact: true }).click();
  };
  await choose("New knowledge base");
  await page.keyboard.type("Physics");
  await whileItLoads(() => page.keyboard.press("Enter"));
  await page.locator("aside").getByText("Physics").waitFor();
  await choose("Settings of this knowledge base…");
  await page.getByText("Owner").waitFor();
  await page.getByLabel("Name", { exact: true }).fill("Mechanics");
  await page.keyboard.press("Enter");
  await expect.poll(() => current.textContent()).toContain("Mechanics");

  // It is gone although the list of the account still names it.
  backend.trouble = () => "refuse";
  await page.getByRole("button", { name: "Delete…" }).last().click();
  await page.getByRole("button", { name: "Continue" }).click();
  await page.keyboard.type("a long secret");
  await page.keyboard.press("Enter");
  await page.getByText('Please type "mechanics"').waitFor();
  await page.keyboard.type("mechanics");
  await whileItLoads(() => page.keyboard.press("Enter"));
  await expect.poll(() => current.textContent()).toContain("Ada");
  await current.click();
  // Shows that the menu is open. `count()` does not wait, so without this line a zero would prove
  // nothing.
  await page.getByRole("menuitem", { name: "New knowledge base" }).waitFor();
  expect(await page.getByRole("menu").getByText("Mechanics").count()).toBe(0);
  await page.keyboard.press("Escape");
  backend.trouble = () => undefined;
  // Left open for the next test, which starts with a click in the settings.
  await openSettings("Account");
});

test("a browser hands a sign-in over to the application that has asked for it, and to no other", async () => {
  await page.locator("[data-test=settings-pane-Account]").click();
  await whileItLoads(() => page.getByRole("button", { name: "Log out", exact: true }).click());
  // Not an address of the account's notes, which are out of reach now.
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Only here");
  // Added straight to the backend: the test needs the session that a browser would bring.
  const session = backend.addAccount("userB").token;
  const open = async (key: string) => {
    // The link carries the session encrypted with `key`. It reaches the running application
    // through a second process, which hands over and ends.
    const token = await encryptDesktopLoginToken(JSON.stringify(session), key);
    await application.startAgain({ ...options, args: [`kessaro://desktop_login?token=${token}`] });
  };
  // Any web page can open such a link.
  await open("of a stranger");
  await page.getByText("Desktop login failed. Please try again.").waitFor();

  await openSignIn();
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await expect.poll(() => existsSync(openedAddress)).toBe(true);
  // For an address ending in `/desktop_login_start/google/a%2Fb` the split gives `a%2Fb`, which
  // `decodeURIComponent` below turns into `a/b`.
  const [, key] = readFileSync(openedAddress, "utf8").split("/desktop_login_start/google/");
  await whileItLoads(() => open(decodeURIComponent(key)));
  expect(page.url()).not.toContain("token");
  // With nobody signed in this answers `undefined` instead of failing.
  const signedInId = () => page.evaluate(() => JSON.parse(localStorage.getItem("signIn") ?? "{}").user?._id);
  expect(await signedInId()).toBe("userB");
  await page.locator("aside").getByText("Only here").waitFor();
  await whileItLoads(() => page.getByRole("button", { name: "Open the notes of my account" }).click());
  await page.getByText("Write your first note").waitFor();
  // These were brought to the first account, which may be somebody else's.
  await openSettings("Writing");
  expect(await enterNeverSplits().getAttribute("aria-checked")).toBe("false");
  await page.keyboard.press("Escape");
});

test("who logs out the other devices stays signed in, in all windows", async () => {
  await page.keyboard.press("Control+Shift+N");
  // Playwright hands out the same `Page` object for a window each time, so the new window is the
  // one that is not `page`.
  const other = (await application.windows(2)).find((window) => window !== page)!;
  await openSettings("Account");
  await page.getByRole("button", { name: "Log out other devices" }).click();
  // The same words are now on a second button, which confirms; `last()` takes that one.
  await page.getByRole("button", { name: "Log out other devices" }).last().click();
  await page.getByText("Logged out other devices.").waitFor();

  // The backend has answered with a new token. The other window is tried as well, since it has to
  // stay signed in too.
  await openSettings("Account", other);
  await other.getByRole("button", { name: "Invite…" }).click();
  const friend = other.getByRole("dialog").last().getByRole("textbox");
  await friend.fill("grace@");
  await friend.press("Enter");
  await other.getByText("An address looks like").waitFor();
  await friend.fill("grace@example.org");
  await friend.press("Enter");
  await other.getByText("Send invite").waitFor();
});
