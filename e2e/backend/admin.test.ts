/*
 * Drives the admin pages in a browser page against a `TestBackend`, and checks both what the page
 * shows and what the backend was asked. One backend, one application and one page serve the whole
 * run, so the tests go in order and the list of calls grows from one to the next. A test first
 * becomes an account with the rights it needs, then opens a panel by its link or its address.
 * Rights are held in two places, on the device and in the backend, and `become` can set them
 * apart.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { adminScreens } from "#client/admin/screens.ts";
import { supportScripts } from "#client/admin/tools/support_scripts.ts";
import type { SignedInUser } from "#client/storage/backend/sign_in.ts";
import type { Application } from "../application.ts";
import { reload } from "../reload.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
  await open("/admin");
  await page.getByText("Access denied.").waitFor();
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/** In one step: a page that is still starting would put its own address there. */
async function open(path: string): Promise<void> {
  // Waiting begins before the reload is asked for; begun afterwards, it could miss a load that is
  // already over.
  const loaded = page.waitForEvent("load");
  await page.evaluate((address) => {
    // `pushState` changes the address without loading anything, so the reload that follows is what
    // fetches the new path.
    history.pushState({}, "", address);
    location.reload();
  }, path);
  await loaded;
}

/** `claimed`: what the device believes of the account, in place of what the backend knows. */
async function become(user: Partial<SignedInUser>, claimed = user): Promise<void> {
  // The backend gets the real rights and the device the claimed ones, with the token that belongs
  // to the account. Without a second argument both are the same.
  const { token } = backend.addAccount("userA", user);
  await page.evaluate(
    (newValue) => {
      // A browser fires `storage` in other windows than the one that wrote, so the event is made
      // by hand. The value is stored as well, for the reloads that some tests do afterwards.
      localStorage.setItem("signIn", newValue);
      // As when another window has got a new token.
      dispatchEvent(new StorageEvent("storage", { key: "signIn", newValue }));
    },
    JSON.stringify({ user: { _id: "userA", ...claimed }, token }),
  );
}

const openPanel = (title: string) =>
  page.getByRole("navigation", { name: "Admin" }).getByRole("link", { name: title, exact: true }).click();
/**
 * The pattern is bound at the start of the path only, so `/ai` also covers `/ai_debug_info/...`.
 * Calls outside these prefixes are left out of the checks.
 */
const requests = () => backend.calls().filter(({ path }) => /^\/(admin|global_key|mcat|ai)/.test(path));

test("each page opens with its right, which is all that its requests need", async () => {
  // So far the page has only shown that access is denied, and for that it must not have asked for
  // anything.
  expect(requests()).toEqual([]);
  for (const { title, right } of adminScreens) {
    // "moderator" is a word of the screens and not a right of accounts, so one real right takes
    // its place. Each account gets a single right: a request that needs another one is refused and
    // turns up in the list at the end.
    await become({ rights: [right === "moderator" ? "MCAT_ADMIN" : right] });
    await openPanel(title);
    await page.getByRole("main").getByRole("heading", { name: title, exact: true, level: 2 }).waitFor();
    // Its code loads first, then what it asks for.
    await page.getByRole("main").locator("h2 + div > *").first().waitFor();
    // Requests still under way would otherwise run into the account of the next round.
    await expect.poll(() => page.getByRole("status", { name: "Loading…" }).count()).toBe(0);
  }
  // Paths are compared, not a number, so that a failure names the call that was refused.
  expect(requests().flatMap(({ path, refused }) => (refused ? [path] : []))).toEqual([]);
  // Without this the check above would also pass if the pages had asked for nothing.
  expect(requests().length).toBeGreaterThan(5);
});

test("whoever gives a right to an account on the device itself reads that the backend refuses", async () => {
  await become({ rights: [] }, { rights: ["ADMIN_FEEDBACK"] });
  await openPanel("Feedback");
  await page.getByRole("alert").getByText("Your account may not do this.").waitFor();
  // Looked for after the alert has come, since a count of 0 is also true of a page that is still
  // loading.
  expect(await page.getByText("Where is the arrow?").count()).toBe(0);
});

