/*
 * Checks the record that tutorCardOf makes of a card, and the text that contextOfCard makes for
 * the chat. A real StandardQueueCard is opened over a small outline, with a hand-made queue that
 * notes the submitted scores. The tests act on the card and then build the record anew, because
 * its fields don't follow later changes.
 */
import { expect, test } from "vitest";
import type { Card } from "#client/cards/card/card_object.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { provide } from "#libs/shared/service.ts";
import type { CardInQueue } from "../card/spaced_repetition_base.ts";
import { StandardQueueCard } from "../card/standard_queue_card.ts";
import { queueTutor } from "../needs.ts";
import { contextOfCard } from "./card_context.ts";
import { tutorCardOf } from "./tutor_card.ts";

async function openCard(value: RichText = ["Paris"]) {
  const zib = await openOutline("Capital of France\nDiary", { "Capital of France": { value } });
  const item = { cardId: "c", cardType: "f", q: zib("Capital of France"), card: { history: [] } as unknown as Card };
  const graded: unknown[] = [];
  const queue = {
    currentCard: item,
    answers: { submit: (_: unknown, { score }: { score: number }) => graded.push(score) },
    // Once answered, the card is no longer the queue's current one, whichever way it leaves.
    moveCurrentCardToBackOfQueue: () => (queue.currentCard = undefined!),
    removeCurrentCardFromQueue: () => (queue.currentCard = undefined!),
  };
  const card = new StandardQueueCard({ item, queue, props: {} } as unknown as CardInQueue);
  return { card, graded, zib };
}

test("a tutor sees what is asked and answered, and grades once, unless the user was faster", async () => {
  const { card, graded } = await openCard();
  expect(tutorCardOf(card)).toMatchObject({ question: "Capital of France", answer: "Paris", revealed: false });
  // Before the answer is shown there is no rating, even for a given word.
  expect(tutorCardOf(card).rate("good")).toBeUndefined();
  const sounds: string[] = [];
  provide(queueTutor, { ...queueTutor(), playSound: (sound) => sounds.push(sound) });
  // The comparison ignores the capital in "Paris". It also leaves the answer revealed, which the
  // ratings below need, and the sound is played because the answer was spoken.
  tutorCardOf(card).gradeOffline(["paris"], { wasSpoken: true });
  const { rate, studentAnswer } = tutorCardOf(card);
  expect([studentAnswer, sounds]).toEqual(["paris", ["correct"]]);
  // Both ratings exist before either is applied. Without a word, the second takes the grade that
  // the card proposes, here GOOD.
  const [first, second] = [rate("hard"), rate()];
  if (typeof first !== "object" || typeof second !== "object") throw new Error("no rating");
  expect([first.word, second.word]).toEqual(["Almost.", "Got it."]);
  second.apply();
  // The card has been answered by now, so HARD never reaches the queue.
  first.apply();
  expect(graded).toEqual([RepetitionScore.GOOD]);
});

test("a private note that an answer names stays private", async () => {
  const { card, zib } = await openCard(["as in ", { i: RichTextElementKind.ZIB, _id: "Diary" }]);
  expect(contextOfCard(card).text).toContain("Diary");
  expect(tutorCardOf(card).isAnswerShared).toBe(true);
  const isPrivate = { [BuiltInPowerupCode.SuperPrivate]: { v: true } };
  // Only the referenced note becomes private, not the card's own. Its name disappears from the
  // answer, which then ends after "as in".
  await zib("Diary").update({ [ZibFieldKeys.APPLIED_POWERUPS]: isPrivate });
  expect(contextOfCard(card).text).toMatch(/BACK OF CARD:\nas in\n/);
  expect(tutorCardOf(card).isAnswerShared).toBe(false);
  // So does what was typed for it.
  card.checkTypedAnswer(["as in a Diary"], { isOffline: true });
  // Both places are searched because the typed text is carried by the chat's context as well as by
  // the record's result.
  expect(JSON.stringify([contextOfCard(card).text, tutorCardOf(card).result])).not.toContain("Diary");
});

test("the tutor's small form reads the side that is shown", async () => {
  const { card } = await openCard();
  const heard: string[] = [];
  const takeBack = provide(readingAloud, { ...readingAloud(), read: ({ texts }) => heard.push(...texts) });
  tutorCardOf(card).readAloud?.();
  card.handleRevealAnswer();
  tutorCardOf(card).readAloud?.();
  // Comes before the expectation, so the real service is back even if that fails.
  takeBack();
  expect(heard).toEqual(["Capital of France", "Paris"]);
});
