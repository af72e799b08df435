/*
 * Takes quizzes through their life in the application: written from a text or a study plan,
 * answered, graded, broken off and resumed after a kill. The tests share one application and one
 * backend and run in order, and some go on with the quiz or the mode that the one before left
 * behind. Faults are set with disturb and last until calm, unless they are limited in number. The
 * wording of questions comes from the backend's prepared answers, where the sentences of a pasted
 * text become numbered bullets.
 */
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { storedColumn } from "../stored_notes.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let application: Application;
/**
 * Replaced whenever the application is restarted. The helpers below read it at the time of each
 * call, so they work on the new window as well.
 */
let page: Page;
let backend: TestBackend;
/**
 * Kept so that a restart can use the same settings as the first start.
 */
let options: Awaited<ReturnType<typeof startSignedInApplication>>["options"];
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page, options } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/**
 * A string matches any part of the name here, so a test that needs one of several similar buttons
 * asks for an exact name or gives a pattern.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name });
/** In a narrow bar it is "Study" or "Test" alone. */
const mode = (name: string) => page.getByRole("group", { name: "Mode" }).getByRole("button", { name });
const answerField = () => page.getByPlaceholder("Type your answer here...");

async function runCommand(name: string): Promise<void> {
  await page.keyboard.press("Control+Shift+p");
  await page.keyboard.type(name);
  await page.getByRole("option", { name }).click();
}

async function killAndComeBack(): Promise<void> {
  // Has to be read before the restart, because the old page is gone after it.
  const address = page.url();
  await application.restart(options);
  page = await application.window();
  // The browser notes only now and then which tabs are open.
  await page.goto(address);
}

/**
 * Reads the database file itself and looks for the words in any stored document. Words that an
 * earlier test has stored would be found too, so each caller needs words of its own.
 */
function isStored(words: string): boolean {
  const file = path.join(application.homeFolder, "kessaro", "kessaro-userA", "kessaro.db");
  return storedColumn<string>(file, "SELECT doc FROM quanta").some((doc) => doc.includes(words));
}

test("a quiz is written from a text, and its answers outlive a kill", async () => {
  await button("New document").first().waitFor();
  await runCommand("Generate AI Quiz");
  // Three sentences make three questions. With free response ticked as well, the second is
  // multiple choice and the third is written by hand.
  await page.getByPlaceholder("Paste your text here").fill("# Water\nIce floats. It boils at 100 degrees. It is wet.");
  await button("Generate Quiz").click();
  await page.getByRole("checkbox", { name: "Free Response" }).click();
  // Has no limit, so the refusal stands until calm is called and the retry can succeed.
  backend.disturb("make_practice_exam", { kind: "refuse", code: "out-of-ai-credits" });
  await button("Create Practice Exam").click();
  await page.getByText("You have no AI credits left.").waitFor();
  backend.calm();
  await button("Try again").click();

  await mode("Test").click();
  await button("Question 2").click();
  await page.getByRole("radio", { name: "It boils at 100 degrees." }).click();
  await button("Question 3").click();
  await answerField().fill("Because its densi");
  // The half-typed answer has to be on the disk before the kill, otherwise its loss would say
  // nothing about the restart.
  await expect.poll(() => isStored("Because its densi")).toBe(true);
  await killAndComeBack();
  await page.getByText("1 of 3").waitFor();
  await button("Question 3").click();
  await expect.poll(() => answerField().inputValue()).toBe("Because its densi");
  // Set after the restart and before the quiz is finished, as the written answer is graded then.
  backend.reply("grade_answer", "<GRADE>WRONG_IDEA</GRADE><TEXT>No.</TEXT><WRONG_PART>It is wet.</WRONG_PART>");
  // Beside the sidebar there is little room for it.
  await page.setViewportSize({ width: 430, height: 720 });
  // The right edge of the button. It is polled, because the layout takes a moment to follow the
  // new width of the window.
  const endOfButton = async () => {
    const { x, width } = (await button("Finish now").boundingBox())!;
    return x + width;
  };
  await expect.poll(endOfButton).toBeLessThan(430);
  await page.setViewportSize({ width: 1280, height: 720 });
  await button("Finish now").click();
  await button("Yes, finish now").click();
  await page.getByText("Question Review").waitFor();
  // One right answer of two given: the choice is right, the written one is wrong, and the first
  // question was never answered and doesn't count.
  await page.getByText("1/2").waitFor();

  // Whoever asks the tutor about an answer keeps the results beside it, although a question is still open.
  await button(/It boils|number 2/).click();
  await button("Show Explanation").click();
  await page.getByPlaceholder("Ask about your notes").waitFor();
  await page.getByText("1/2").waitFor();
});

