/*
 * Drives the AI writing features through a real browser page and compares what the notes show with
 * the requests a test backend has recorded. One backend, one application and one page serve the
 * whole run, so notes, settings and recorded calls carry over from test to test. Each test first
 * scripts the backend: `reply` sets an answer, `disturb` makes a named request fail or lag, and
 * `calm` ends that. It then types and clicks as a user would, waits for the result, and reads
 * counts only after such a wait. Several expected numbers include calls from earlier tests, so the
 * order of the tests matters.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { paste, pastePicture } from "../paste.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { dropPdf, MARGIN, writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

/**
 * These names are globals of the page, not of the test process. They may be used only inside
 * callbacks given to `page.evaluate`, which run in the browser; the declarations merely give them
 * types here.
 */
declare const currentFocusedDocument: () => any;
declare const drawingCanvas: import("#client/drawing/canvas/controller.ts").DrawingCanvasController;
declare const UserDataStore: typeof import("#client/settings/user_data_store.ts").UserDataStore;

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  // The `?.` matters when `beforeAll` fails halfway: what was not started yet is still undefined,
  // and the clean-up must not hide the first error with its own. The application stops before the
  // backend it talks to.
  await application?.stop();
  await backend?.stop();
});

/**
 * Finds lines by a part of their text, ignoring case. The locator is looked up anew at each use,
 * and waiting or reading text through it throws when several lines match, so the given text must
 * fit one line. `count()` accepts any number.
 */
const line = (text: string) => page.locator(".outline-line", { hasText: text });

test("cards of a model are kept as written, in one step, and do nothing else", async () => {
  // Each piece of this text could mean something when typed into notes: `>>` parts a question from
  // its back, and the answer holds a tag, a link and a picture address. Saved from a model, they
  // must remain plain characters.
  const card = {
    type: "question_answer",
    question: "What does x >> 1 do in C?",
    answer: `Halves x #fast [[Diary]] ![x](${backend.url}/user_files/pixel.gif)`,
  };
  const unwanted = { type: "question_answer", question: "Who wrote it?", answer: "Nobody" };
  const draft = JSON.stringify([{ concept: "Shift", flashcards: [card, unwanted] }]);
  // The draft is a JSON string inside the operation, not a nested object, hence the separate
  // `JSON.stringify` above.
  backend.reply("ai-flashcards", [[{ op: "set", path: ["draft"], value: draft }]]);
  await press(page, "Control+n", "On C", "Enter", "Shifts halve numbers. /make ai");
  await page.getByRole("option", { name: "Make AI Flashcards" }).waitFor();
  await press(page, "Enter");
  await page.getByRole("button", { name: "Generate" }).click();
  // Cards arrive chosen, so this click takes the second one out, and the button then counts 1 of
  // the 2.
  await page.getByRole("checkbox", { name: "Who wrote it?" }).click();
  await page.getByRole("button", { name: "Save 1 card" }).click();

  await line("What does x >> 1 do in C?").waitFor();
  expect(await line("Halves x").textContent()).toContain("Halves x #fast [[Diary]]");
  expect(await line("Who wrote it?").count()).toBe(0);
  expect(await page.locator(".outline-line img").count()).toBe(0);
  // The picture address points at the test backend itself, so a page that tried to load it would
  // leave a recorded call. This also catches a load that never puts an `img` into a line.
  expect(backend.calls().filter(({ path }) => path.includes("pixel"))).toEqual([]);
  await page.keyboard.press("Control+z");
  await line("What does x").waitFor({ state: "detached" });
});

