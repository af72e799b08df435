/*
 * Takes one PDF through its lessons in the real application, signed in to a backend with scripted
 * answers. The tests share one page and run in order, each from the place where the one before
 * stopped: the first writes the lesson and ends in practice, the next work with that practice and
 * with the tutor, then the lesson is replaced, and last the same lesson is opened as on a phone.
 * None after the first can run alone or be moved. Many steps check by waiting: a text that doesn't
 * come fails the test by its timeout.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { lessonWithCards } from "#client/records/lessons/test_lesson.ts";
import type { Application } from "../application.ts";
import { withMicrophone } from "../microphone.ts";
import { reload } from "../reload.ts";
import { dropPdf, writtenPdf } from "../written_pdf.ts";
import type { Call } from "./answers.ts";
import { lessonSteps } from "./lesson_answers.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;

beforeAll(async () => {
  backend = await TestBackend.start();
  // The environment for a microphone is needed by the later test that talks to the tutor.
  ({ application, page } = await startSignedInApplication(backend, backend.url, withMicrophone().env));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

const next = () => page.locator('[data-test="Interactive Learn Next"]').click();
/**
 * A text matches as a part of the heading's name, and several headings may match, so the first is
 * taken. It rejects when none comes, and so serves as a check.
 */
const title = (text: string) => page.getByRole("heading", { name: text }).first().waitFor();

test("a lesson is written once, learnt to its end, and leaves its question in the practice", async () => {
  await dropPdf(page, "Cells.pdf", await writtenPdf(["What a cell is made of."], ["The nucleus holds the DNA."]));
  await page.getByRole("button", { name: "Learn This" }).click();
  await page.getByRole("button", { name: "It is new to me" }).click();
  await page.getByRole("button", { name: "Interactive Learn" }).first().click();
  const start = page.getByRole("button", { name: "Start the lesson" });
  // The window is made so low that the start button may lie below its edge, to see that one can
  // scroll to it.
  await page.setViewportSize({ width: 900, height: 400 });
  await start.waitFor();
  // The wheel turns whatever lies under the mouse, so the mouse has to be over the content before
  // scrolling.
  await page.mouse.move(600, 200);
  // Scrolls and then measures the lower edge of the button from the top of the window. With y at
  // 340 and a height of 40 it is 380, which is within the 400 of the window; the poll scrolls
  // again until that is so.
  const endOfStart = async () => {
    await page.mouse.wheel(0, 1000);
    const { y, height } = (await start.boundingBox())!;
    return y + height;
  };
  await expect.poll(endOfStart).toBeLessThan(400);
  await page.setViewportSize({ width: 1280, height: 720 });
  await start.click();
  await title("The cell");
  await next();
  await title("The nucleus");
  await next();
  const answer = page.getByRole("textbox", { name: "Your answer" });
  await answer.fill("nucleus");
  // The answer has been typed but not sent, and must still be there after loading again. The field
  // may be filled a little after it appears, so its value is polled.
  await reload(page);
  await expect.poll(() => answer.inputValue()).toBe("nucleus");
  backend.reply("learn_interactive_question_hint", "Think of a safe.");
  await page.getByRole("button", { name: "Hint" }).click();
  await page.getByText("Think of a safe.").waitFor();
  // The hint is asked for with what the learner has typed so far.
  expect(backend.calls("learn_interactive_question_hint")[0].body.args.studentAttempt).toBe("nucleus");
  // Whoever doesn't understand it can ask the tutor about it.
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  // The hint stands on the slide too, so the search is limited to the panel: the tutor must have
  // been given it.
  await page.locator('[data-test="Interactive Learn Tutor Panel"]').getByText("Think of a safe.").waitFor();
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  await answer.press("Enter");
  await page.getByText("Correct").waitFor();
  await next();
  await page.getByRole("button", { name: "A: In the nucleus" }).click();
  await page.getByText("The nucleus holds it.").waitFor();
  // Taken after the question is answered, so that the equal number after reloading shows that
  // lesson and answer came back without another request.
  const asked = backend.calls("interactive-learn").length;
  await reload(page);
  await page.getByText("The nucleus holds it.").waitFor();
  expect(backend.calls("interactive-learn")).toHaveLength(asked);

  await next();
  await title("Pages you learned in your PDF");
  await page.getByRole("button", { name: "Open PDF page" }).locator("img").first().waitFor();
  await next();
  await title("Done");
  await next();
  await page.getByRole("button", { name: "Practice the flashcards" }).click();
  await page.getByText("What holds the DNA?").waitFor();
  expect(application.pageErrors).toEqual([]);
});

// Goes on in the practice that the test before has opened. The locator is looked up anew at each
// wait, so the same one serves for the question going and coming back.
test("a question that a lesson has left can be turned off where practice asks it, and comes back with Undo", async () => {
  const question = page.getByText("What holds the DNA?");
  await page.getByRole("button", { name: "I don't need to know this" }).click();
  await question.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Undo", exact: true }).click();
  await question.waitFor();
});

