/*
 * Types into a running application as a person would and checks what slash commands, shortcuts,
 * menus, references and dialogs make of the lines. All tests share one application and one window,
 * and a document is written before each of them, so the text starts anew while stored notes,
 * settings and chosen keys carry over. Most tests press a sequence of keys and then poll the lines
 * as strings until they match. Whoever changes a setting that later tests rely on has to set it
 * back.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { untilNewDocument, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByRole("button", { name: "New document" }).first().waitFor();
});
afterAll(() => application?.stop());

beforeEach(async () => {
  await writeDocument(page, "document", "");
});

/** Every line after its marks, as the user sees it. */
const lines = () =>
  page.locator(".outline-line").evaluateAll((rows) =>
    (rows as HTMLElement[]).map((row) => {
      const { heading, todo, highlight } = row.dataset;
      // Marks come in a fixed order: heading, to-do, highlight, list number. “open Yellow 1. two”
      // is thus an open to-do with a yellow highlight in a numbered list.
      const look = [heading && `h${heading}`, todo, highlight, row.classList.contains("is-list-item") && "1."];
      const text = row
        .querySelector(".outline-text, .outline-portal-origin")!
        .textContent.replace(/[\u200B\u2060\uFEFF]/g, "");
      // Only missing marks are filtered out. The text is added afterwards, so an empty line still
      // counts as "", and spaces at its end are kept.
      return [...look.filter(Boolean), text].join(" ");
    }),
  );

test("a command at the caret acts on the line, and what found it is never part of the text", async () => {
  await press(page, "title ", "/h1", "Enter");
  await expect.poll(lines).toEqual(["h1 title "]);
  // The first undo takes back the “s”, the second the heading. The typed “/h1” must not come back
  // with either.
  await press(page, "s", "Control+z", "Control+z");
  await expect.poll(lines).toEqual(["title "]);
  await press(page, "Control+Shift+z");
  await expect.poll(lines).toEqual(["h1 title "]);
});

test("a title is no to-do, and the key for that leaves it whole", async () => {
  await press(page, "milk", "ArrowUp", "Control+Enter", "!");
  await expect.poll(lines).toEqual(["milk"]);
  // Where in the title the caret lands is left open, so one “!” is taken out wherever it stands
  // before comparing.
  expect((await page.locator(".outline-title").textContent())?.replace("!", "")).toBe("document");
});

test("categories lead to commands by arrow keys, and Escape leaves what was typed", async () => {
  await press(page, "one ", "/", "ArrowDown", "ArrowDown", "ArrowRight", "ArrowDown", "Enter");
  await expect.poll(lines).toEqual(["h2 one "]);
  // Escape has closed the menu, so Enter begins a new line instead of running a command. The slash
  // in “1/2” must stay plain text too.
  await press(page, "/qu", "Escape", "Enter", "1/2");
  await expect.poll(lines).toEqual(["h2 one /qu", "1/2"]);
});

test("keys run commands on the line with the caret, and on all selected lines", async () => {
  // Nothing stands below the line, so it cannot close. The caret stays.
  await press(page, "on", "Control+ArrowUp", "e", "Control+Enter", "Enter", "two", "Control+Shift+7");
  // Only the first line was made a to-do by its key. The second is open because Enter carried that
  // on, while the list number belongs to the second alone.
  await expect.poll(lines).toEqual(["open one", "open 1. two"]);
  await press(page, "Shift+ArrowUp", "Shift+ArrowUp", "Control+b", "Control+Shift+h");
  await expect.poll(lines).toEqual(["open Yellow one", "open Yellow 1. two"]);
  const ground = (element: Element) => getComputedStyle(element).backgroundColor;
  // A transparent ground is computed as rgba(0, 0, 0, 0), which has no two digits side by side. A
  // match therefore means that the highlight really has a colour.
  expect(await page.locator("[data-highlight] > .outline-text").first().evaluate(ground)).toMatch(/\d{2}/);
  await expect.poll(() => page.locator(".outline-text .mark-bold").allTextContents()).toEqual(["one", "two"]);
  await press(page, "Control+b");
  await expect.poll(() => page.locator(".outline-text .mark-bold").count()).toBe(0);
});

