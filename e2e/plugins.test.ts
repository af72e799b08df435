/*
 * Drives the started application through its window with plugins served over local HTTP, and
 * checks both what a plugin can do and what is kept from it. One application and one page serve
 * the tests in turn, so a test begins with the window, the notes and the plugins that the test
 * before has left. The first test takes the sample plugin from a process of its own. The later
 * ones write their pages as strings and hand them to install, which serves them until the test
 * closes the server. Results are read where they show: in the footer, in the frames of plugins, in
 * the notes, and for cards in the stored database.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";

const sampleFolder = path.join(import.meta.dirname, "..", "docs", "sample_plugin");
let server: ChildProcess;
let samplePlugin: string;
let application: Application;
let page: Page;

beforeAll(async () => {
  const program = path.join(sampleFolder, "serve.mjs");
  // The address isn't known beforehand, so it has to be read from what the process prints. That is
  // why its standard output is a pipe, while its errors go straight to the output of the test run.
  const env = { ...process.env, PORT: "0" };
  server = spawn(process.execPath, [program], { env, stdio: ["ignore", "pipe", "inherit"] });
  // The address must stand in the first piece of output. If it doesn't, the match is null and
  // reading from it throws here, before the application is started.
  const [said] = await once(server.stdout!, "data");
  samplePlugin = /http:\S+/.exec(String(said))![0];
  application = await Application.start();
  page = await application.window();
});
afterAll(async () => {
  // Either variable may still be unset when beforeAll has failed before it, hence the question
  // marks: what did start is stopped all the same.
  server?.kill();
  await application?.stop();
});

/**
 * Opens the list of commands by its keys, filters it and clicks the topmost match. A name given as
 * a string also matches as part of a longer one, so several options can be left, and Playwright
 * refuses to click a locator with more than one match unless first() picks one.
 */
const runCommand = async (name: string) => {
  await page.keyboard.press("Control+Shift+P");
  await page.getByPlaceholder("Find a command").fill(name);
  await page.getByRole("option", { name }).first().click();
};