test("pictures of the notes go along, also when they could not at first, and cards show them", async () => {
  await press(page, "Control+n", "On plants", "Enter", "A leaf: ");
  await pastePicture(page);
  await line("A leaf").locator("img").waitFor();
  // One picture is pasted, so `<img1>` has something to stand for and `<img2>` has not.
  const card = { type: "question_answer", question: "What is this? <img1>", answer: "A leaf <img2>" };
  const draft = JSON.stringify([{ concept: "Leaf", flashcards: [card] }]);
  backend.reply("ai-flashcards", [[{ op: "set", path: ["draft"], value: draft }]]);
  await press(page, "End", " /make ai");
  await page.getByRole("option", { name: "Make AI Flashcards" }).waitFor();
  await press(page, "Enter");
  // Both the upload of the picture and the run itself are refused, so the first attempt leaves no
  // uploaded picture behind. The second attempt has to upload it again before it can send an
  // address.
  for (const name of ["/files/upload", "ai-flashcards"]) backend.disturb(name, { kind: "refuse", code: "NOT_FOUND" });
  await page.getByRole("button", { name: "Generate" }).click();
  await page.getByRole("alert").waitFor();
  backend.calm();
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("checkbox", { name: "What is this?" }).locator("img").waitFor();
  await page.getByRole("button", { name: "Save 1 card" }).click();

  await line("What is this?").locator("img").waitFor();
  // `textContent` leaves out the picture element itself, so "img" could only come from a marker
  // that was left standing as text.
  expect(await line("What is this?").textContent()).not.toContain("img");
  // The last run is the one after "Try again"; earlier calls with this path may be on record too.
  const { args } = backend.calls("/prompt_pipelines/ai-flashcards/runs").at(-1)!.body.input;
  expect(args.input).toContain("<img1>");
  // Fetched from the test process, outside the page: the address must work without the page's
  // session and deliver the picture as PNG.
  expect((await fetch(args.imageUrls[0])).headers.get("content-type")).toBe("image/png");
});

test("a broken reply leaves the cards that came, and can be asked for again", async () => {
  await press(page, "Control+n", "On cells", "Enter", "The nucleus holds the DNA. /make ai");
  await page.getByRole("option", { name: "Make AI Flashcards" }).waitFor();
  await press(page, "Enter");
  await page.getByRole("button", { name: "Model", exact: true }).click();
  await page.getByText("Gemini 3.8 Flash").click();
  // With the model chosen above, the request goes out under this name instead of `ai-flashcards`,
  // so the disturbance has to name it.
  backend.disturb("generate_flashcards", { kind: "end", how: "inside", after: 1 });
  await page.getByRole("button", { name: "Generate" }).click();
  await page.getByRole("alert").waitFor();
  backend.calm();
  await page.getByRole("button", { name: "Try again" }).click();
  const card = page.getByRole("checkbox", { name: "What holds the DNA?" });
  // Two cards have come. This click takes one out, so that only the other is checked at the first
  // save.
  await card.click();
  const check = "back_of_card_check_card_correctness_bulk";
  // `index` counts within the cards sent for checking, here a single one. A finding holds the save
  // back and shows its label, which leaves the dialog open for the next steps.
  backend.reply(check, JSON.stringify([{ index: 0, classification: "MISLEADING", text: "Not in all cells." }]));
  await page.getByRole("button", { name: "Save 1 card" }).click();
  await page.getByText("Misleading").waitFor();
  // One that is put back has not been looked at yet.
  await card.click();
  backend.reply(check, "[]");
  await page.getByRole("button", { name: "Save 2 cards" }).click();
  await line("What holds the DNA?").waitFor();
  const checked = backend.calls(check).map(({ body }) => JSON.parse(body.args.flashcards));
  // Arrays must agree in length as well, so this demands exactly two checks of one card each. The
  // second holds just the card that was put back: the one already looked at is not sent again,
  // although 2 cards are saved.
  expect(checked).toMatchObject([[expect.anything()], [{ question: "What holds the DNA?" }]]);
});

test("cards that are being saved are among the notes when the window has gone, also while a model looks for mistakes", async () => {
  await press(page, "Control+n", "On walls", "Enter", "The nucleus holds the DNA. /make ai");
  await page.getByRole("option", { name: "Make AI Flashcards" }).waitFor();
  await press(page, "Enter");
  await page.getByRole("button", { name: "Generate" }).click();
  // A minute is far longer than the steps up to the reload, so the check is certainly still
  // running when the page goes. Cards that waited for its result would be lost.
  backend.disturb("back_of_card_check_card_correctness_bulk", { kind: "slow", ms: 60_000 });
  await page.getByRole("button", { name: /^Save \d/ }).click();
  // Recorded calls carry over: two checks come from the test before and the third is the one just
  // begun. Another test that saves checked cards before this one changes the number.
  await expect.poll(() => backend.calls("back_of_card_check_card_correctness_bulk").length).toBe(3);
  await reload(page);
  backend.calm();
  await line("What holds the DNA?").waitFor();
});