test("marks and to-dos go over all lines that are shown as selected, and such lines close in one step", async () => {
  // Builds two parents with a child each, b below a and d below c. The second Control+a widens the
  // selection from one line to all four.
  await press(page, "a", "Enter", "b", "Tab", "Enter", "c", "Shift+Tab", "Enter", "d", "Tab", "Control+a", "Control+a");
  await expect.poll(() => page.locator(".outline-line.is-selected").count()).toBe(4);
  await press(page, "Control+Enter", "Control+i");
  await expect.poll(lines).toEqual(["open a", "open b", "open c", "open d"]);
  await expect.poll(() => page.locator(".outline-text .mark-italic").count()).toBe(4);
  // Closing hides b and d together, so a single undo must bring both back.
  await press(page, "Control+ArrowUp");
  await expect.poll(lines).toEqual(["open a", "open c"]);
  await press(page, "Control+z");
  await expect.poll(lines).toHaveLength(4);
});

test("the bar makes a card of a line with words, and undo leaves these. Below a cloze it begins another one", async () => {
  const pressFlashcard = async () => {
    // The second position is ten pixels from the first, so the page gets a real movement wherever
    // the pointer stood before.
    await page.mouse.move(500, 400);
    await page.mouse.move(510, 400);
    await page.locator("[data-test='Floating Toolbar Flashcard Button']").click();
  };
  await press(page, "dose: 10 mg/kg", "Home");
  await pressFlashcard();
  // The caret was at the start, yet the arrow goes behind the words, and what is typed next lands
  // after it.
  await expect.poll(lines).toEqual(["dose: 10 mg/kg→"]);
  await press(page, "!");
  await expect.poll(lines).toEqual(["dose: 10 mg/kg→!"]);
  await press(page, "Control+z", "Control+z");
  await expect.poll(lines).toEqual(["dose: 10 mg/kg"]);
  await press(page, "End", " for {{hours}}");
  await pressFlashcard();
  // The line with the cloze keeps its form, and the new card starts on a line of its own.
  await expect.poll(lines).toEqual(["dose: 10 mg/kg for hours", "→"]);
});

test("a key that is held goes on moving the line, and makes one document only", async () => {
  const hold = async (...keys: string[]) => {
    // Pressing a key down again without releasing it counts as a repeat, so the last key arrives
    // three times. For the line “c” two of these lead to the top, and the third has nowhere left
    // to go.
    for (const key of [...keys, keys.at(-1)!, keys.at(-1)!]) await page.keyboard.down(key);
    for (const key of keys) await page.keyboard.up(key);
  };
  await press(page, "a", "Enter", "b", "Enter", "c");
  await hold("Alt", "Shift", "ArrowUp");
  await expect.poll(lines).toEqual(["c", "a", "b"]);
  await hold("Control", "n");
  await untilNewDocument(page);
  // One step back has to reach the list. Had the repeats made more documents, it would lead to one
  // of those instead.
  await press(page, "letter", "Alt+ArrowLeft");
  await expect.poll(lines).toEqual(["c", "a", "b"]);
});

test("the palette over selected lines closes by Escape", async () => {
  await press(page, "a", "Enter", "b");
  // The raw protocol can send keys without waiting for the page to handle them. In its modifiers 8
  // stands for Shift and 2 for Control.
  const keyboard = await page.context().newCDPSession(page);
  const down = (key: string, modifiers: number) =>
    keyboard.send("Input.dispatchKeyEvent", { type: "keyDown", key, modifiers });
  // Nobody waits for the answer to a key before the next one.
  await Promise.all([down("ArrowUp", 8), down("ArrowUp", 8), down("/", 2)]);
  await press(page, "quote");
  // The bar beside the lines is drawn apart from the page, and later.
  await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
  await press(page, "Escape");
  await page.getByPlaceholder("Find a command").waitFor({ state: "detached" });
  // The highlight reaches both lines only if closing the palette has left them selected.
  await press(page, "Control+Shift+h");
  await expect.poll(lines).toEqual(["Yellow a", "Yellow b"]);
});