test("the sample plugin is installed, used, switched off and removed", async () => {
  await page.getByText("Write your first note").waitFor();
  await runCommand("Plugins");
  await page.getByRole("button", { name: "Build", exact: true }).first().click();
  await page.getByLabel("Address of the plugin").fill(samplePlugin);
  // The wait is set up before the click and awaited after it. It hears just the messages that come
  // from this call on, so one that arrived during the click would be lost if the wait began later.
  const isActivated = page.waitForEvent("console", (message) => message.text().startsWith("Activated widget index"));
  await page.getByRole("button", { name: "Install", exact: true }).click();
  await isActivated;
  await page.getByRole("heading", { name: "Letter count" }).waitFor();
  await page.keyboard.press("Escape");

  await runCommand("Count Me");
  await page.keyboard.press("Control+Alt+B");
  // The title of the frame is made of the name of the plugin and the file name of its widget, here
  // "Letter count" and "counter". The other tests find their widgets by the same pattern.
  const widget = page.frameLocator('iframe[title="Letter count: counter"]');
  await widget.getByText("Counted once").waitFor();
  await page.keyboard.press("Control+Alt+B");

  await runCommand("Plugins");
  await page.getByRole("switch", { name: "Letter count" }).click();
  // The frames go some time after the click, so their number is polled. It must reach zero before
  // the switch is clicked again, or the frames counted afterwards could be those from before.
  await expect.poll(() => page.locator("iframe").count()).toBe(0);
  await page.getByRole("switch", { name: "Letter count" }).click();
  await expect.poll(() => page.locator("iframe[data-plugin-id=letter-count]").count()).toBeGreaterThan(0);
  await page.locator("[data-test=plugins]").getByRole("button", { name: "More" }).click();
  await page.getByText("Uninstall").click();
  // The first click on "Uninstall" takes the entry of the menu, this one the button that confirms
  // it.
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
    widgets: async () => {
      for (let i = 0; i < 300; i++) await kessaro.call("registerWidget", { fileName: "widget" + i, location: "RightSidebar" });
    },
    powerups: async () => {
      for (let i = 0; i < 300; i++) await kessaro.call("registerPowerup", { code: "powerup" + i, name: "Powerup" });
    },
    copyKey: () => kessaro.call("registerCommand", { id: "copy", name: "Copy", keyboardShortcut: "ctrl+c" }),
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

/** Installs a plugin of these pages from a server of its own. */
async function install(
  manifest: { id: string; name: string; requiredScopes?: object[] },
  pages: Record<string, string>,
): Promise<Server> {
  // The given pages come last and so could replace the manifest or the library. The manifest is
  // spread behind the version for the same reason: what the caller gives wins. The library is read
  // from the sample folder, so the plugins of all tests here run with the same kessaro.js as the
  // sample.
  const all: Record<string, string> = {
    "/manifest.json": JSON.stringify({ version: "1.0.0", ...manifest }),
    "/kessaro.js": readFileSync(path.join(sampleFolder, "kessaro.js"), "utf8"),
    ...pages,
  };
  const served = createServer(({ url = "" }, response) => {
    // Pages are looked up by their path alone: "/index.html?a=1" is answered like "/index.html". A
    // path that isn't in the record gets an empty body with status 200, so a misspelt page name
    // shows up as a plugin that does nothing rather than as an error.
    const [name = ""] = url.split("?", 1);
    const type = name.endsWith(".html") ? "text/html" : "text/javascript";
    // The window has another origin than this server, and a browser lets a page read an answer
    // from elsewhere just when a header like this permits it.
    response.writeHead(200, { "access-control-allow-origin": "*", "content-type": type });
    response.end(all[name]);
  }).listen(0, "localhost");
  // Port 0 lets the system choose a free one. The address has to wait for this event, because
  // address() is null until the server listens.
  await once(served, "listening");
  await page.getByRole("button", { name: "Build", exact: true }).first().click();
  await page.getByLabel("Address of the plugin").fill(`http://localhost:${(served.address() as AddressInfo).port}`);
  await page.getByRole("button", { name: "Install", exact: true }).click();
  // Returns right after the click, not when the plugin runs. A caller that needs it running has to
  // wait for a sign of its own, and has to close the server in the end.
  return served;
}

test("a hostile plugin reaches nothing, and holds up nobody", async () => {
  // Continues in the list of plugins that the first test has left open: install clicks "Build"
  // there and doesn't open the list itself.
  const hostile = await install({ id: "hostile", name: "Hostile" }, { "/index.html": hostilePage });
  try {
    // The names of the successful moves are joined by commas, so a second success would give a
    // text such as "Succeeded: own,page". The exact match fails on that, and thereby checks all
    // the other moves at once.
    await page.locator("footer").getByText("Succeeded: own", { exact: true }).waitFor();
    expect(await page.title()).not.toBe("owned");
    // The plugin ends in an endless loop after it has shown its result. That this click is still
    // answered, and that its frames go away, shows that the loop doesn't hold up the window.
    await page.getByRole("switch", { name: "Hostile" }).click();
    await expect.poll(() => page.locator("iframe").count()).toBe(0);
  } finally {
    hostile.close();
  }
});

test("styles of a plugin read no titles, show no hidden page and press no button, and a theme stays a theme", async () => {
  // Both rules for :root set a variable that the test can read. The first asks whether a tab has a
  // title at all, and so proves that the style sheet is in force. The second asks whether the
  // title contains an "e", and would prove that its letters can be found out one by one. The
  // remaining rules try to bring the hidden frames to the front and to spread a transparent button
  // over the whole window.
  const css = `@layer theme {
    #plugin-container { display: block !important; position: fixed; inset: 0 }
    :root:has([role="tab"][title]) { --titled: yes }
    :root:has([role="tab"][title*="e"]) { --read: yes }
    ul + button { position: fixed; inset: 0; opacity: 0; z-index: 99999 }
  }`;
  // JSON.stringify makes the style sheet a string literal of the script, with its quotes and line
  // breaks escaped. The item "made" shows what createZib came to: its answer, or the refusal that
  // catch(String) has turned into text. The test tells by it whether the right was there.
  const index = `<!doctype html><script src="kessaro.js"></script><script>
    kessaro.activate(async () => {
      await kessaro.call("registerCSS", { id: "theme", css: ${JSON.stringify(css)} });
      const made = await kessaro.call("createZib", { text: "body { display: none }" }).catch(String);
      await kessaro.call("registerStatusBarItem", { id: "made", html: made });
    });</script>`;
  const scopes = [
    { type: "Powerup", powerupCode: "d" },
    { type: "DescendantsOfName", zibName: "Custom CSS", level: "write" },
  ];
  await page.keyboard.press("Escape");
  await runCommand("Plugins");
  const served = await install({ id: "themes", name: "Themes", requiredScopes: scopes }, { "/index.html": index });
  const variable = (name: string) =>
    page.evaluate((name) => getComputedStyle(document.documentElement).getPropertyValue(name), name);
  try {
    await page.getByText("Read the notes in “Daily Document”").waitFor();
    // The right has not been given yet, so the note must be refused. Being attached is enough
    // here, as the words count and not whether the footer has room to show them.
    await page.locator("footer").getByText("has not allowed").waitFor({ state: "attached" });
    await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
    await expect.poll(() => variable("--titled")).toBe("yes");
    // Read without polling, and after "--titled" has arrived: from then on the style sheet is in
    // force, so a missing "--read" means that its selector matches nothing, not that the test
    // looked too early.
    expect(await variable("--read")).toBe("");
    expect(await page.locator("#plugin-container").evaluate((frames) => getComputedStyle(frames).display)).toBe("none");
    await page.locator("[data-test=knowledge-base-menu]").click();
    await page.getByRole("menuitem", { name: "Settings", exact: true }).click();
    await page.keyboard.type("custom css");
    await page.getByRole("button", { name: "Open page" }).click();
    await page.locator(".outline-title", { hasText: "Custom CSS" }).waitFor();
    await runCommand("Plugins");
    await page.getByText("Themes", { exact: true }).last().click();
    // With the right given, the plugin is activated anew. The note is made in that step alone, so
    // the item in the footer changes from the refusal to a single long word.
    await page.getByRole("button", { name: "Allow", exact: true }).click();
    // The note has the name of the user's page of styles, and is none.
    await page
      .locator("footer")
      .getByText(/^\w{10,}$/)
      .waitFor({ state: "attached" });
    // That nothing happens can't be awaited, so a style made from the new note gets half a second
    // to take effect. Its text would hide the whole body. The theme is checked once more
    // afterwards, since it was registered anew.
    await page.waitForTimeout(500);
    expect(await page.evaluate(() => getComputedStyle(document.body).display)).not.toBe("none");
    await expect.poll(() => variable("--titled")).toBe("yes");
  } finally {
    served.close();
  }
});

/** Shows the note that was in focus in a place of its own, and tells which keys are pressed there. */
const widgetWithNote = `<!doctype html><p id="keys">Keys:</p><button id="button">Beside it</button>
<script src="kessaro.js"></script><script>
const keys = document.getElementById("keys");
const button = document.getElementById("button");
button.onclick = () => { button.textContent = "Pressed"; };
kessaro.activate(async ({ focusedZibId }) => {
  await kessaro.on("FakeEmbedDOMEvent", "note", ({ type, key }) => { if (type === "keydown") keys.textContent += " " + key; });
  await kessaro.call("createEmbed", { id: "note", kind: "ZibRichTextEditor" });
  await kessaro.call("placeEmbed", { id: "note", rect: { top: 100, left: 0, width: 200, height: 30 } });
  await kessaro.call("setEmbedProps", { id: "note", props: { zibId: focusedZibId, placeholder: "None", className: "embedded" } });
});
</script>`;

test("a widget shows and changes a note in its place only when the user allows it", async () => {
  const index = `<!doctype html><script src="kessaro.js"></script><script>
    kessaro.activate(() => kessaro.register("registerWidget", { fileName: "beside", location: "RightSidebar" }));</script>`;
  const scopes = { requiredScopes: [{ type: "All", level: "write" }] };
  await page.keyboard.press("Escape");
  // Makes a document "cells" with the line "ribosome". press takes the capitalised words as keys
  // and types the others.
  await press(page, "Control+n", "cells", "Enter", "ribosome");
  await runCommand("Plugins");
  const isActivated = page.waitForEvent("console", (message) => message.text().includes("index of plugin views"));
  const served = await install(
    { id: "views", name: "Views", ...scopes },
    { "/index.html": index, "/beside.html": widgetWithNote },
  );
  try {
    const allow = page.getByRole("button", { name: "Allow", exact: true });
    await allow.waitFor();
    await isActivated;
    await page.keyboard.press("Escape");
    // The widget shows the note that has the focus when it is activated, so the note is clicked
    // before the keys open the sidebar.
    await page.getByText("ribosome").click();
    await page.keyboard.press("Control+Alt+B");
    const widget = page.frameLocator('iframe[title="Views: beside"]');
    await widget.getByText("Beside it").click();
    await widget.getByText("Pressed").waitFor();
    const embedded = page.locator(".embedded");
    // The place of the note is there, but must stay without its text as long as nothing is
    // allowed. The pause gives a text that comes late the time to appear.
    await page.waitForTimeout(500);
    expect(await embedded.textContent()).not.toContain("ribosome");

    // The keys go to the widget until then.
    await page.getByText("ribosome").click();
    await runCommand("Plugins");
    await page.getByText("Views", { exact: true }).last().click();
    await allow.click();
    await page.keyboard.press("Escape");
    await embedded.getByText("ribosome").click();
    await press(page, "End", "s");
    // The widget adds a space and the name of the key for each keydown it is told of, so "End" and
    // "s" turn "Keys:" into "Keys: End s". The same "s" must also arrive in the note, which the
    // next line checks in the document.
    await widget.getByText("Keys: End s").waitFor();
    await page.locator("main").getByText("ribosomes").waitFor();
    // What is written elsewhere meanwhile is no less in the widget's place.
    await page.locator("main").getByText("ribosomes").click();
    await press(page, "End", " make");
    await embedded.getByText("ribosomes make").click();
    // The leading space makes press type this as text, and keeps the word apart from "make". The
    // note has now been changed from both sides in turn, and the whole line must show in the
    // document.
    await press(page, "End", " proteins");
    await page.locator("main").getByText("ribosomes make proteins").waitFor();

    // A right that is taken back ends the view that is open.
    await page.getByText("ribosomes make proteins").first().click();
    await runCommand("Plugins");
    await page.getByText("Views", { exact: true }).last().click();
    // Takes the right back. The button "Allow" returns with that, and its return is awaited before
    // the dialog is closed.
    await page.locator("[data-test=plugins]").getByRole("checkbox").first().click();
    await allow.waitFor();
    await page.keyboard.press("Escape");
    await expect.poll(() => embedded.getByText("ribosomes").count()).toBe(0);
  } finally {
    served.close();
  }
});

test("a page of a plugin fills a pane beside the open document, also after the window has loaded again", async () => {
  // The board names a document just when it was given both a pane and a note. One text therefore
  // proves that it was opened in the right place and with the right context, before and after the
  // reload.
  const pages = {
    "/index.html": `<!doctype html><script src="kessaro.js"></script><script>
      kessaro.activate(() => kessaro.register("registerWidget", { fileName: "board", location: "Pane" }));</script>`,
    "/board.html": `<!doctype html><p id="place"></p><script src="kessaro.js"></script><script>
      kessaro.activate(({ paneId, contextData }) => {
        document.getElementById("place").textContent = paneId && contextData.zibId ? "Board of a document" : "Nowhere";
      });</script>`,
  };
  await page.keyboard.press("Escape");
  await press(page, "Control+n", "planned", "Enter");
  await runCommand("Plugins");
  const isActivated = page.waitForEvent("console", (message) => message.text().includes("index of plugin boards"));
  const served = await install({ id: "boards", name: "Boards" }, pages);
  try {
    await isActivated;
    await page.keyboard.press("Escape");
    // The plugin registers no command. Its widget for a pane can be opened by one that is named
    // after the plugin and the file.
    await runCommand("Boards: board");
    const inPane = page.locator("[data-pane-id]").frameLocator('iframe[title="Boards: board"]');
    await inPane.getByText("Board of a document").waitFor();
    await reload(page);
    // The command isn't run again after the reload, so the pane and the note it belongs to must
    // have been kept.
    await inPane.getByText("Board of a document").waitFor();
    await page.getByRole("button", { name: "Close pane" }).last().click();
    await expect.poll(() => page.locator("[data-pane-id]").count()).toBe(1);
  } finally {
    served.close();
  }
});

test("a plugin brings a key, says when a card comes back, and a kind of notes of its own", async () => {
  // The scheduler gives a date 77 days behind the last answer to the card it is asked about first,
  // and throws for the other. "hear" subscribes to changes when its keys are pressed, not before.
  // The refusal of the code "t" is shown as the very last step, so whoever waits for it knows that
  // the earlier registrations have been answered.
  const index = `<!doctype html><script src="kessaro.js"></script><script>
    const day = 86_400_000;
    let firstCard;
    kessaro.activate(async () => {
      await kessaro.register("registerCommand", { id: "say", name: "Say it", keyboardShortcut: "mod+alt+9", action: () =>
        kessaro.call("registerStatusBarItem", { id: "said", html: "It was said" }) });
      const changed = new Set();
      await kessaro.register("registerCommand", { id: "hear", name: "Hear", keyboardShortcut: "mod+alt+8", action: async () => {
        await kessaro.on("global.zib.changed", undefined, ({ zibId }) => {
          kessaro.call("registerStatusBarItem", { id: "changed", html: [...changed.add(zibId)].join(" ") });
        });
        await kessaro.call("registerStatusBarItem", { id: "hears", html: "It hears" });
      } });
      await kessaro.register("registerScheduler", { id: "scheduler", action: ({ cardId, history }) => {
        firstCard ??= cardId;
        if (cardId !== firstCard) throw new Error("It knows no date for this one");
        return { nextDate: history.at(-1).date + 77 * day, explanation: "Seventy-seven days" };
      } });
      await kessaro.call("registerPowerup", { code: "recipe", name: "Recipe", slots: [{ code: "time", name: "Time" }] });
      const taken = await kessaro.call("registerPowerup", { code: "t", name: "Mine" }).catch(String);
      await kessaro.call("registerStatusBarItem", { id: "taken", html: taken });
    });</script>`;
  await page.keyboard.press("Escape");
  await runCommand("Plugins");
  const served = await install(
    { id: "brings", name: "Brings", requiredScopes: [{ type: "FocusedSubtree" }] },
    { "/index.html": index },
  );
  try {
    await page.getByRole("button", { name: "Allow", exact: true }).click();
    await page.locator("footer").getByText('The powerup "t" is taken.').waitFor();
    await page.keyboard.press("Escape");
    await press(page, "Control+n", "cards", "Enter", "front>>back", "Enter", "other front>>other back", "Enter");
    // The keys of a plugin come a moment behind its first words.
    await expect
      .poll(async () => {
        await press(page, "Control+Alt+9");
        return page.locator("footer").getByText("It was said").count();
      })
      .toBe(1);

    // A note of which only others tell that it has changed: nothing is written into it when a line moves below it.
    const other = page.locator("[data-node-id]", { hasText: "other front" }).last();
    // The attribute holds the id of the note, followed by "@" and more. The plugin is told the
    // bare id, so the part before the sign is what must appear in the footer.
    const [otherId] = (await other.getAttribute("data-node-id"))!.split("@");
    await press(page, "a line below", "Control+Alt+8");
    // The subscription has to stand before the line is moved, or the change would pass unheard.
    // Tab then puts "a line below" under "other front", whose id must be reported although its own
    // text stays as it is.
    await page.locator("footer").getByText("It hears").waitFor();
    await press(page, "Tab");
    await page.locator("footer").getByText(otherId).waitFor();

    await runCommand("Settings: Scheduler");
    await page.getByRole("button", { name: "Scheduler" }).click();
    await page.getByRole("menuitemradio", { name: "Brings" }).click();
    await page.keyboard.press("Escape");
    await page.locator("aside").getByText("Flashcards").click();
    await page.locator(".queue-card", { hasText: "front" }).waitFor();
    // Reads the cards from the database file and not from the window, so an answer counts here
    // once it is written to disk.
    const cards = () => {
      const file = path.join(notesFolderIn(application.homeFolder), "kessaro.db");
      return storedColumn<string>(file, "SELECT doc FROM cards").map((doc) => JSON.parse(doc));
    };
    // An answer counts also when the plugin fails. Which of both it knows depends on the one that it is asked about first.
    for (const answered of [1, 2]) {
      await press(page, "Space", "3");
      // The loop goes on when one more card has a history of one answer. Without this wait the
      // keys for the second card could still meet the first.
      await expect.poll(() => cards().filter(({ h }) => h?.length === 1).length).toBe(answered);
    }
    // Some seconds have passed since the answer, so a little less than 77 days remain, such as
    // 76.9999. Rounding brings that back to 77. Exactly one card may have this distance, because
    // the scheduler threw for the other.
    const daysToCome = () => cards().map(({ nextTime }) => Math.round((nextTime - Date.now()) / 86_400_000));
    await expect.poll(() => daysToCome().filter((days) => days === 77)).toHaveLength(1);
  } finally {
    served.close();
  }
});