test("a quiz whose writing broke off says so, is no triumph, and gets its other questions", async () => {
  await runCommand("Generate AI Quiz");
  await page.getByPlaceholder("Paste your text here").fill("# Ice\nIce floats. It is cold. It melts. It is water.");
  await button("Generate Quiz").click();
  // The answer breaks off in the middle instead of being refused, so some questions arrive and the
  // rest are missing.
  backend.disturb("make_practice_exam", { kind: "end", how: "broken", after: 35 });
  await button("Create Practice Exam").click();
  await page.getByText("Not all questions were written.").waitFor();
  backend.calm();
  await page.getByRole("radio").first().click();
  await button("Finish now").click();
  await page.getByText("A part is done").waitFor();
  await button("Write the rest").click();
  // Four sentences promise four questions, so the fourth button shows that the quiz is whole
  // again.
  await button("Question 4").waitFor();
  expect(await page.getByText("Not all questions were written.").count()).toBe(0);
});

test("what a course doesn't ask for goes out of the whole quiz", async () => {
  await runCommand("Generate AI Quiz");
  // The prepared replies below go by the number of the question, so the order of these three
  // sentences matters.
  const text = "# The nucleus\nBrown saw it. It holds the DNA. Watson drew that.";
  await page.getByPlaceholder("Paste your text here").fill(text);
  await button("Generate Quiz").click();
  // The last quiz, which has as many questions, is on screen until the new one is.
  const lastQuiz = page.url();
  await button("Create Practice Exam").click();
  await expect.poll(() => page.url()).not.toBe(lastQuiz);
  await button("Question 3").waitFor();
  backend.reply("course_scope_categories", { names: { noul: 0.9 } });
  // Says that the rule covers the third question alone. The first goes because the button is
  // pressed on it, the third is the "1 more", and the second remains as "1 of 1".
  backend.reply("course_scope_rule_match", ({ body }: { body: any }) => ({
    covered: { noul: body.question.includes("number 3") ? 0.9 : 0 },
  }));
  // Others would take their places.
  backend.disturb("make_practice_exam", { kind: "refuse", code: "server-error" });
  await button("Don’t need to know this for my course").click();
  await page.getByRole("menuitem", { name: "Names of people" }).click();
  await page.getByText("1 more question was left out").waitFor();
  await page.getByText("1 of 1").waitFor();
  // Brings back both the question on screen and the one that the rule took.
  await button("Undo").click();
  await page.getByText("1 of 3").waitFor();
  backend.calm();
});

test("a quiz from a text asks in the styles that were picked", async () => {
  await runCommand("Generate AI Quiz");
  await page
    .getByPlaceholder("Paste your text here")
    .fill("# Steam\nIt burns. It rises. It is a gas. It is hot. It moves engines.");
  await button("Generate Quiz").click();
  // Recall is ticked from the start, so the second click takes it away. What remains is one style,
  // and the first question carries its name.
  await page.getByRole("checkbox", { name: "Comparisons" }).click();
  await page.getByRole("checkbox", { name: "Recall" }).click();
  await button("Create Practice Exam").click();
  await page.getByText("What follows from number 1? (comparison)").waitFor();
});

// Goes on with the quiz about steam from the test before.
test("a hint that failed is no longer told of once the tutor has answered", async () => {
  backend.disturb("learn_interactive_question_hint", { kind: "refuse", code: "invalid-params" });
  await mode("Study").click();
  await button("Hint").click();
  // A locator looks anew each time it is used, so the same one serves to see the message come and,
  // at the end, to see it gone.
  const failure = page.getByText("AI could not answer.");
  await failure.waitFor();
  backend.calm();
  backend.agent.says("Steam is a gas.");
  await page.getByPlaceholder("Ask Zibby about this question").fill("What is steam?");
  await page.keyboard.press("Enter");
  await page.getByText("Steam is a gas.", { exact: true }).waitFor();
  expect(await failure.count()).toBe(0);

  // One that is asked for while an answer comes follows it.
  backend.agent.says("One two three four");
  // Slows down one turn, which leaves time to ask for the hint while the answer is still on its
  // way.
  backend.disturb("/ai_agent/run_turn", { kind: "slow", ms: 500, times: 1 });
  await page.getByPlaceholder("Ask Zibby about this question").fill("Count");
  await page.keyboard.press("Enter");
  await page.getByText("One").waitFor();
  backend.reply("learn_interactive_question_hint", "Think of a kettle.");
  await button("Hint").click();
  await page.getByText("Think of a kettle.").waitFor();
  // The whole answer has to be there in the end, so the hint didn't cut it off.
  await page.getByText("One two three four").waitFor();
  // The mode outlives the quiz, so it is set back for the tests that follow.
  await mode("Test").click();
});