// Each row holds a name for the title, the keys that open a field, and a selector for the place
// where the word typed next must arrive.
test.each([
  ["the message of Edit Later", ["Control+Shift+e"], "[role=dialog] [role=textbox]:focus"],
  ["an alias", ["/al", "Enter"], "input:focus"],
  ["the query of a new search portal", ["/sp", "Enter"], "input:focus"],
  ["the title after zooming in", ["Control+."], ".outline-title:focus"],
  ["the field for searching below a line", ["/sbb", "Enter"], "[data-test='Hidden Children Popup'] input"],
  ["the line after zooming out", ["Control+.", "Control+,"], ".outline-line .outline-text:focus"],
  ["Quick Add", ["Control+Alt+a"], "textarea:focus"],
  ["the search for a shortcut", ["F1"], "input:focus"],
  ["the address of a source", ["/src", "Enter"], "input:focus"],
  ["the tag of a table", ["/tt", "Enter"], "input:focus"],
])("what is typed right behind a command arrives in %s", async (_, keys, field) => {
  // What opens may have to load first.
  await page.route("**/*.js", (route) => sleep(200).then(() => route.continue()));
  // Scripts are held back by 200 ms, so a field that loads its code late appears after “ahead” has
  // been typed. Those letters must be kept for it.
  await press(page, "line ", ...keys, "ahead");
  // Inputs and text areas have a value, while editable elements keep their words as text content.
  const text = (element: Element) => ("value" in element ? element.value : element.textContent);
  // After zooming, the field is the line itself and reads “line ahead”, hence the optional
  // beginning. Invisible signs may follow.
  await expect.poll(() => page.locator(field).evaluate(text)).toMatch(/^(line )?ahead\W*$/);
  // Waits for requests that are still held back, so none of them reaches into the next test.
  await page.unrouteAll({ behavior: "wait" });
  await press(page, "Escape");
});

test("a portal that is made in the title stands in the document, and keeps its lines when their parent leaves", async () => {
  await press(page, "kidney", "Enter", "nephron", "Tab", "Control+n");
  await untilNewDocument(page);
  await press(page, "urine ", "((kidney");
  await page
    .getByRole("option", { name: /^kidney/ })
    .first()
    .waitFor();
  await press(page, "Enter");
  await page.locator(".outline-portal .outline-text", { hasText: "kidney" }).click();
  await press(page, "Control+ArrowDown", "ArrowDown", "End", " /rpp", "Enter", "!");
  // The portal began with “kidney”, whose child was “nephron”. The command run on the child
  // removes the parent from the portal and leaves the child in its place.
  await expect.poll(() => page.locator(".outline-portal .outline-text").allTextContents()).toEqual(["nephron !"]);
});

test("a question stands in front of the page while nothing is being written", async () => {
  await press(page, "card ", "/reset", "Enter");
  const question = page.getByRole("dialog");
  await question.waitFor();
  await press(page, "Escape");
  await question.waitFor({ state: "detached" });
  // The “s” must land in the line, not in the closed dialog, and “/reset” must be gone from the
  // text.
  await press(page, "s", "Enter", "next");
  await expect.poll(lines).toEqual(["card s", "next"]);
});

test("a reference shows what its note is called, leads there, and makes the note if there is none", async () => {
  await press(page, "see [[Mitochondria", "Enter", " and so on");
  await expect.poll(lines).toEqual(["see Mitochondria and so on"]);
  await page.locator(".reference").click();
  await expect.poll(() => page.locator(".outline-title").textContent()).toBe("Mitochondria");
  await page.locator(".outline-title").click();
  await press(page, "End", " (cells)", "Alt+ArrowLeft");
  // The title was changed after the reference had been made, so the new words show up only if the
  // reference follows its note.
  await expect.poll(lines).toEqual(["see Mitochondria (cells) and so on"]);
});