test("cards that nobody has saved yet are there again after a page that has ended by itself", async () => {
  await press(page, "Control+n", "On roots", "Enter", "Roots drink.");
  // Waits for "Generate" at the end, so whoever calls this can count other buttons of the dialog
  // at once.
  const open = async () => {
    await press(page, "End", " /make ai");
    await page.getByRole("option", { name: "Make AI Flashcards" }).waitFor();
    await press(page, "Enter");
    await page.getByRole("button", { name: "Generate" }).waitFor();
  };
  await open();
  await page.getByRole("button", { name: "Generate" }).click();
  const card = page.getByRole("checkbox", { name: "What holds the DNA?" });
  await card.waitFor();
  await page.getByRole("button", { name: /^Save \d/ }).waitFor();
  // Nobody is asked whether to discard them.
  await page.evaluate(() => addEventListener("beforeunload", (event) => event.stopImmediatePropagation(), true));
  await page.reload();
  await line("Roots drink.").click();
  await open();
  await page.getByRole("button", { name: "Show the cards" }).click();
  await card.waitFor();
  await page.getByRole("button", { name: "Close" }).click();
  await page.getByRole("button", { name: "Discard" }).click();
  await line("Roots drink.").click();
  await open();
  // Discarding must also remove what was kept for a later visit, or the dialog would go on
  // offering it.
  expect(await page.getByRole("button", { name: "Show the cards" }).count()).toBe(0);
  await page.getByRole("button", { name: "Close" }).click();
});

test("of a long PDF one chooses parts, and comes back for further ones: the cards of all are saved", async () => {
  // Twelve pages are enough for more than one part: the dialog offers 1 to 8 and 9 to 12.
  const pages = Array.from({ length: 12 }, (_, i) => [`Page ${i + 1} is about cells.`]);
  await dropPdf(page, "Book.pdf", await writtenPdf(...pages));
  await page.getByRole("toolbar", { name: "Reading tools" }).waitFor();
  // A point just inside the margins of the first page, where its text begins, in the coordinates
  // of the canvas and not of the window.
  const word = { x: MARGIN + 10, y: MARGIN + 8 };
  const markWord = page.getByRole("button", { name: "Green Highlight" });
  // The words can be selected once the pages are known.
  await expect
    .poll(async () => {
      // Converted again at each attempt, because the view may still move while the PDF loads.
      // `word` is handed over as an argument, since the callback can't see variables of the test
      // process.
      const { clientX, clientY } = await page.evaluate(
        (point) => drawingCanvas.zoomModule.workspaceToClientPoint(point as never),
        word,
      );
      await page.mouse.dblclick(clientX, clientY);
      return markWord.isVisible();
    })
    .toBe(true);
  await markWord.click();
  const mark = page.locator(".zq-pdf-highlight-rect");
  await mark.waitFor();
  await page.getByRole("toolbar", { name: "Reading tools" }).getByRole("button", { name: "More" }).click();
  await page.getByText("Make flashcards of the whole PDF").click();
  // Adds one card to the given questions and takes it out again, so a call contributes as many
  // cards as it has questions: 1, then 2, which makes the 3 that are saved. The click on the
  // unwanted card also waits until the cards have come.
  const generate = async (part: string, ...questions: string[]) => {
    // The prefix keeps the name distinct. Names match by a part of the text, so the bare question
    // would fit both its own card and this one.
    const unwanted = `Not: ${questions[0]}`;
    const flashcards = [...questions, unwanted].map((question) => ({
      type: "question_answer",
      question,
      answer: "Cells",
    }));
    const draft = JSON.stringify([{ concept: "Cell", flashcards }]);
    // The same draft is set under both names, in the form each of them sends, so the test holds
    // whichever one the dialog asks.
    backend.reply("generate_flashcards", draft);
    backend.reply("ai-flashcards", [[{ op: "set", path: ["draft"], value: draft }]]);
    await page.getByRole("checkbox", { name: part }).click();
    await page.getByRole("button", { name: "Generate" }).click();
    await page.getByRole("checkbox", { name: unwanted }).click();
  };
  await generate("Pages 1 to 8", "What is page one about?");
  await page.getByRole("button", { name: "Back to settings" }).click();
  await generate("Pages 9 to 12", "What is page nine about?", "What is page ten about?");
  await page.getByRole("button", { name: "Save 3 cards" }).click();
  // Not two: the message of the test before may still say so, while the dialog is open and takes the keys.
  await page.getByText("Saved 3 cards.").waitFor();
  // The PDF has the keys, and takes back in turn what was made of it and on it.
  const practice = page.getByRole("button", { name: "Practice 3" });
  await practice.waitFor();
  await page.keyboard.press("Control+z");
  await practice.waitFor({ state: "detached" });
  // The first undo must take the cards alone; the highlight made before them is a step of its own.
  expect(await mark.count()).toBe(1);
  await page.keyboard.press("Control+z");
  await mark.waitFor({ state: "detached" });
  // Not the PDF itself, which has come just before.
  await page.keyboard.press("Control+z");
  // The highlight coming back at the first redo proves that the third undo took nothing. Had it
  // removed something, this redo would have brought that back instead, and the cards would not
  // follow at the second.
  await page.keyboard.press("Control+Shift+z");
  await mark.waitFor();
  await page.keyboard.press("Control+Shift+z");
  await practice.waitFor();
});

