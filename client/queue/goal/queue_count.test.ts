import { afterEach, beforeEach, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import type { HeavyFunction } from "#client/storage/worker/needs.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  await closeModels();
  await server.stop();
});

test("cards that come while all are being counted are neither forgotten nor counted twice", async () => {
  const { createZib } = await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  const { countTodaysCards } = await import("#client/cards/todays_cards.ts");
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { provideQueueCount, readQueueCount } = await import("./queue_count.ts");
  const { browserFocusEvents } = await import("#client/runtime/window/browser_focus.ts");
  const answers: (() => void)[] = [];
  const countSlowly: HeavyFunction = async (knowledgeBaseId: string) => {
    const count = await countTodaysCards(knowledgeBaseId);
    await new Promise<void>((resolve) => answers.push(resolve));
    return count;
  };
  provideCards();
  provide(heavyFunctionModules, { numActionItemsInQueueSlowAsync: async () => countSlowly });
  setCurrentKnowledgeBaseId("userA");
  provideQueueCount();
  const due = () => readQueueCount().due;
  const writeCard = async (key: string, value: string) =>
    (await createZib("userA", { key: [key], value: [value] })).ensureCardsExistForZib();
  const until = (read: () => number, value: number) => expect.poll(read).toBe(value);

  // Nobody is told that nothing is due before it is known.
  expect(readQueueCount()).toMatchObject({ due: 0, isCounted: false });
  await until(() => answers.length, 1);
  answers[0]!();
  await writeCard("France", "Paris");
  await until(due, 1);
  expect(readQueueCount().isCounted).toBe(true);
  browserFocusEvents.gained.dispatchEvent();
  await until(() => answers.length, 2);
  await writeCard("Italy", "Rome");
  await until(due, 2);
  answers[1]!();
  await until(() => answers.length, 3);
  expect(due()).toBe(2);
});

test("whoever asks the heavy worker learns what is left to do, and how much of it is being studied", async () => {
  const { createZib, flush } = await openModel(server);
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  provideCards();
  const { getQueueIndicatorDataAsync } = await import("./queue_goal.ts");
  for (const [key, status] of [["France"], ["Italy", DeckStatus.Active]] as const) {
    const zib = await createZib("userA", { key: [key], value: ["capital"] });
    if (status) await zib.setDeckStatus(status);
    await zib.ensureCardsExistForZib();
  }
  await flush();
  const data = await getQueueIndicatorDataAsync("userA");
  expect(data).toEqual({ displayCount: 2, remainingToDailyTarget: 2, numActivePhaseCardsInQueue: 1 });
});
