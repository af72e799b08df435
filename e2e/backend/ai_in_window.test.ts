/*
 * Drives a real, signed-in application window through keys and clicks, and checks both what the
 * window shows and what the test backend was asked. All tests share one window and one note called
 * "circles", and they build on each other: the first writes the line "The area is", to which
 * others return, and settings changed in one stay for the next. Several tests end by putting the
 * caret at the end of that line, where the next one starts to type. The order of the tests
 * therefore matters.
 */
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { looksOf, seenLooks, writeCutPicture } from "../cut_picture.ts";
import { pastePicture } from "../paste.ts";
import { press } from "../press.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

// What every window offers on its console.
declare const UserDataStore: typeof import("#client/settings/user_data_store.ts").UserDataStore;
/**
 * Declared for the types only. The value exists in the window, so it may be used just inside
 * page.evaluate.
 */
declare const drawingCanvas: import("#client/drawing/canvas/controller.ts").DrawingCanvasController;

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
  await press(page, "Control+n");
  // The name typed here comes back later as the context of the formula and as the ancestor of the
  // cards.
  await press(page, "circles", "Enter");
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});
afterEach(() => backend.calm());

const popup = () => page.getByRole("dialog", { name: "Formula" });

test("Tab completes the formula that is being written, and tells what it stands in", async () => {
  // The answer has dollar signs around it, while the formula in the note has to render without
  // them.
  backend.reply("latex_completion", "$\\pi r^2$");
  await press(page, "The area is $$", "\\pi", "Tab");
  await popup().getByText("\\pi r^2").waitFor();
  // Tab takes the suggestion, and Enter closes the popup.
  await press(page, "Tab", "Enter");
  // The raised 2 is plain text in the page, so the rendered formula reads "πr2".
  await page.locator("main .outline-line .katex", { hasText: "πr2" }).waitFor();
  // The text before the formula keeps its last space, and nothing follows it yet, so the part
  // after is empty.
  expect(backend.calls("latex_completion")[0].body.args).toEqual({
    context: "circles",
    beforeExpression: "The area is ",
    currentExpressionText: "\\pi",
    afterExpression: "",
  });
});