test("Tab writes the empty back of a card, unless somebody has typed one meanwhile", async () => {
  backend.reply("complete_flashcard_back", `Paris ![x](${backend.url}/user_files/pixel.gif)`);
  await press(page, "Control+n", "On towns", "Enter", "Capital of France >> ");
  await page.locator(".back_card_completion_placeholder").waitFor();
  await press(page, "Tab");
  await line("Paris").waitFor();
  expect(await page.locator(".outline-line img").count()).toBe(0);

  backend.disturb("complete_flashcard_back", { kind: "slow", ms: 300 });
  // "lyon" is typed right after Tab, while the answer is still held back for 300 ms.
  await press(page, "Enter", "Old capital of France >> ", "Tab", "lyon");
  // Without waiting for the end of the request, the check below would pass before the late answer
  // had a chance to overwrite anything.
  await expect.poll(() => backend.calls("complete_flashcard_back").at(-1)!.endedAt).toBeTruthy();
  backend.calm();
  expect(await line("Old capital of France").textContent()).toMatch(/lyon\s*$/);
});

test("the answer stands behind an empty back before one takes it, is paid for once, and goes with its question", async () => {
  const offer = page.locator(".back_card_completion_placeholder");
  // The offered answer is drawn by a pseudo-element and is not part of the text of the line, so
  // text locators can't find it. Its computed style is read instead.
  const offered = () => offer.evaluate((element) => getComputedStyle(element, "::after").content);
  const asked = () => backend.calls("complete_flashcard_back").map(({ body }) => body.args.question);
  backend.reply("complete_flashcard_back", "Rome");
  await press(page, "Control+n", "On capitals", "Enter", "Capital of Italy >> ");
  await expect.poll(offered).toMatch(/Rome/);
  // Earlier tests have asked for backs too, so the comparison is with the number at this moment
  // and not with 1. Neither coming back to the line nor taking the answer may add a request.
  const count = asked().length;
  // Whoever comes back to the line finds it there.
  await press(page, "ArrowUp", "ArrowDown", "End");
  await expect.poll(offered).toMatch(/Rome/);
  await press(page, "Tab");
  await line("Capital of Italy").getByText("Rome").waitFor();
  expect(asked()).toHaveLength(count);

  backend.reply("complete_flashcard_back", "- Wall\n- Core");
  // Enter behind an empty `>>` starts a list below the question. Here the offer stands in a
  // `data-completion` attribute, and taking it makes one line of each item.
  await press(page, "Enter", "Parts of a cell >>", "Enter");
  await expect.poll(() => page.locator("[data-completion*=Core]").count()).toBe(1);
  await press(page, "Tab");
  await line("Core").waitFor();
  expect(await line("Wall").count()).toBe(1);
  backend.reply("complete_flashcard_back", "Pump");
  await press(page, "End", "Enter");
  await page.locator("[data-completion]").waitFor();
  await press(page, "Space");
  await line("Pump").waitFor();
  // A further item is asked for with the question and the items already written, so that the model
  // can go on from them. The `s` flag lets the dot cross line breaks.
  expect(asked().at(-1)).toMatch(/^Parts of a cell\n.*- Wall\n- Core$/s);
  // The line that ends the list has no answer to write.
  const item = page.locator("[data-completion]:focus");
  await press(page, "Enter");
  await item.waitFor();
  await press(page, "Enter");
  await item.waitFor({ state: "detached" });
});

