/*
 * Checks when a flashcard answer earns a point and how answers are summed up in one activity line,
 * with the study session replaced by mocks. The first test has a session and swaps it midway; the
 * second has none, so a daily limit for each card applies. The counted answers live at module
 * level and carry over between calls, so the order of answers and flushes matters.
 */
import { expect, test, vi } from "vitest";
import { studySession } from "#client/cards/needs.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { provide } from "#libs/shared/service.ts";
import { flushFlashcardPracticeSummary, recordFlashcardPracticeResult } from "./practice_results.ts";

const { AGAIN, EASY, GOOD, TOO_EARLY } = RepetitionScore;

test("a study session hears once of each card, by its last answer", () => {
  const appendActivity = vi.fn();
  const awardXP = vi.fn();
  let session: { id: string; knowledgeBaseId: string } | undefined = { id: "one", knowledgeBaseId: "kb" };
  provide(studySession, { current: () => session, appendActivity, awardXP, awardXPFromAnswer: async () => {} });
  const answer = (cardId: string, score: RepetitionScore) => recordFlashcardPracticeResult(cardId, score);
  answer("a", GOOD);
  answer("a", AGAIN);
  answer("b", EASY);
  answer("c", TOO_EARLY);
  flushFlashcardPracticeSummary({ deckName: "Biology", deckId: "deck" });
  // The flush before this one emptied the results, so this one adds no line and its early stop
  // shows nowhere.
  flushFlashcardPracticeSummary({ deckName: "Biology", deckId: "deck", stoppedEarly: true });
  const line = "Biology: practiced 2 flashcards, 1 remembered.";
  expect(appendActivity.mock.calls).toEqual([[line, { kind: "flashcards", zibId: "deck" }]]);
  // One point each for a and b: the second answer to a earns none, and TOO_EARLY doesn't count as
  // a grade.
  expect(awardXP).toHaveBeenCalledTimes(2);

  answer("a", GOOD);
  // The flush above emptied the results, so a has just earned a third point. The new session id
  // then discards that answer before it can be summed up.
  session = { id: "two", knowledgeBaseId: "kb" };
  flushFlashcardPracticeSummary({});
  session = undefined;
  answer("a", GOOD);
  flushFlashcardPracticeSummary({});
  expect([appendActivity.mock.calls.length, awardXP.mock.calls.length]).toEqual([1, 3]);
});

test("without a study session the first answer to a card earns its point once a day", () => {
  const awardXPFromAnswer = vi.fn(async () => {});
  provide(studySession, { current: () => undefined, appendActivity() {}, awardXP() {}, awardXPFromAnswer });
  const answerAll = () => {
    for (const score of [TOO_EARLY, AGAIN, GOOD]) recordFlashcardPracticeResult("other", score);
  };
  answerAll();
  answerAll();
  expect(awardXPFromAnswer).toHaveBeenCalledTimes(1);
  // A day later the key of the rewarded cards differs, so the same card can earn again.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + ONE_DAY_MS);
  answerAll();
  expect(awardXPFromAnswer).toHaveBeenCalledTimes(2);
});