test("five right answers in a row are told of", async () => {
  await mode("Study").click();
  for (let n = 1; n <= 5; n++) {
    await button(`Question ${n}`).click();
    // Every sentence about steam begins with "It", and the wrong answers begin with "Not:",
    // "Never:" or "Hardly:". So the pattern finds the right one, with or without a letter before
    // it.
    await page.getByRole("radio", { name: /^[A-D]?\s*It / }).click();
  }
  await page.getByText("5 right answers in a row").waitFor();
  await mode("Test").click();
});

test("an answer that could not be graded is not given away, and can be graded later", async () => {
  await runCommand("Generate AI Quiz");
  await page.getByPlaceholder("Paste your text here").fill("# Hail\nIt is ice.");
  await button("Generate Quiz").click();
  await page.getByRole("checkbox", { name: "Free Response" }).click();
  // Multiple choice is ticked from the start and is taken away here, after free response was
  // added. The one sentence then gives one question to be answered in writing.
  await page.getByRole("checkbox", { name: "Multiple Choice" }).click();
  await button("Create Practice Exam").click();
  await answerField().waitFor();
  await mode("Study").click();
  backend.disturb("grade_answer", { kind: "refuse", code: "invalid-params" });
  await answerField().fill("Frozen rain");
  await button("Submit").click();
  await page.getByText("Could not grade your answer.").waitFor();
  // The pasted sentence is also the sample answer, so finding it on the page would mean that the
  // solution was shown.
  expect(await page.getByText("It is ice.").count()).toBe(0);
  await button("Hint").click();
  // Polled because the request leaves some time after the click, and the last call may still be an
  // older one. The comparison looks at the named field and ignores the others.
  await expect
    .poll(() => backend.calls("learn_interactive_question_hint").at(-1)?.body)
    .toMatchObject({
      args: { studentAttempt: "Frozen rain" },
    });

  await button("Show the answer").click();
  await page.getByText("It is ice.").waitFor();
  backend.calm();
  // The same answer is graded again without being typed anew, and now there is a reply for it.
  backend.reply("grade_answer", "<GRADE>RIGHT</GRADE><TEXT>Yes.</TEXT>");
  await button("Try again").click();
  await page.getByText("Right!").waitFor();
});

test("flashcards of a pasted text get a document of their own, once somebody keeps them", async () => {
  // The exact name is needed, as "Generate Flashcards" contains "Generate" too. Its button appears
  // when the dialog is ready for the next step.
  const generate = async () => {
    await button("Generate Flashcards").click();
    await page.getByRole("button", { name: "Generate", exact: true }).waitFor();
  };
  await runCommand("Generate AI Flashcards");
  await page.getByPlaceholder("Paste your text here").fill("# The nucleus\nIt holds the DNA.");
  await generate();
  await page.keyboard.press("Escape");
  // Leaving the dialog must not create a document, and the heading of the text would be the title
  // of one.
  await expect.poll(() => page.getByText("The nucleus", { exact: true }).count()).toBe(0);

  // The text is still there.
  await runCommand("Generate AI Flashcards");
  await generate();
  await page.getByRole("button", { name: "Generate", exact: true }).click();
  await page.getByRole("button", { name: /^Save/ }).click();
  await page.locator("main .outline-line", { hasText: "What holds the DNA?" }).waitFor();
});

/** The open document gets a study plan of one section. No other quiz has its title, by which its own is found on the disk. */
async function planSection(): Promise<void> {
  // The function runs in the browser, where nothing of this module's scope exists. So all the data
  // is built inside it.
  await page.evaluate(async () => {
    const source = (globalThis as unknown as { currentFocusedDocument(): ZibObject }).currentFocusedDocument();
    // Three bullets under two headings. They become the three questions of a quiz on this section.
    const outlineText = ["# Ice", "- It floats on water", "- It is cold", "# Snow", "- It falls in winter"];
    const section = { sectionId: "1-weather", title: "Weather", outlineText } as LearnPdfSection;
    await source.changeLearningContent(({ fields, sections }) => {
      sections.set(section.sectionId, section);
      // The order has to name the same id under which the section was stored above.
      fields.learn_pdf_generation = { sectionOrder: [section.sectionId], generatedAt: 1 };
    });
  });
}