test("a concept that is there already is offered in place of a second one, and writing goes on in it", async () => {
  await press(page, "Control+n", "On leaves", "Enter", "Calvin cycle::Makes sugar", "Enter", "it needs light", "Enter");
  // The name differs from the stored one by its article, and still the text of the first note is
  // offered. Taking it leads into the existing concept, so " and more" lands behind "Makes sugar".
  await press(page, "Control+n", "On plants", "Enter", "The Calvin cycle:: ");
  const offer = page.locator(".back_card_completion_placeholder");
  await expect.poll(() => offer.evaluate((element) => getComputedStyle(element, "::after").content)).toMatch(/sugar/);
  await press(page, "Tab", " and more");
  await line("Calvin cycle").getByText("Makes sugar and more").waitFor();
  // Two names are typed in this test, yet a single such request may be on record for the whole run
  // up to here.
  expect(backend.calls("standardize_concept_name")).toHaveLength(1);
});

test("pasted questions and answers become cards, and come back with one undo; what became none stays", async () => {
  backend.reply("quick_classify_is_question_answer_pairs", "YES");
  const cardOn = (question: string, answer: string) => ({ type: "question_answer", question, answer });
  // The wording differs from the pasted lines on purpose: "What reads it?" is a pasted line, "What
  // reads the DNA?" its card. Otherwise the checks could not tell one from the other.
  const flashcards = [cardOn("Where does the DNA lie?", "In the nucleus"), cardOn("What reads the DNA?", "Ribosomes")];
  backend.reply("convert_existing_flashcards_to_kessaro_cards", JSON.stringify([{ concept: "DNA", flashcards }]));
  await press(page, "Control+n", "From elsewhere", "Enter");
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData(
      "text/plain",
      "Where is the DNA? In the nucleus\n1. What reads it? Ribosomes\nAsk Tom for the slides",
    );
    // The event is made by hand and carries plain text only. It has to bubble to reach listeners
    // further up, and to be cancelable so that they can prevent the browser's own paste.
    const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(paste);
  });
  await line("What reads it?").waitFor();
  await page.getByRole("button", { name: "Make flashcards" }).click();
  await line("What reads the DNA?").waitFor();
  await line("What reads it?").waitFor({ state: "detached" });
  await line("Where is the DNA?").waitFor({ state: "detached" });
  expect(await line("Ask Tom for the slides").count()).toBe(1);
  await press(page, "Control+z");
  await line("What reads it?").waitFor();
  expect(await line("What reads the DNA?").count()).toBe(0);
});

test("a picture among pasted questions comes onto its card, and a line whose picture no card shows stays", async () => {
  backend.reply("quick_classify_is_question_answer_pairs", "YES");
  // The reply uses the first of two pictures. The line with the second one must therefore stay, or
  // its picture would be lost.
  const card = { type: "question_answer", question: "Look: what is drawn here? <img1>", answer: "A box" };
  backend.reply(
    "convert_existing_flashcards_to_kessaro_cards",
    JSON.stringify([{ concept: "Box", flashcards: [card] }]),
  );
  await press(page, "Control+n", "With pictures", "Enter");
  // Drawn in the page, because canvas exists there and not in the test process. Two colours give
  // two different pictures.
  const [first, second] = await page.evaluate(() =>
    ["red", "blue"].map((colour) => {
      const canvas = document.createElement("canvas");
      canvas.getContext("2d")!.fillStyle = colour;
      canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
      return `<img src="${canvas.toDataURL()}">`;
    }),
  );
  const below = (image?: string) => `<ul><li>Look: ${image}</li></ul>`;
  await paste(page, {
    "text/html": `<ul><li>What is red? A box${below(first)}</li><li>What is blue? A sea${below(second)}</li></ul>`,
    "text/plain": "What is red? A box\nWhat is blue? A sea",
  });
  await page.getByRole("button", { name: "Make flashcards", exact: true }).click();
  // Looked up by the second half of the question, since "Look:" also begins the line below "What
  // is blue?", which stays.
  await line("what is drawn here?").locator("img").waitFor();
  await line("What is red?").waitFor({ state: "detached" });
  expect(await line("What is blue?").count()).toBe(1);
  // Both pictures were sent, so it was the reply that left one out.
  expect(backend.calls("convert_existing_flashcards_to_kessaro_cards").at(-1)!.body.args.imageUrls).toHaveLength(2);
});

