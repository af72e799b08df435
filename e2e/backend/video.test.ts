/*
 * Plays videos in the application with a small player standing in the frame of the real one, and
 * with transcript, outline and questions supplied by the test backend. The page steers that player
 * by messages and follows the times it reports, which is how jumps and pauses can be checked
 * quickly. The tests share one page and its notes: the second returns to the address the first
 * left open, and replies set in one test remain set unless a later one replaces them.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { withNotes, writeDocument } from "../written_notes.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Awaited<ReturnType<typeof startSignedInApplication>>["page"];

beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/** In place of the site's own player: a minute takes it a third of a second. */
const player = `<!doctype html><output></output><script>
  let time = 0, playing;
  const tell = (info) => parent.postMessage(JSON.stringify({ event: "infoDelivery", info }), "*");
  const tellTime = () => tell({ currentTime: time, duration: 240 });
  const stop = () => { clearInterval(playing); tell({ playerState: 2 }); };
  const play = () => { stop(); playing = setInterval(() => { time++; tellTime(); }, 5); tell({ playerState: 1 }); };
  const seek = (to) => { time = to; document.querySelector("output").append(to + ";"); tellTime(); };
  addEventListener("message", ({ data }) => {
    const { event, func, args } = JSON.parse(data);
    if (event === "listening") tell({ playerState: 2, currentTime: 0, duration: 240, playbackRate: 1 });
    else ({ seekTo: () => seek(args[0]), playVideo: play, pauseVideo: stop })[func]?.();
  });
</script>`;

/**
 * Leaves a new note with the address as its source and opens that source beside it. The option has
 * to be visible before Enter is pressed, as the key would otherwise reach the note instead of the
 * menu.
 */
async function writeOnVideo(title: string, address: string): Promise<void> {
  await writeDocument(page, title, "/add source");
  await page.getByRole("option", { name: "Add Source" }).first().waitFor();
  await press(page, "Enter");
  await page.getByRole("textbox", { name: "Address of a web page" }).fill(address);
  await press(page, "Enter");
  await page.locator("[data-test='Source Pill']").click();
}

