/*
 * Tests CardRun with the model and the sending of images replaced. Each call to the mocked
 * writeCards lands in a shared list, through which a test decides when output arrives and how the
 * call ends. The list is never emptied, so later tests count from its length at their start. Much
 * of a run happens asynchronously, so most expectations poll. The import of the fake IndexedDB
 * stands first, so that it is in place before the other modules load.
 */
import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { getIndexedDBKeyValue } from "#client/storage/local_store/device_key_value_store.ts";
import type { CardOptions } from "./card_options.ts";
import { CardRun } from "./card_run.ts";

/**
 * One pending call to the model, with handles to move it along by hand.
 */
interface Call {
  signal: AbortSignal;
  onOutput(output: string): void;
  end(output: string): void;
  fail(): void;
}
const calls: Call[] = [];
// Vitest lifts this above the imports. That works because the list of calls is touched only when
// writeCards runs, not when the mock is set up.
vi.mock("./write_cards.ts", () => ({
  writeCards: ({ signal, onOutput }: Pick<Call, "signal" | "onOutput">) =>
    new Promise((resolve, reject) => {
      // Rejects on abort, so that a stopped call ends instead of hanging.
      signal.addEventListener("abort", () => reject(signal.reason));
      calls.push({
        signal,
        onOutput,
        // Not cut, so the last concept in the output counts as whole.
        end: (output) => resolve({ output, wasCut: false }),
        fail: () => reject(new Error()),
      });
    }),
}));
// Passes each section on unchanged and without images.
vi.mock("./section_images.ts", () => ({
  sendImages: async (section: object) => ({ section, imageUrls: [] }),
}));

/**
 * A full reply with one concept and one card. Tests cut off the closing bracket to go on with a
 * second, broken concept.
 */
const cardsOn = (concept: string) =>
  JSON.stringify([{ concept, flashcards: [{ type: "question_answer", question: "What?", answer: "It" }] }]);

test("cards that are asked for anew take the place of earlier ones, which are written no further", async () => {
  const run = new CardRun("no note");
  const part = { title: "Cells", text: "Cells live." };
  const options = { genMode: "flashcards" } as CardOptions;
  const shown = () => run.results.getNonReactive().map(({ status, groups }) => `${status} ${groups[0]?.concept ?? ""}`);
  run.write([part], options);
  // Counts from zero, so this test has to be the first one that makes calls.
  await expect.poll(() => calls.length).toBe(1);
  // The second concept breaks off in its name, so only "many" may be shown.
  calls[0]!.onOutput(`${cardsOn("many").slice(0, -1)}, {"concept": "mo`);
  await expect.poll(shown).toEqual(["writing many"]);
  run.write([part], options);
  await expect.poll(() => calls.length).toBe(2);
  // The old call is aborted at once, but its card stays visible until the new call brings one.
  expect([calls[0]!.signal.aborted, shown()]).toEqual([true, ["stopped many", "writing "]]);
  calls[1]!.end(cardsOn("fewer"));
  // The first new group removes the earlier result of the same part.
  await expect.poll(shown).toEqual(["done fewer"]);
});

test("what came of a broken reply stays when another attempt brings nothing", async () => {
  const run = new CardRun("no note");
  const shown = () => run.results.getNonReactive().map(({ status, groups }) => `${status} ${groups[0]?.concept ?? ""}`);
  const first = calls.length;
  run.write([{ title: "Cells", text: "Cells live." }], { genMode: "flashcards" } as CardOptions);
  await expect.poll(() => calls.length).toBe(first + 1);
  calls.at(-1)!.onOutput(`${cardsOn("some").slice(0, -1)}, {"concept": "mo`);
  // Fails right after the output, before the delayed display has run, so the card must be read
  // from the output while the failure is handled.
  calls.at(-1)!.fail();
  await expect.poll(shown).toEqual(["failed some"]);
  run.tryAgain();
  await expect.poll(() => calls.length).toBe(first + 2);
  // This attempt had no output. Its empty list of groups must not replace the card from the first
  // one.
  calls.at(-1)!.fail();
  await expect.poll(shown).toEqual(["failed some"]);
});