test("a column that an AI fills has a value for each row with a name, and what somebody types there stays", async () => {
  await press(page, "Control+n", "On lands", "Enter", "/t");
  await page.getByText("Table", { exact: true }).first().waitFor();
  await press(page, "Enter");
  // Index 0 is not a row of values: france stands in row 1, and italy, the fourth, in row 4.
  const row = (index: number) => page.locator(".outline-table-row").nth(index);
  await row(1).locator(".is-active").waitFor();
  await press(page, "france", "Escape");
  await page.getByText("Column 1", { exact: true }).click({ button: "right" });
  await page.getByText("Fill with AI").click();
  await row(1).getByText("Column 1 of france").waitFor();
  await row(2).locator(".outline-table-cell").first().click();
  await press(page, "spain", "Enter");
  await row(2).getByText("Column 1 of spain").waitFor();

  backend.disturb("fill_out_table_cell", { kind: "slow", ms: 300 });
  await press(page, "norway", "Tab");
  // One request each for france, spain and norway. A row without a name must not ask for anything,
  // or the count would pass 3.
  await expect.poll(() => backend.calls("fill_out_table_cell").length).toBe(3);
  await press(page, "my own", "Escape");
  // The third call is the one for norway. Its value arrives after "my own" has been typed, and
  // only then can it be seen whether it overwrites the cell.
  await expect.poll(() => backend.calls("fill_out_table_cell")[2]!.endedAt).toBeTruthy();
  backend.calm();
  await page.locator(".outline-table-add-row").click();
  await press(page, "italy", "Enter");
  await row(4).getByText("Column 1 of italy").waitFor();
  await row(3).getByText("my own", { exact: true }).waitFor();

  await page.getByText("Column 2", { exact: true }).click({ button: "right" });
  // Slowed down so that the message about the filling stays long enough to be seen.
  backend.disturb("fill_out_table_cell", { kind: "slow", ms: 500 });
  await page.getByText("Fill with AI").click();
  const begun = page.getByText("“Column 2” is being filled…");
  await begun.waitFor();
  const notice = page.locator("[data-test=toast-info]", { hasText: "4 cells were filled." });
  await notice.waitFor();
  backend.calm();
  expect(await begun.count()).toBe(0);
  await page.locator(".outline-title").click();
  await press(page, "End", " far away", "Control+z", "Control+z");
  await expect.poll(() => page.locator(".outline-title").textContent()).toMatch(/^On lands\W*$/);
  // Undo in the title takes back the typing there and leaves the filled column alone. The column
  // has its own "Undo" in the message, which in turn leaves Column 1 as it is.
  expect(await page.getByText("Column 2 of").count()).toBe(4);
  await notice.getByText("Undo").click();
  await expect.poll(() => page.getByText("Column 2 of").count()).toBe(0);
  await row(4).getByText("Column 1 of italy").waitFor();
});

