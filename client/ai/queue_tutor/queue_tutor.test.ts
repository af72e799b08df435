/*
 * Tests the card that practice shares with the tutor, and what the tutor is told about it. The
 * first test follows one reactive reader through several publishes, the second compares the
 * message before and after the answer is shown.
 */
import { expect, test } from "vitest";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { TutorCard } from "#client/ui/registries/tutor_card.ts";
import { getQueueTutorCard, publishQueueTutorCard } from "./queue_tutor.ts";
import { buildQueueTutorMessageContext, routeQueueReply } from "./tutor_message.ts";

test("the tutor wakes for what is seen of a card, and another queue takes nothing away", () => {
  // Owners are told apart by identity, so two empty objects will do.
  const [first, second] = [{}, {}];
  const seen: (string | undefined)[] = [];
  const card = { cardId: "a", question: "Where?", revealed: false } as TutorCard;
  const reading = Tracker.autorun(() => void seen.push(getQueueTutorCard()?.cardId), "test");
  const rate = () => {};
  publishQueueTutorCard(first, card);
  publishQueueTutorCard(first, { ...card, rate } as TutorCard);
  publishQueueTutorCard(second, undefined);
  // All three publishes come before this flush, so the reader runs again just once.
  Tracker.flush();
  expect(seen).toEqual([undefined, "a"]);
  // The newer function is there, though it came with an otherwise equal card.
  expect(getQueueTutorCard()).toMatchObject({ rate });
  publishQueueTutorCard(first, undefined);
  Tracker.flush();
  expect(seen).toEqual([undefined, "a", undefined]);
  reading.stop();
});

test("before the answer is shown the tutor gets neither what was typed nor its grade", () => {
  const card = { question: "Where?", answer: "There", studentAnswer: "Here" };
  const grading = { verdict: "mismatch" as const };
  const dataFor = (revealed: boolean) =>
    JSON.parse(/instructions\): (.*)$/.exec(buildQueueTutorMessageContext({ ...card, revealed }, grading))![1]!);
  expect(dataFor(false)).toEqual({ question: "Where?", answer: "There" });
  expect(dataFor(true)).toEqual({ ...card, grading });
  // The boundary belongs to the tutor: 0.6 goes there, 0.59 is still graded.
  expect([0.59, 0.6].map(routeQueueReply)).toEqual(["grade", "tutor"]);
});