test("a value for everybody is saved after a question, and a switch that was never set differs from one that is off", async () => {
  // Two things are needed here: the right to read the key, and the role "admin" to set it.
  await become({ rights: ["ADMIN_GLOBAL_KEYS"], roles: ["admin"] });
  await openPanel("Global keys");
  const key = page.getByRole("region", { name: "live_call_active" });
  const save = key.getByRole("button", { name: "Save" });
  await save.waitFor();
  expect(await save.isEnabled()).toBe(false);
  // On and then off again: the switch ends at false, which must count as a change from a key
  // without a value.
  await key.getByRole("switch").click();
  await key.getByRole("switch").click();
  // `click` waits until the button is enabled, so this fails if false is taken for the same as
  // never set.
  await save.click();
  await page.getByText("for all users of Kessaro globally").waitFor();
  // The question is on the screen, and nothing may have been sent before it is answered.
  expect(backend.calls("/global_key_value/set")).toEqual([]);
  await page.getByRole("button", { name: "OK" }).click();
  await key.getByText(/Changed: .* by userA/).waitFor();
  expect(backend.calls("/global_key_value/set")[0]!.body).toEqual({ key: "live_call_active", value: false });
  expect(await save.isEnabled()).toBe(false);
});

test("of a user without devices none are shown, also after one who has some", async () => {
  await become({ rights: ["ADMIN_LOOKUP_USER"] });
  await openPanel("Find a user");
  const devices = page.getByRole("region", { name: "Devices" });
  const lookUp = async (query: string) => {
    await page.getByLabel("User id or email").fill(query);
    await page.getByRole("button", { name: "Look up" }).click();
  };
  await lookUp("grace@example.org");
  await devices.getByText("Device Id: laptop").waitFor();
  // The second search is made in the same panel, where the laptop of the first user still stands.
  await lookUp("userC");
  await devices.getByText("No devices.").waitFor();
});

test("what a prompt was answered in the console is there again after a reload", async () => {
  await become({ rights: ["ADMIN_AI"] });
  await page.evaluate(() => history.pushState({}, "", "/admin?panel=aiConsole"));
  await reload(page);
  await page.getByRole("textbox", { name: "Message" }).fill("What is a cell?");
  await page.getByRole("button", { name: "Add model" }).click();
  await page.getByRole("button", { name: "Run", exact: true }).click();
  // A locator looks anew at each use, so this one also serves after the reload.
  const answers = page.getByRole("article").filter({ hasText: "the smallest room of life" }).getByText("Done");
  // One model was added to the first, so a single run gives two answers.
  await expect.poll(() => answers.count()).toBe(2);
  await reload(page);
  await expect.poll(() => answers.count()).toBe(2);
});

test("before a failed run begins anew, the answer that broke it is forgotten", async () => {
  await become({ rights: ["ADMIN_MCAT_SUPER_ADMIN", "ADMIN_AI_PROMPT_TEXT"] });
  await page.evaluate(() => history.pushState({}, "", "/admin?panel=pipelineRuns"));
  await reload(page);
  await page.getByRole("button", { name: "Remove Last And Rerun" }).first().click();
  await page.getByText("Runs again.").waitFor();
  const changes = requests().filter(({ path }) => /delete_from|run_pipeline/.test(path));
  // The first call has a `promptName` and is reduced to it; the second has none and is compared
  // whole. As the list is ordered, this also proves that the deletion came before the new run.
  expect(changes.map(({ body }) => body.promptName ?? body)).toEqual([
    "lesson_slides",
    { pipeline: "get_quiz_for_lesson", lessonId: "1" },
  ]);
});

test("staff see a script whole before it becomes a ticket, and a user can run it", async () => {
  await become({ rights: ["ADMIN_FIX_TICKETS"] });
  await openPanel("Fix tickets");
  await page.getByRole("textbox", { name: "Script" }).fill("document.title = 'mended';");
  await page.getByRole("button", { name: "Create ticket" }).click();
  await page.getByRole("dialog").getByText("document.title = 'mended';").waitFor();
  expect(backend.fixTickets.size).toBe(0);
  await page.getByRole("button", { name: "Store" }).click();
  await page.getByText("Ticket ID: ticket1").waitFor();

  await open("/support_ticket/ticket1");
  const run = page.getByRole("button", { name: "Run", exact: true });
  await run.click();
  await expect.poll(() => page.title()).toBe("mended");

  // They use what stands in a window for its console, by name.
  for (const { label, js } of supportScripts) {
    if (js.includes("rebuildTinyGraph")) continue;
    // Put straight into the backend under its label, which saves going through the form for each
    // script.
    backend.fixTickets.set(label, { _id: label, js });
    await page.getByLabel("Ticket ID").fill(label);
    await run.click();
    // Either outcome ends the wait, so a script that fails shows up in the next line and not as a
    // timeout.
    await page.getByText(/^Done. Please tell support|^It failed/).waitFor();
    expect(await page.getByText("It failed").allTextContents()).toEqual([]);
  }
});