/**
 * Given to the second lesson between its own slides. The labels are in the order of the covered
 * parts: "Nucleus" is part 1 and "Wall" is part 2, which the clicks in that test rely on.
 */
const figureToName = {
  kind: "image-occlusion",
  blockId: "b7",
  section: 0,
  title: "Name the parts",
  markdown: "",
  occlusionFigure: {
    id: "figure",
    page: 2,
    crop: [0, 0, 1, 0.25],
    labels: [
      { label: "Nucleus", rect: [0.08, 0.06, 0.12, 0.02] },
      { label: "Wall", rect: [0.08, 0.1, 0.12, 0.02] },
    ],
  },
};

/**
 * The id of the term is the key under which its explanation is recorded later, and its name is
 * what the checkbox shows.
 */
const termsBefore = {
  kind: "background-knowledge",
  blockId: "b8",
  section: 0,
  title: "What you should know",
  backgroundKnowledgeData: { terms: [{ id: "m1", name: "Molecule", sectionKey: "s" }] },
};

test("the tutor of a lesson turns to a slide, and writes on its board", async () => {
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await title("Done");
  await page.getByRole("button", { name: "Whiteboard" }).click();
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  // Needs the tutor's panel to be open. What the agent is to say has to be scripted before this is
  // called.
  const ask = async (question: string) => {
    const field = page.getByRole("textbox", { name: "Ask Zibby about this lesson" });
    await field.fill(question);
    await field.press("Enter");
  };
  const write = { lesson_whiteboard_write: { text: "Like a safe" } };
  // No element of the board has this id, so the call fails on purpose; the agent must be told so
  // and still finish its turn.
  const mark = { lesson_whiteboard_mark: { id: "$99" } };
  // The agent turns to slide 2, writes, tries to mark, and then speaks. Waiting for its last
  // sentence means that the tool calls before it are over.
  backend.agent.says({ lesson_navigate: { slide: 2 } }, write, mark, "There you see it.");
  await ask("What holds the DNA?");
  await page.getByText("There you see it.").waitFor();
  await page.locator(".interactive-learn-whiteboard-note", { hasText: "Like a safe" }).waitFor();
  await page.getByRole("button", { name: "Open PDF page 1" }).locator("img").waitFor();
  // The results of the tools travel back with the request that follows them, so the last request
  // has the message about the unknown id.
  const [lastCall] = backend.calls("/ai_agent/run_turn").slice(-1);
  expect(JSON.stringify(lastCall!.body.toolResults)).toContain("Nothing on the board has this id.");
  const extra = { title: "A safe", text: "Only the cell has the key." };
  backend.agent.says({ lesson_insert_slide: extra }, "I have made you a page.");
  await ask("Say more about the safe");
  // The new slide comes right behind slide 2, where the tutor had turned, and the lesson moves on
  // to it: its place is 3. Loading again must keep both the slide and the place.
  await page.locator('[data-test="Interactive Learn Place"]').getByText("3", { exact: true }).waitFor();
  await page.getByText("Only the cell has the key.").first().waitFor();
  await reload(page);
  await page.getByText("Only the cell has the key.").first().waitFor();
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  backend.agent.says({ lesson_navigate: { slide: 6 } }, "Here it ends.");
  await ask("Take me to the end");
  await page.getByText("Here it ends.").waitFor();

  // Folded away, it doesn't listen.
  await page.getByRole("button", { name: "Talk to Zibby" }).click();
  // Listening has to have begun, or the check after folding the panel would pass without showing
  // anything.
  await page.getByRole("button", { name: "Stop talking" }).waitFor();
  await page.getByRole("button", { name: "Hide the tutor" }).click();
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  await page.getByRole("button", { name: "Talk to Zibby" }).waitFor({ timeout: 5000 });

  // Nor does it talk about what has become private.
  const [, pdfId] = /zibId=([^&]+)/.exec(page.url())!;
  // The page runs this as a string, with the id taken from its own address. The last empty step
  // makes the result undefined, so the note itself needn't be passed out of the page.
  const togglePrivacy = () => page.evaluate(`qa("${pdfId}").then((pdf) => pdf.togglePrivacy()).then(() => {})`);
  await togglePrivacy();
  await page.locator('[data-test="Interactive Learn Tutor Panel"]').waitFor({ state: "detached" });
  // Counting doesn't wait. It can be trusted here because the panel has been waited for to go.
  expect(await page.getByRole("button", { name: "Ask Zibby" }).count()).toBe(0);
  await togglePrivacy();
  await page.getByRole("button", { name: "Ask Zibby" }).waitFor();
  await page.getByRole("button", { name: "Read", exact: true }).click();
  expect(application.pageErrors).toEqual([]);
});