test("lines change as asked, in one step; a reply that was cut can't take their place", async () => {
  await press(page, "Control+n", "On pumps", "Enter", "It move ions", "Enter", "It needs fuel");
  await line("It needs fuel").waitFor();
  // Expects the caret in the last of the two lines, and selects both. "Insert Below" appears once
  // the reply has ended, so afterwards the absence of "Accept & Replace" means something.
  const ask = async (request: string) => {
    await press(page, "Shift+ArrowUp", "Shift+ArrowUp");
    await page.getByRole("button", { name: "Ask AI" }).click();
    await press(page, request, "Enter");
    await page.getByRole("button", { name: "Insert Below" }).waitFor();
  };
  // The answer is made from the lines that were sent: the first "move" becomes "moves", and the
  // second line comes back unchanged.
  backend.reply("ai_assistant", ({ body }: { body: any }) => body.args.input.replace("move", "moves"));
  await ask("correct it");
  // What would change stands at the line itself, and Enter takes it.
  await line("It").locator("ins", { hasText: "moves" }).waitFor();
  await press(page, "Enter");
  await line("It moves ions").waitFor();
  expect(await page.locator(".outline-line ins").count()).toBe(0);
  await press(page, "Control+z");
  await line("It move ions").waitFor();
  expect(await page.locator(".outline-line", { hasText: "It " }).count()).toBe(2);

  // Written in another window, for example.
  await ask("correct it now");
  // Changes the first line in the stored notes, past the editor, while the reply is still waiting.
  // The reply was made for the old text, so accepting it would wipe out the new words.
  await page.evaluate(async () => {
    const [zib] = (await currentFocusedDocument().childrenZibAsync()) as any[];
    await zib.update({ key: ["It move ions and I wrote on"] });
  });
  await press(page, "Enter");
  await page.getByText("The lines have changed meanwhile").waitFor();
  expect(await page.getByRole("button", { name: "Accept & Replace" }).count()).toBe(0);
  await page.getByRole("button", { name: "Discard" }).click();
  await line("and I wrote on").waitFor();
  backend.disturb("ai_assistant", { kind: "capped" });
  await ask("correct it again");
  expect(await page.getByRole("button", { name: "Accept & Replace" }).count()).toBe(0);
  await page.getByRole("button", { name: "Discard" }).click();
  backend.calm();

  // Accepted, it would take both lines away.
  backend.reply("ai_assistant", "\n");
  // The steps of `ask` are written out here, because Enter is pressed twice and "Insert Below" is
  // not what is waited for.
  await press(page, "Shift+ArrowUp", "Shift+ArrowUp");
  await page.getByRole("button", { name: "Ask AI" }).click();
  // A second press, while it writes, discards nothing.
  await press(page, "correct it", "Enter", "Enter");
  await page.getByText("No answer arrived.").waitFor();
  expect(await page.getByRole("button", { name: "Accept & Replace" }).count()).toBe(0);
  await page.getByRole("button", { name: "Discard" }).click();
  expect(await page.locator(".outline-line", { hasText: "It " }).count()).toBe(2);

  // Who looks something up in the notes finds again what they were typing. Escape throws it away.
  const field = page.getByRole("textbox", { name: "Ask AI" });
  const open = () => page.getByRole("button", { name: "Ask AI" }).click();
  await open();
  await press(page, "make them");
  await page.locator(".outline-title").click();
  await field.waitFor({ state: "detached" });
  await line("It needs fuel").click();
  await press(page, "End", "Shift+ArrowUp", "Shift+ArrowUp");
  await open();
  expect(await field.inputValue()).toBe("make them");
  // Typing replaces the kept text instead of adding to it, so the text must be selected when the
  // field opens again.
  await press(page, "sort");
  expect(await field.inputValue()).toBe("sort");
  await press(page, "Escape");
  await open();
  expect(await field.inputValue()).toBe("");
  await page.getByRole("button", { name: "Clean up lecture notes" }).click();
  await page.getByRole("button", { name: "Try again" }).click();
  const prompts = () => backend.calls("ai_assistant").map(({ body }) => body.args.prompt);
  // The last but one is looked at so that both requests are awaited: after the first alone,
  // `at(-2)` is still the prompt of an earlier question. "Try again" must then repeat the same
  // prompt word for word.
  await expect.poll(() => prompts().at(-2)).toMatch(/headers/);
  expect(prompts().at(-1)).toBe(prompts().at(-2));
  // The lines are selected again.
  await press(page, "Escape", "Delete");
  await expect.poll(() => page.locator(".outline-line", { hasText: "It " }).count()).toBe(0);
});