test("cards that a page has left behind are there again for the same text, until they are saved or thrown away", async () => {
  const options = { genMode: "flashcards" } as CardOptions;
  // Makes new part objects each time, as a newly loaded page would, so kept cards can be matched
  // only by title and text.
  const open = () => {
    const run = new CardRun("no note");
    const part = { title: "Cells", text: "Cells live." };
    const forget = run.keepFor("cells", [part, { title: "Walls", text: "Walls stand." }]);
    return { run, part, forget, shown: () => run.results.getNonReactive().map(({ groups }) => groups[0]?.concept) };
  };
  const first = open();
  const count = calls.length;
  first.run.write([first.part], options);
  await expect.poll(() => calls.length).toBe(count + 1);
  calls.at(-1)!.end(cardsOn("paid"));
  await expect.poll(() => getIndexedDBKeyValue("generatedCards:cells")).toHaveLength(1);
  // The first run is not forgotten before, just as when a page ends without cleaning up.
  const second = open();
  await expect.poll(second.shown).toEqual(["paid"]);
  // The kept result must point to the new object, since parts are compared by identity.
  expect(second.run.results.getNonReactive()[0]!.part).toBe(second.part);
  second.forget();
  await expect.poll(() => getIndexedDBKeyValue("generatedCards:cells")).toBeNull();
});

test("of a quiz that is asked for anew no question stays, also where a part gets none this time", async () => {
  const run = new CardRun("no note");
  // Both texts are equally long, so the questions are shared out evenly.
  const parts = ["Cells", "Walls"].map((title) => ({ title, text: "They live." }));
  const quizOf = (question: string) =>
    `<quiz><item><question>${question}</question><choices><answer correct="true">A</answer><answer>B</answer></choices></item></quiz>`;
  const shown = () => run.results.getNonReactive().map(({ part, status }) => `${part.title} ${status}`);
  const write = async (count: number) => {
    const first = calls.length;
    run.write(parts, { genMode: "quiz", numberOfCardsToGenerateForQuiz: count } as CardOptions);
    // Holds because no part gets more than one question here: the number of calls then equals the
    // number of questions.
    await expect.poll(() => calls.length).toBe(first + count);
    for (const call of calls.slice(first)) call.end(quizOf("What?"));
  };
  await write(2);
  await expect.poll(shown).toEqual(["Cells done", "Walls done"]);
  // One question on two equal parts: half of it rounds up to 1 for "Cells", which leaves 0 for
  // "Walls". The old question on "Walls" must go all the same.
  await write(1);
  await expect.poll(shown).toEqual(["Cells done"]);
});

// Shares come from rounding the running total. For 10 questions the totals are 2, 8 and 10, so the
// parts get 2, 6 and 2. For 2 questions on four equal parts, 0.5, 1, 1.5 and 2 round to 1, 1, 2
// and 2, which gives 1, 0, 1 and 0.
test.each([
  [10, [100, 300, 100], [2, 6, 2]],
  [2, [100, 100, 100, 100], [1, 0, 1, 0]],
])("%i questions on parts with %j letters are %j", (count, lengths, expected) => {
  const run = new CardRun("no note");
  const parts = lengths.map((length, i) => ({ title: `${i}`, text: "x".repeat(length) }));
  run.write(parts, { genMode: "quiz", numberOfCardsToGenerateForQuiz: count } as CardOptions);
  // write sets its results before it returns, so the counts can be read without waiting for a
  // call.
  const asked = new Map(
    run.results.getNonReactive().map(({ options, part }) => [part, options.numberOfCardsToGenerateForQuiz]),
  );
  run.stop();
  // A part without questions has no result at all, hence the 0.
  expect(parts.map((part) => asked.get(part) ?? 0)).toEqual(expected);
});