test("a video shows what is said in it, leads to each sentence, asks at the end of a part, and keeps what was answered", async () => {
  // Set up before any video is opened, so that the frame's very first request already gets the
  // small player.
  await page.route("https://www.youtube-nocookie.com/**", (route) =>
    route.fulfill({ contentType: "text/html", body: player }),
  );
  // Twelve cues of 20 seconds run from 0 to 240, the same length the player reports as its
  // duration.
  const transcript = Array.from({ length: 12 }, (_, i) => ({ start: 20 * i, end: 20 * i + 20, text: `cue ${i}` }));
  backend.reply("getYoutubeTranscript", { transcript });
  const sentences = ["Cells have a membrane.", "It lets water through.", "The nucleus holds the DNA.", "It has pores."];
  // Each number is that of the last cue of its sentence, counted from one: 3, 6, 9 and 12. The
  // second sentence thus covers cues 4 to 6 and starts at 3 × 20 = 60 seconds.
  const numbered = sentences.map((text, i) => `[${3 * i + 3}] ${text}`).join("\n");
  backend.reply("transcript_sentence_numbering", { textWithPeriodsAndSentenceNumbers: numbered });
  // The numbers in brackets are the same cue numbers. The part "Membrane" reaches up to cue 6,
  // which ends at 120 seconds, and "Nucleus" takes the rest.
  const outline =
    "# Membrane\n- Around each cell [3]\n- For water [6]\n# Nucleus\n- Holds the DNA [9]\n- Has pores [12]";
  backend.reply("generate_full_pdf_summary_outline", outline);
  const question = { question: "What is around a cell?", answer: "A membrane" };
  // The outer list goes by part, so its single entry gives a question to "Membrane" and none to
  // "Nucleus".
  backend.reply("getYoutubeTutorQuestions", { allSectionsTutorQuestions: [[question]] });

  await writeOnVideo("On cells", "https://youtu.be/dQw4w9WgXcQ");

  const frame = page.frameLocator("iframe[title=Video]");
  await page.getByRole("heading", { name: "Nucleus" }).waitFor();
  await page.getByRole("button", { name: "Pauses: occasionally" }).click();
  await page.getByRole("menuitemradio", { name: "Frequently" }).click();
  await page.getByRole("button", { name: "It lets water through." }).click();
  // It begins with the fourth cue, and the part ends with the sixth.
  await frame.locator("output").getByText("60;").waitFor();
  // From the jump to 60 until the part's end at 120 the player needs 60 ticks of 5 milliseconds,
  // so the question comes almost at once.
  await page.getByText("What is around a cell?").waitFor();
  // The caret stood in the note beside it, which must not take the keys back.
  await page.locator(".outline-line").last().click();
  await page.getByRole("textbox", { name: "Answer to question 1" }).click();
  await press(page, "a membrane", "Enter");
  // A locator is looked up anew at each use, so this one serves again after the reload.
  const answer = page.locator("[data-question-state=ANSWERED]").getByText("a membrane");
  await answer.waitFor();
  await page.getByRole("button", { name: "Go on" }).click();
  await page.getByText("What is around a cell?").waitFor({ state: "detached" });

  // From here on the backend would give the same part a differently worded question. The answer
  // must appear after the reload all the same, so it may not hang on the questions being fetched
  // again with equal words.
  const reworded = { ...question, question: "What holds a cell together?" };
  backend.reply("getYoutubeTutorQuestions", { allSectionsTutorQuestions: [[reworded]] });
  await reload(page);
  // Before the parts are known there is no pause at their ends.
  await page.getByRole("heading", { name: "Nucleus" }).waitFor();
  // Playing the same part once more leads to the same pause, now with the earlier answer already
  // in place.
  await page.getByRole("button", { name: "It lets water through." }).click();
  await answer.waitFor();

  await page.locator("[data-test=knowledge-base-menu]").click();
  await page.getByRole("menuitem", { name: "Settings", exact: true }).click();
  const settings = page.getByRole("dialog");
  await settings.getByText("AI", { exact: true }).click();
  // This turns the help off. After the next reload the video offers to turn it on again, and the
  // outline's heading has to come back after that press.
  await settings.getByRole("switch", { name: "Let AI help with notes" }).click();
  await press(page, "Escape");
  await reload(page);
  await page.getByRole("button", { name: "Turn on AI features" }).click();
  await page.getByRole("heading", { name: "Nucleus" }).waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("the video of another note takes the place of the one before", async () => {
  // The address of the first note with its video, kept as the way back to it.
  const before = page.url();
  await page.locator(".outline-line").last().click();
  await writeOnVideo("On pores", "https://youtu.be/aaaaaaaaaaa");
  await page.locator("iframe[src*=aaaaaaaaaaa]").waitFor();
  // One pane for the note and one for its video; a video opened in addition to the former one
  // would make a third.
  expect(await page.locator("[data-pane-id]").count()).toBe(2);
  // While the window still writes down its address, that ends a load which has just begun.
  await expect.poll(() => page.goto(before).then(Boolean, () => false)).toBe(true);
  await page.getByRole("heading", { name: "Nucleus" }).waitFor();
});

test("the quiz of a curriculum's lesson is taken like any other, and is there again with its answers", async () => {
  const { APPLIED_POWERUPS, MULTIPLE_CHOICE_CORRECT_ANSWER } = ZibFieldKeys;
  // The `_id` doubles as the option's text, so the radio button can later be found by the name
  // "Nucleus".
  const option = (_id: string, isRight: boolean) => ({
    ...{ _id, parent: "question", f: `a${_id}`, key: [_id], [MULTIPLE_CHOICE_CORRECT_ANSWER]: isRight },
    [APPLIED_POWERUPS]: { [BuiltInPowerupCode.MultiLineCard]: { v: true } },
  });
  const question = { _id: "question", parent: "root", f: "a0", key: ["Where is the DNA?"] };
  // The article is a flat list whose tree lies in the `parent` fields: the root has none, the
  // question hangs under the root and both options under the question. `rootZibId` has to name the
  // entry without a parent.
  const zib = [
    { _id: "root", parent: null, f: "a0", key: ["Quiz"] },
    { ...question, [APPLIED_POWERUPS]: { [BuiltInPowerupCode.MultipleChoice]: { v: true } } },
    ...[option("Wall", false), option("Nucleus", true)],
  ];
  const articleVersion = { _id: "v1", articleId: "quiz", title: "Quiz", rootZibId: "root", zib };
  backend.reply("GET /api/platform/public/articles/:id", { article: { _id: "quiz", title: "Quiz" }, articleVersion });
  // The lesson is first resolved to an article id here, and the article is then fetched by that
  // id, so the two replies must agree on "quiz".
  backend.reply("/", { articleId: "quiz" });
  // The note is found by its text, the video's address, and gets the lesson's data directly; the
  // reload then brings the page up with it.
  await withNotes(page, ["https://youtu.be/dQw4w9WgXcQ"], (video) =>
    video!.update({ lesson_source_info: { deckKind: "mcat", lessonId: "lesson1" } }),
  );
  await reload(page);
  const open = page.getByRole("button", { name: "Quiz for this lesson" });
  await open.click();
  await page.getByText("Where is the DNA?").waitFor();
  await page.getByRole("radio", { name: "Nucleus" }).click();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  // Counted after the first opening, so the comparison holds however many requests that took.
  // Opening the quiz again must add none, and the chosen answer must still be checked.
  const asked = backend.calls("/").length;
  await open.click();
  await page.getByRole("radio", { name: "Nucleus", checked: true }).waitFor();
  expect(backend.calls("/")).toHaveLength(asked);
  expect(application.pageErrors).toEqual([]);
});