test("from a reference within a document, the way back leads to where it was followed, and forward again", async () => {
  await press(page, "start", "Enter", "goal", "ArrowUp", "End", " [[goal");
  await page.getByRole("option", { name: "goal document" }).click();
  await press(page, "s");
  await page.locator(".reference").click();
  await expect.poll(() => page.locator(".outline-text:focus").textContent()).toBe("goal");
  await press(page, "Alt+ArrowLeft", "!", "Alt+ArrowRight", "?");
  // The “s” and the “!” stand behind the reference “goal”, which gives “goals!”. The “?” shows
  // that going forward put the caret into the target line again.
  await expect.poll(lines).toEqual(["start goals!", "goal?"]);
});

test("a note becomes a tag or a portal at the caret", async () => {
  await press(page, "heart ", "##Organ", "Enter");
  await expect.poll(() => page.locator(".outline-tag").allTextContents()).toEqual(["Organ"]);
  await press(page, "Enter", "((Organ");
  await page.getByRole("option", { name: /Organ/ }).first().waitFor();
  await press(page, "Enter", "below");
  await expect.poll(lines).toEqual(["heart ", "", "Organ", "below"]);
});

test("what is made a template below a tag is taken over by a line with that tag, and given back", async () => {
  const tag = page.locator(".outline-tag", { hasText: "meeting" });
  // The menu of the tag is opened anew for each entry, since its entries depend on what has been
  // done before.
  const choose = async (entry: string) => {
    await tag.click();
    await page.getByText(entry).click();
  };
  await press(page, "standup ##meeting", "Enter");
  await choose("Open “meeting”");
  await page.getByText("Begin with a flashcard").waitFor();
  await press(page, "Enter", "/tpl", "Enter", "agenda", "Enter", "Tab", "decisions", "Alt+ArrowLeft");
  await choose("Apply template “agenda”");
  // Only the child of the template arrives, not its name “agenda”. Removing the template takes
  // exactly that child away again.
  await expect.poll(lines).toEqual(["standup ", "decisions"]);
  await choose("Remove template “agenda”");
  await expect.poll(lines).toEqual(["standup "]);
});

test("a tag brings its commands to a menu that was called for while it was on its way", async () => {
  // The slash menu is called for straight after the tag was chosen, so the tag's command has to
  // join a menu that may already be open.
  await press(page, "hotel ##town", "Enter", "/aap");
  await page.getByRole("option", { name: "Add All Properties" }).waitFor();
  await press(page, "Escape");
});

test("lines of several documents get a tag together where they refer to one note", async () => {
  const tag = (name: string) => page.locator(".outline-tag", { hasText: name });
  await press(page, "lake ##outing", "Enter");
  await tag("outing").waitFor();
  await writeDocument(page, "elsewhere", "hill ##outing");
  await press(page, "Enter");
  await tag("outing").click();
  await page.getByText("Open “outing”").click();
  await page.locator(".outline-text", { hasText: "hill" }).click();
  await press(page, "Shift+ArrowDown", "Shift+ArrowDown", "Control+Shift+p", "add tag", "Enter", "far");
  // Enter takes the chosen option, so the search must have found “far” before it is pressed.
  await page.getByRole("option", { name: /far/ }).first().waitFor();
  await press(page, "Enter");
  // One tag on “lake” and one on “hill” make two, though the lines belong to different documents.
  await expect.poll(() => tag("far").count()).toBe(2);
});

test.each(["tomorrow", "2029-05-03"])("a day is found by “%s” and becomes a reference to its page", async (day) => {
  await press(page, `due !!${day}`, "Enter", "!");
  // The date is matched by its shape, as tomorrow differs from day to day. “2029-05-03” becomes
  // “May 3rd, 2029”, and the “!” proves that typing goes on behind it.
  await expect.poll(lines).toEqual([expect.stringMatching(/^due \w+ \d+\w+, \d{4}!$/)]);
});

test("a day of another century is found also by who types slowly", async () => {
  await press(page, "since !!");
  // At 120 ms a key, the search can run on unfinished input such as “27 July 12” before the year
  // is complete.
  await page.keyboard.type("27 July 1214", { delay: 120 });
  await page.getByRole("option", { name: "July 27th, 1214" }).waitFor();
  await press(page, "Enter", "!");
  await expect.poll(lines).toEqual(["since July 27th, 1214!"]);
});