test("a picture gives way to its text by a press only, and that is text and nothing more", async () => {
  // Holds bold type, a tag, a reference and an image, to see that none of them comes to life in
  // the note.
  backend.reply(
    "convert_image_to_text",
    "<CLEAN_TRANSCRIPTION>**Cells** #fast<br/>[[Diary]] ![x](http://evil.example/)",
  );
  await press(page, "Enter", "See ");
  await pastePicture(page);
  const line = page.locator("main .outline-line", { hasText: "See" });
  // Opens the menu of the picture and waits for the text. It is used twice: once to turn the text
  // down and once to accept it.
  const read = async () => {
    await line.locator(".line-image img").hover();
    await line.getByRole("button", { name: "Image", exact: true }).click();
    await page.getByText("AI Convert to Text").click();
    await page.getByRole("dialog").getByText("Diary").waitFor();
  };
  await read();
  await press(page, "Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // Reading alone changes nothing: after Escape the picture is still there.
  expect(await line.locator("img").count()).toBe(1);
  await read();
  await page.getByRole("button", { name: "Replace Image" }).click();
  // The stars and brackets are gone, "#fast" stays as written, and of the image only its label "x"
  // is left. The br has become a line break.
  await expect.poll(() => line.textContent()).toContain("See Cells #fast\nDiary x");
  // Neither the pasted picture nor one from the answer is in the line.
  expect(await line.locator("img").count()).toBe(0);
  const { url } = backend.calls("convert_image_to_text")[0].body.args;
  // The picture was uploaded first, and the prompt got its address in the user's files.
  expect(url).toContain(`${backend.url}/user_files/userA/`);
});

test("a typed answer in other words counts when an AI says so", async () => {
  backend.reply("compare_queue_answer", { assessment: { choice: "COMPLETE" } });
  // The two angle brackets split the line into the front and the back of a card.
  await press(page, "Enter", "What powers a cell?>>Mitochondria", "Enter");
  await press(page, "Control+/", "Typed answers may differ");
  await page.getByText("Settings: Typed answers may differ").click();
  await page.getByRole("button", { name: "Typed answers may differ" }).click();
  // With this choice the wording may differ, which brings the AI's verdict into play.
  await page.getByRole("menuitemradio", { name: "In wording, if they mean the same" }).click();
  await press(page, "Escape");
  await page.locator("aside").getByText("Flashcards").click();
  await page.locator(".queue-card").waitFor();
  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByText("Type in Answer").click();
  // Holds for later cards too; the next tests rely on the box for typed answers being there.
  await page.getByRole("button", { name: "For all cards", exact: true }).click();
  // Shares no word with "Mitochondria", so only the backend's COMPLETE can make it count.
  await page.getByRole("textbox", { name: "Type your answer" }).fill("its small power stations");
  await press(page, "Enter");
  await page.locator("[data-verdict=match-typos]").waitFor();
  // A decision carries its arguments directly in the body, not under args as a prompt does.
  expect(backend.calls("compare_queue_answer").at(-1)?.body).toMatchObject({
    correct_answer: "Mitochondria",
    question: "What powers a cell?",
  });
  await page.locator("aside").getByText("circles").click();
  await page.locator("main .outline-line", { hasText: "The area is" }).click();
  await press(page, "End");
});

test("what an AI has to say about a card is asked when somebody wants to know", async () => {
  // Explanation is rated 0.9 and Why True 0.1; the test then looks for the text of the
  // explanation.
  backend.reply("flashcard_insight_sections", { Explanation: { noul: 0.9 }, "Why True": { noul: 0.1 } });
  backend.reply("flashcard_insight_explanation", "It **burns** sugar.");
  await press(page, "Control+/", "Offer insights");
  await page.getByText("Settings: Offer insights").click();
  await page.getByRole("button", { name: "Offer insights" }).click();
  await page.getByRole("menuitemradio", { name: "For all cards" }).click();
  await press(page, "Escape");
  await page.locator("aside").getByText("Flashcards").click();
  await page.getByRole("textbox", { name: "Type your answer" }).fill("Mitochondria");
  await press(page, "Enter");
  const asked = () => backend.calls("flashcard_insight_explanation");
  // The card is answered and insights are on for all cards, yet the text is not requested before
  // the button is pressed.
  expect(asked()).toEqual([]);
  await page.getByRole("button", { name: "Insights" }).click();
  await page.getByRole("region", { name: "Insights" }).getByText("burns").waitFor();
  // The card goes out as labelled text, together with the note it stands in.
  expect(asked()[0].body.args).toMatchObject({
    flashcard: "Question: What powers a cell?\nAnswer: Mitochondria",
    ancestors: "ANCESTORS:\ncircles",
  });
  await page.locator("aside").getByText("circles").click();
  await page.locator("main .outline-line", { hasText: "The area is" }).click();
  await press(page, "End");
});

test("a card that was forgotten too often gets other words when somebody accepts them", async () => {
  const value = {
    diagnosis: "It is long.",
    tip: "Think of a nut.",
    question: "What has the DNA?",
    answer: "the nucleus",
  };
  // One step with one operation. The empty path means the whole output, so the rewrite arrives at
  // once.
  backend.reply("leech-card-rewrite", [[{ op: "set", path: [], value }]]);
  // Runs in the window. With a threshold of 1, forgetting the card a single time is enough.
  await page.evaluate(() => UserDataStore.leechThreshold.set(1));
  await press(page, "Enter", "Where is, in a cell, the DNA kept?>>in its nucleus", "Enter");
  await page.locator("aside").getByText("Flashcards").click();
  const asked = page.locator(".queue-card", { hasText: "Where is, in a cell" });
  const card = page.locator(".queue-card");
  await card.waitFor();
  // Other cards may come before the one just written, so they are graded until it shows up.
  while (!(await asked.count())) {
    const before = await card.textContent();
    // Typed answers are still on, hence Escape first; then Space shows the answer and 3 grades the
    // card.
    await press(page, "Escape", "Space", "3");
    // The next key would grade the next card.
    await expect.poll(() => card.textContent()).not.toBe(before);
    await page.waitForTimeout(300);
  }
  // Grade 1 means forgotten, which reaches the threshold and brings the rewrite.
  await press(page, "Escape", "Space", "1");
  await page.getByText("Think of a nut.").waitFor();
  await page.getByRole("button", { name: "Accept" }).click();
  await page.locator("aside").getByText("circles").click();
  // Accepting changes the note itself: the line now has the new question and answer.
  await page.locator("main .outline-line", { hasText: "What has the DNA?" }).getByText("the nucleus").waitFor();
  await page.locator("main .outline-line", { hasText: "The area is" }).click();
  await press(page, "End");
});

test("AI gets no part of a picture that is cut off or painted over, and finds labels where they are seen", async () => {
  // Position and size are fractions of the picture that was sent, not pixels.
  const label = { x: 0.25, y: 0.25, width: 0.5, height: 0.5, text: "nucleus" };
  backend.reply("detect_text_blocks", JSON.stringify([label]));
  await writeCutPicture(page, "Sketch");
  const line = page.locator("main .outline-line", { hasText: "Sketch line" });
  await line.locator(".line-image img").hover();
  await line.getByRole("button", { name: "Image", exact: true }).click();
  await page.getByText("Make Image Occlusion Flashcards").click();
  await page.getByRole("button", { name: "Cover all labels" }).click();
  const covers = () =>
    page.evaluate(() => drawingCanvas.store.getItemsArray().flatMap((item) => (item.occlusionCard ? item.x : [])));
  // With some room around the label. The seen part is 80 wide.
  await expect.poll(covers).toEqual([16]);
  const [{ body }] = backend.calls("detect_text_blocks");
  // Loads the file that the prompt was pointed to, so the check is on what was sent and not on
  // what the window shows.
  const sent = Buffer.from(await (await fetch(body.args.url)).arrayBuffer()).toString("base64");
  // The sent picture has to look like the visible part alone.
  expect(await looksOf(page, `data:image/png;base64,${sent}`)).toEqual(seenLooks);
  await press(page, "Escape");
  await page.locator("aside").getByText("circles").click();
  await page.locator("main .outline-line", { hasText: "The area is" }).click();
  await press(page, "End");
});

test("whoever closes the formula stops the answer, and with AI switched off nothing is asked", async () => {
  const asked = () => backend.calls("latex_completion").length;
  // The first test has asked for formulas as well, so only the difference tells something.
  const before = asked();
  // Slow enough that the popup is closed while the answer is still on its way.
  backend.disturb("latex_completion", { kind: "slow", ms: 2000 });
  await press(page, " and $$", "x", "Tab");
  await popup().getByRole("status", { name: "AI is writing" }).waitFor();
  await expect.poll(asked).toBe(before + 1);
  await press(page, "Tab", "Enter");
  // Closing the popup has to end the request too, and the backend sees that the caller has left.
  await expect.poll(() => backend.calls("latex_completion").at(-1)?.wasLeft).toBe(true);

  await page.getByText("My notes").first().click();
  await page.getByText("Settings", { exact: true }).click();
  await page.getByText("AI", { exact: true }).click();
  await page.getByRole("switch", { name: "Let AI help with notes" }).click();
  // Also serves as a wait: the switch has reached the backend before the next formula is typed.
  await expect.poll(() => backend.calls("/ai/clear_disabled_ai_features_cache").length).toBe(1);
  await press(page, "Escape");
  await page.locator("main .outline-line", { hasText: "The area is" }).click();
  await press(page, "End", " or $$", "y", "Tab", "Enter", " done");
  // Waits for the text typed after the formula, so that a request caused by Tab would have had its
  // chance.
  await page.locator("main .outline-line", { hasText: "done" }).waitFor();
  // Only the request from before the switch. AI stays off in the shared window from here on, so
  // tests that need it have to come earlier.
  expect(asked()).toBe(before + 1);
});