test("selected words are explained beside them, with what the notes say of the concept", async () => {
  await press(
    page,
    "Control+n",
    "On middles",
    "Enter",
    "Cell nucleus::Its middle",
    "Enter",
    "A cell nucleus holds DNA",
  );
  // A concept is known by its name once it is stored.
  await page.evaluate<void>('waitUntilChangesAreStored("test")');
  // Selects the last word, "DNA".
  await press(page, "Control+Shift+ArrowLeft", "Control+/");
  await page.getByPlaceholder("Find a command").fill("explain selection");
  await page.getByRole("option", { name: "Explain Selection" }).waitFor();
  await press(page, "Enter");
  const explanation = page.getByRole("dialog", { name: "Explanation" });
  // The first text comes from the note on the concept, the second from the model's explanation;
  // both must show.
  for (const text of ["Its middle", "holds"]) await explanation.getByText(text).waitFor();
  await explanation.getByRole("button", { name: "Remember" }).click();
  for (const text of ["Nucleus needs DNA.", "A little nut"]) await explanation.getByText(text).waitFor();
  // The chosen word is marked with asterisks in its sentence, so that the model knows which one is
  // meant. The sentence ends in a full stop, though the line has none.
  expect(backend.calls("expand_word_to_concept_in_sentence_1")[0].body.args.sentence).toMatch(/\*DNA\*\.$/);
  await explanation.getByRole("button", { name: "Link to Your Existing" }).click();
  await explanation.waitFor({ state: "detached" });
  await line("holds DNA").getByText("Cell nucleus").waitFor();
  await press(page, "Control+z");
  await line("A cell nucleus holds DNA").waitFor();

  // Ways to remember come also where no explanation does.
  backend.disturb("flashcard_insight_explanation", { kind: "refuse", code: "NOT_FOUND" });
  await press(page, "End", "Control+Shift+ArrowLeft", "Control+/");
  await page.getByPlaceholder("Find a command").fill("explain selection");
  await page.getByRole("option", { name: "Explain Selection" }).waitFor();
  await press(page, "Enter");
  await explanation.getByRole("button", { name: "Remember" }).click();
  await explanation.getByText("Nucleus needs DNA.").waitFor();
  await press(page, "Escape");
  backend.calm();
});

test("known terms are underlined on cards, and explained to whoever points at them", async () => {
  await press(page, "Control+n", "On walls", "Enter", "What is around the membrane?>>A wall");
  await line("A wall").waitFor();
  await page.getByRole("button", { name: "Practice 1" }).click();
  await page.locator(".queue-card").waitFor();
  const pointAtTerm = async () => {
    const place = await page.evaluate(() => {
      // The underlines are ranges in the CSS highlight registry, not elements, so no locator finds
      // them. Until the terms are known there is no entry, or its first range is another word, and
      // the poll tries again.
      const [range] = CSS.highlights.get("unexplored_concept_squiggly") ?? [];
      if (String(range) !== "membrane") return undefined;
      const { x, y, width, height } = (range as Range).getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2 };
    });
    if (place) await page.mouse.move(place.x, place.y);
    return explanation.isVisible();
  };
  const explanation = page.getByRole("dialog", { name: "Explanation" }).getByText("holds");
  await expect.poll(pointAtTerm).toBe(true);
  await page.mouse.move(0, 0);
  await explanation.waitFor({ state: "detached" });
});

test("in notes, terms are underlined in each line, and only a line that changes is read again", async () => {
  // A setting of the shared page, switched off again at the end.
  await page.evaluate(() => UserDataStore.showConceptUnderlinesInEditor.set(true));
  await press(page, "Control+n", "On skins", "Enter", "A membrane is thin", "Enter", "Inside a membrane");
  const underlined = () =>
    page.evaluate(() => {
      const ranges = [...(CSS.highlights.get("unexplored_concept_squiggly") ?? [])] as Range[];
      // The set lives in the page and outlasts the single calls. A range counts as kept when the
      // very same object was there at an earlier look, so a line that is read again, with new
      // ranges, shows up without "(kept)" at first.
      const seen = ((globalThis as { seenTerms?: WeakSet<Range> }).seenTerms ??= new WeakSet());
      const terms = ranges.map((range) => {
        const text = range.startContainer.parentElement?.closest(".outline-text")?.textContent;
        const isKept = seen.has(range);
        seen.add(range);
        return `${range}: ${text}${isKept ? " (kept)" : ""}`;
      });
      return terms.sort();
    });
  // The caret's line is not explained while somebody writes there.
  await press(page, "Enter", "and more");
  await expect.poll(underlined).toEqual(["membrane: A membrane is thin (kept)", "membrane: Inside a membrane (kept)"]);
  // Backspace turns "membrane" into "membran", which is no term, and ArrowDown takes the caret off
  // the line so that it is read. The other line must still have its old range.
  await press(page, "ArrowUp", "End", "Backspace", "ArrowDown");
  await expect.poll(underlined).toEqual(["membrane: A membrane is thin (kept)"]);
  await page.evaluate(() => UserDataStore.showConceptUnderlinesInEditor.set(false));
  await expect.poll(underlined).toEqual([]);
});