test("a quiz that was killed before its first question goes on, and what can't be graded is never wrong", async () => {
  await page.keyboard.press("Control+n");
  await press(page, "On water");
  // Waits for the document to be on the disk before the plan is added to it.
  await expect.poll(() => isStored("On water")).toBe(true);
  await planSection();
  // The backend takes the request and says nothing, which holds the quiz at the point before its
  // first question.
  backend.disturb("make_practice_exam", { kind: "silent" });
  await runCommand("New Practice Quiz");
  await page.getByRole("checkbox", { name: "Free Response" }).click();
  await button(/^Focus on/).click();
  await page.getByRole("group", { name: "Questions from" }).getByText("Weather").click();
  await button("Start quiz").click();
  await page.getByText("Generating practice exam...").waitFor();
  // The kill is of use only when the quiz is already stored and its request was sent. So both are
  // waited for.
  await expect.poll(() => isStored("Quiz on Weather")).toBe(true);
  await expect.poll(() => backend.calls("make_practice_exam").length).toBeGreaterThan(0);
  // Calm comes before the restart, so that the application finds a backend that answers when it
  // takes up the quiz again.
  backend.calm();
  await killAndComeBack();

  // Nothing was pressed since the restart: the writing went on by itself.
  await page.getByText("1 of 3").waitFor();
  await mode("Test").click();
  await answerField().fill("It floats on water");
  await button(/^Next/).click();
  await page.getByRole("radio", { name: "It is cold" }).click();
  await button(/^Next/).click();
  await answerField().fill("When it is cold");
  // From here on grading is refused, so the last answer ends up without a grade.
  backend.disturb("grade_answer", { kind: "refuse", code: "invalid-params" });
  await button(/^Finish$/).click();
  await page.getByText("Not graded").waitFor();
  // Two of two and not two of three: an answer without a grade is left out of the total as well.
  expect(await page.getByText("2/2").isVisible()).toBe(true);

  backend.calm();
  backend.reply("grade_answer", "<GRADE>RIGHT</GRADE><TEXT>Yes.</TEXT>");
  // More than one button may begin with these words, and a click needs a single one.
  await button(/^Resume Test/)
    .last()
    .click();
  await button("Finish now").click();
  // Finishing once more grades what was left over, and the total grows to three.
  await page.getByText("3/3").waitFor();

  // Whoever asks the tutor about an answer keeps the results beside it.
  await button(/number 2/).click();
  await button("Show Explanation").click();
  await page.getByPlaceholder("Ask about your notes").waitFor();
  await page.getByText("3/3").waitFor();
});

test("a quiz like a real exam has its screen: marked words outlive a kill, and sentences are filled", async () => {
  await page.keyboard.press("Control+n");
  await press(page, "On ice");
  await expect.poll(() => isStored("On ice")).toBe(true);
  await planSection();
  await runCommand("New Practice Quiz");
  await page.getByText("Like a real exam").click();
  await page.getByRole("radio", { name: "MCAT" }).click();
  await button("Start quiz").click();
  // Ten questions, in sets on a passage. Each set has two questions about it and then a sentence
  // with blanks.
  await page.getByText("1/10").waitFor();
  // The last quiz was taken as a test.
  await mode("Study").click();
  // A double click selects the word under the pointer. The position near the upper left corner
  // makes that the first word, "Ice".
  await page.getByText("Ice floats on water because").dblclick({ position: { x: 8, y: 8 } });
  await button("Highlight").click();
  // The marks are ranges in the browser's highlight registry and not elements, so no locator could
  // find them. The text is trimmed because a double click may take the space after the word along.
  // Before anything is marked the list is empty.
  const marked = () =>
    page.evaluate(() => [...(CSS.highlights.get("quiz-highlight") ?? [])].map((range) => range.toString().trim()));
  await expect.poll(marked).toEqual(["Ice"]);
  // Without this wait the kill could come before the mark is written, and the test would fail now
  // and then.
  await page.evaluate(() => (globalThis as any).waitUntilChangesAreStored("test"));
  await killAndComeBack();
  await expect.poll(marked).toEqual(["Ice"]);

  await button("Question list").click();
  // The third question is the first one with blanks, as the two before it ask about the passage.
  await button("Question 3").click();
  const choose = async (blank: string, word: string) => {
    await page.getByRole("group", { name: blank }).getByRole("button").click();
    await page.getByRole("menuitemradio", { name: word }).click();
  };
  await choose("Blank 1", "lower");
  // A wrong choice on purpose. The options are "water" and "iron", so "water" shows up in the
  // blank only as its correction.
  await choose("Blank 2", "iron");
  await page.getByRole("group", { name: "Blank 2" }).getByText("water").waitFor();
});