// Begins on the last slide, where the tutor was told to go. The new lesson is the one with cards,
// with the terms and the figure put in behind its first slide.
test("another lesson takes the place of the first; what was said in it becomes notes, and only the wanted cards are there", async () => {
  const [intro, ...others] = lessonWithCards.slides;
  const slides = [intro, termsBefore, figureToName, ...others];
  backend.reply("interactive-learn", ({ body }: Call) => lessonSteps(body.input, { ...lessonWithCards, slides }));
  const explained = { kind: "inline-card", blockId: "b9", section: 0, title: "A molecule", markdown: "Such as water." };
  // Sent when an explanation of the term is asked for. The slide goes in at index 2, behind the
  // terms and before the figure, and the entry under "m1" ties the term to it by block id.
  backend.reply("backgroundRefresher", {
    value: "made",
    ops: [
      { op: "set", path: ["slides"], value: slides.toSpliced(2, 0, explained as any) },
      { op: "set", path: ["refreshersByTermId"], value: { m1: { blockId: "b9" } } },
    ],
  });
  await title("Done");
  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByText("Regenerate lesson").click();
  await page.getByRole("button", { name: "Regenerate" }).click();
  // Both lessons have a slide "The cell", so the place going back to 1 is what tells that the new
  // one has started.
  await page.locator('[data-test="Interactive Learn Place"]').getByText("1", { exact: true }).waitFor();
  await title("The cell");
  await next();
  // Ticking the term asks for its explanation, which is then the next slide.
  await page.getByRole("checkbox", { name: "Explain “Molecule” to me" }).click();
  await next();
  await title("A molecule");
  await next();
  await page.getByText("Where is “Nucleus”?").waitFor();
  // Part 2 is the wall while the nucleus is asked for, so this is a wrong try. Then both are named
  // rightly: the nucleus at the second try and the wall at the first, which gives 1 of 2.
  await page.getByRole("button", { name: "Covered part 2" }).click();
  await page.getByText("Wall is outlined in red on the image. Try again.").waitFor();
  await page.getByRole("button", { name: "Covered part 1" }).click();
  await page.getByRole("button", { name: "Covered part 2" }).click();
  await page.getByText("1 of 2 at the first try").waitFor();
  await next();
  await title("The nucleus");
  await next();
  // The article is no mistake: this counts as correct like "nucleus" alone.
  await page.getByRole("textbox", { name: "Your answer" }).fill("the nucleus");
  await page.keyboard.press("Enter");
  await page.getByText("Correct").waitFor();
  // The practice at the end has to count two cards with this switch flipped.
  await page.getByRole("switch", { name: "Make flashcards of this" }).click();
  await next();
  await next();
  await title("In your own words");
  await page.getByRole("button", { name: "Type" }).click();
  await page.getByRole("textbox", { name: "Your explanation" }).fill("It holds the DNA");
  // Enter hands in the words, and the check is a step of its own. Unless a test says otherwise,
  // the backend puts the words under the first topic and marks each note right.
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Check it" }).click();
  await page.getByRole("img", { name: "Right" }).waitFor();
  await page.getByRole("button", { name: "Look it up" }).click();
  // The search is limited to the dialog because the slides may hold the same sentence.
  await page.getByRole("dialog").getByText("The nucleus holds the DNA.").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Save as notes" }).click();
  await page.getByText("Saved below the source").waitFor();
  await next();
  await page.getByRole("button", { name: "Let's do it" }).click();
  await page.getByRole("textbox", { name: "Your answer" }).fill("nucleus");
  await page.keyboard.press("Enter");
  await page.getByText("Correct").waitFor();
  await next();
  await title("Pages you learned in your PDF");
  await next();
  await title("Done");
  await next();
  await page.getByRole("button", { name: "Practice the flashcards" }).click();
  // Between the number and the word there may be space or none. The ends are fixed so that "10 of
  // 20" doesn't match.
  await page.getByText(/^0\s*of 2$/).waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a phone goes on where the lesson was", async () => {
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await title("Done");
  // Local storage outlives a reload, and the reload makes the application read the setting, so the
  // order matters.
  await page.evaluate(() => localStorage.setItem("cypressEnvironmentOverride", "mobile"));
  await reload(page);
  await title("Done");
  // The left arrow goes back by one slide, here from the last to the one about the pages.
  await page.keyboard.press("ArrowLeft");
  await title("Pages you learned in your PDF");
  await page.keyboard.press("ArrowLeft");
  await page.getByRole("button", { name: "Whiteboard" }).click();
  await page.getByRole("button", { name: "Stay on this slide" }).click();
  await page.getByRole("button", { name: "Open questions" }).click();
  // Limited to the dialog, since the question can stand elsewhere on the page too.
  await page.getByRole("dialog").getByText("What holds the DNA?").waitFor();
  expect(application.pageErrors).toEqual([]);
});