test("selected words lead to a web address", async () => {
  await press(page, "see here", "Control+Shift+ArrowLeft", "Control+k", "a.example", "Enter");
  await expect.poll(() => page.locator(".mark-inline-link-url").allTextContents()).toEqual(["here"]);
  // What is typed at the end of the link must stay outside it, so the link still reads “here”
  // afterwards.
  await press(page, "!");
  await expect.poll(lines).toEqual(["see here!"]);
  expect(await page.locator(".mark-inline-link-url").allTextContents()).toEqual(["here"]);
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.evaluate(() => navigator.clipboard.writeText("https://b.example/"));
  // Pasting an address over selected words links them instead of replacing them.
  await press(page, " or there", "Control+Shift+ArrowLeft", "Control+v", ".");
  await expect.poll(lines).toEqual(["see here! or there."]);
  expect(await page.locator(".mark-inline-link-url").allTextContents()).toEqual(["here", "there"]);
  // The selection now contains a cloze, so the same paste must be refused with a message and the
  // cloze must survive.
  await press(page, " {{Not}} here", "Shift+Home", "Control+v");
  await page.getByText("Clozes can't be added to links.").waitFor();
  expect(await page.locator(".mark-cloze").allTextContents()).toEqual(["Not"]);
});

test("selected words that become a cloze are the whole of it", async () => {
  // The words typed at the end of the line come right behind the cloze and must not become part of
  // it.
  await press(page, "made by mitochondria", "Control+Shift+ArrowLeft", "Control+Shift+c", "End", " in cells");
  await expect.poll(() => page.locator(".mark-cloze").allTextContents()).toEqual(["mitochondria"]);
  await expect.poll(lines).toEqual(["made by mitochondria in cells"]);
});

test("the palette finds commands for the line and for the window", async () => {
  await press(page, "one", "Control+Shift+p", "quote", "Enter");
  await expect.poll(() => page.locator(".is-quote").count()).toBe(1);
  await press(page, "!", "Control+Shift+p", "new doc", "Enter");
  await untilNewDocument(page);
});

test("a lecture is written without a pause: nothing is lost, and every word stays where it was typed", async () => {
  const browser = await page.context().newCDPSession(page);
  // The browser is behind the keys all the time.
  await browser.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.keyboard.type("The heart has four chambers::it pumps");
  await page.keyboard.press("Enter");
  await page.keyboard.type("left {{ventricle((which?))}} is thick");
  await page.keyboard.press("Enter");
  await page.keyboard.type("see [[Aorta");
  await page.keyboard.press("Enter");
  await page.keyboard.type(" and [[Vena cava]], both");
  await page.keyboard.press("Enter");
  await page.keyboard.type("tagged ##Vessel");
  await page.keyboard.press("Enter");
  await page.keyboard.type(" today");
  await page.keyboard.press("Enter");
  await page.keyboard.type("/h2");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Flow in km/h");
  await page.keyboard.press("Enter");
  await page.keyboard.type("$$v$$ and so on");
  // The window is shared, so the full speed is restored before the checks and for the tests that
  // follow.
  await browser.send("Emulation.setCPUThrottlingRate", { rate: 1 });
  // The text content runs the cloze and the part in double parentheses together, hence
  // “ventriclewhich?”. The tag is not in the text but checked separately. The formula may bring
  // extra text and line breaks, which the s flag allows for.
  await expect
    .poll(lines)
    .toEqual([
      "The heart has four chambers→it pumps",
      "left ventriclewhich? is thick",
      "see Aorta and Vena cava, both",
      "tagged today",
      "h2 Flow in km/h",
      expect.stringMatching(/^v.* and so on$/s),
    ]);
  await expect.poll(() => page.locator(".outline-tag").allTextContents()).toEqual(["Vessel"]);
});

test("selected words become a reference that still reads the same", async () => {
  await press(page, "the aorta", "Enter", "blood leaves by the main vessel", "Control+Shift+ArrowLeft");
  await press(page, "Control+/", "turn selection", "Enter");
  await page.getByRole("option", { name: "vessel" }).first().waitFor();
  // The search starts with the selected word. It is deleted here to look for another note.
  await press(page, "Control+Backspace", "the aor");
  await page.getByRole("option", { name: "the aorta" }).first().waitFor();
  await press(page, "Enter", "!");
  // The reference leads to “the aorta” but goes on showing the word that was selected.
  await expect.poll(() => page.locator(".reference").allTextContents()).toEqual(["vessel"]);
  await expect.poll(lines).toEqual(["the aorta", "blood leaves by the main vessel!"]);
});

test("the palette takes the place of another dialog, and hands words that are no command to the search", async () => {
  await press(page, "spleen", "Control+p", "Control+/", "spleen", "Enter");
  // The word matches no command, so Enter carries it into the search field, which must also have
  // the focus.
  await expect.poll(() => page.locator("[data-test=Omnibar] input:focus").inputValue()).toBe("spleen");
  await press(page, "Escape");
});

test("the document's menu is among the commands, behind those for the line", async () => {
  // The exact list is compared, so both the order and the absence of further matches count.
  await press(page, "one ", "/delete");
  await expect
    .poll(() => page.getByRole("option").allTextContents())
    .toEqual([expect.stringMatching(/^Delete Bullet/), "Delete (Document)"]);
  await press(page, "Escape");
});

test("a line that is left for later is listed with its message, which names a note, and the list leads back to it", async () => {
  // The first Enter takes the note for the reference, the second one finishes the message.
  await press(page, "vague", "Control+Shift+e", "say more of [[enzymes", "Enter", "Enter");
  await page.locator(".outline-later-message").waitFor();
  await press(page, "Control+n");
  await untilNewDocument(page);
  await press(page, "Control+/", "edit later queue", "Enter");
  // Line and message must appear in one entry, with the note's name written out and without
  // brackets.
  await page.getByRole("option", { name: /vague.*say more of enzymes/ }).click();
  await expect.poll(lines).toEqual(["vague"]);
});

test("a card comes on the day that the user has set, also after a new ease", async () => {
  const cards = (): Promise<{ nextTime: number; h?: unknown[] }[]> =>
    page.evaluate("currentFocusedZib().getCards().then((cards) => cards.map(({ nextTime, h }) => ({ nextTime, h })))");
  await press(page, "liver>>stores sugar ");
  // Reading the cards may fail while the line is still being turned into one. An empty list then
  // keeps the polling going.
  await expect.poll(() => cards().catch(() => [])).toHaveLength(1);
  // The last number is the length that h must have after saving: 1 once the date is set, 3 after
  // the ease. Both rounds expect the same day, so the second shows that a new ease does not move
  // it.
  for (const [field, value, entries] of [
    ["Next practice", "2090-01-15", 1],
    ["Ease in percent", "150", 3],
  ] as const) {
    await press(page, "/srs", "Enter");
    await page.getByLabel(field).fill(value);
    await page.getByRole("button", { name: "Save" }).click();
    await expect.poll(async () => (await cards())[0].h).toHaveLength(entries);
    // Months count from 0 in Date, so 0 is January. Comparing date strings ignores the time of
    // day.
    expect(new Date((await cards())[0].nextTime).toDateString()).toBe(new Date(2090, 0, 15).toDateString());
  }
});

test("without flashcards, neither the menu nor the list of keys speaks of them", async () => {
  const switchCards = (isOn: boolean) => page.evaluate(`UserDataStore.enableFlashcardFeatures.set(${isOn})`);
  await switchCards(false);
  await press(page, "/");
  // Waiting for a tab that is there in any case keeps the count of 0 from being read off a menu
  // that has not opened yet.
  await page.getByRole("tab", { name: "Hierarchy" }).waitFor();
  expect(await page.getByRole("tab", { name: /card/i }).count()).toBe(0);
  await press(page, "Escape", "F1");
  await shortcutRow("Bold").waitFor();
  expect(await page.getByRole("dialog").textContent()).not.toMatch(/card|cloze|practi/i);
  await press(page, "Escape");
  // Other tests in this window need flashcards, so the setting goes back on.
  await switchCards(true);
});

/**
 * The test above can use this constant because test bodies run only after the whole module has
 * been evaluated.
 */
const shortcutRow = (action: ShortcutActionId) => page.getByRole("dialog").locator(`[data-test="${action}"]`);

test("chosen keys leave the action that had them, and keys that could never work are refused", async () => {
  await press(page, "word", "Control+Shift+ArrowLeft", "F1");
  await shortcutRow("Italicize").click();
  await press(page, "x");
  await page.getByText("That key is needed for writing.").waitFor();
  await press(page, "Control+c");
  await page.getByText("These keys are reserved for “Copy”.").waitFor();
  // Gives the keys of Bold to Italic, puts the list away and presses them on the word that is
  // still selected. It must become italic and not bold.
  await press(page, "Control+b", "F1", "Control+b");
  await expect.poll(() => page.locator(".outline-text .mark-italic:not(.mark-bold)").count()).toBe(1);

  await press(page, "F1");
  for (const name of ["Bold", "Italic"]) await page.getByLabel(`Reset the keys of “${name}”`).click();
  // The name and the keys are separate elements, so their texts join without a space.
  await expect.poll(() => shortcutRow("Bold").textContent()).toBe("BoldCtrl B");
  await expect.poll(() => shortcutRow("Italicize").textContent()).toBe("ItalicCtrl I");
  await press(page, "Escape");
});

test("the main process hears of the keys that work in other programs", async () => {
  // Takes the newest matching entry of the log. Before the first one the result is undefined, and
  // the polling goes on.
  const told = () => [...application.debugLog().matchAll(/global shortcut operatingSystemFocus (.*)/g)].at(-1)?.[1];
  await press(page, "F1");
  // Pairs a pressed key with what the log must report. Backspace takes the shortcut away, which is
  // logged as “false”.
  for (const [key, accelerator] of [
    ["Control+Shift+Period", "CommandOrControl+Shift+."],
    ["Backspace", "false"],
  ]) {
    await shortcutRow("OperatingSystemFocus").click();
    await press(page, key);
    await expect.poll(told).toBe(accelerator);
  }
  await page.getByLabel("Reset the keys of “Come to the Front”").click();
  await expect.poll(told).toBe("CommandOrControl+Alt+Shift+R");
  await press(page, "Escape");
});

test("in a dialog, keys reach neither the browser nor the window behind it", async () => {
  // The handle keeps the array in the page, together with the event objects themselves. Whether a
  // key was prevented is known only after later handlers have run, so that is looked up at the end
  // and not in the listener.
  const heard = await page.evaluateHandle(() => {
    const events: KeyboardEvent[] = [];
    addEventListener("keydown", (event) => event.key !== "Control" && events.push(event), true);
    return events;
  });
  const before = page.url();
  await press(page, "Control+/", "F5", "Control+w", "Control+s");
  const letThrough = await heard.evaluate((events) =>
    events.filter((each) => !each.defaultPrevented).map(({ key }) => key),
  );
  expect(letThrough).toEqual([]);
  // A reload or a closed window would also have destroyed the handle that was read above.
  expect(page.url()).toBe(before);
  await press(page, "Escape");
});

test("chosen keys are there after the next start, and the sidebar names them", async () => {
  await press(page, "F1");
  await shortcutRow("AddDocument").click();
  // The key is chosen, the dialog closed, and a second window opened. This choice is not taken
  // back, so a test added below would meet a changed key for new documents.
  await press(page, "Alt+n", "Escape", "Control+Shift+n");
  // Returns a function, because polling has to read the hint afresh at each try.
  const hintIn = (window: Page) => () => window.locator("[data-test=create-menu] kbd").allTextContents();
  // Another window knows only what is written.
  await expect.poll(hintIn(await application.window(1)), { timeout: 30_000 }).toEqual(["Alt N"]);
  await application.restart({ signal: "SIGTERM" });
  // The old page went away with the restart, so the shared variable must point to the new window
  // before anything else is pressed.
  page = await application.window();
  await expect.poll(hintIn(page), { timeout: 30_000 }).toEqual(["Alt N"]);
  await press(page, "Alt+n");
  await untilNewDocument(page);
});
