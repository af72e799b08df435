/*
 * Runs `prepareOnboardingRedirects` on a test server for two questions: who is greeted after a
 * long absence, and for whom the first steps come due. Each case first writes the sign-in, the
 * settings and the notes that the code will read, then compares what it left behind. All tests
 * share the server and the `greet` mock, and load the tested module only after storage or model
 * has been opened.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { openStorage } from "#client/storage/documents/test_storage.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * The mocked module is wrapped in an arrow function, so `greet` is read only when a greeting
 * happens. Vitest moves `vi.mock` to the top, where this constant has no value yet.
 */
const greet = vi.fn();
vi.mock("#client/pages/landing/welcome_back.tsx", () => ({ showWelcomeBack: (teaches: boolean) => greet(teaches) }));

/**
 * One second more than full days, so that rounding down gives exactly `days`: 60 still counts as
 * recent, 61 no longer does.
 */
const daysAgo = (days: number) => Date.now() - days * 86_400_000 - 1000;

test("who was away for more than sixty days is greeted once, and taught again unless cards were a habit", async () => {
  await openStorage(server);
  const { prepareOnboardingRedirects } = await import("./prepare_onboarding.ts");
  const { onboardingSettings: settings } = await import("#client/pages/account/onboarding_state.ts");
  const { getStoredUsageDataItem } = await import("#client/settings/usage/record_usage.ts");
  const { SignInStore } = await import("#client/storage/backend/sign_in.ts");
  // An account from 1970 is older than the onboarding, so the function returns after the part
  // about the greeting and never looks for notes.
  SignInStore.set({ user: { _id: "userA", createdAt: new Date(0).toISOString() }, token: "t" });
  // The limits from both sides: 60 days away is recent, 61 is not; 99 cards are taught again, 100
  // are not. A greeting 200 days ago does not prevent another, but one 60 days ago does.
  const cases = [
    { away: 60, greetedAgo: [], cards: 0, isGreeted: false, isTaught: false },
    { away: 61, greetedAgo: [], cards: 99, isGreeted: true, isTaught: true },
    { away: 61, greetedAgo: [200], cards: 100, isGreeted: true, isTaught: false },
    { away: 61, greetedAgo: [60, 200], cards: 0, isGreeted: false, isTaught: false },
  ];
  for (const { away, greetedAgo, cards, isGreeted, isTaught } of cases) {
    await settings.lastActiveTime.set(daysAgo(away));
    await settings.reActivationDates.set(greetedAgo.map(daysAgo));
    await getStoredUsageDataItem("createCard").set({ count: cards });
    greet.mockClear();
    await prepareOnboardingRedirects({ has: () => true });
    // The second run must change nothing: the first has set the last activity to now and added
    // today's greeting, so the count grows by one and not by two.
    await prepareOnboardingRedirects({ has: () => true });
    expect(settings.reActivationDates.get().length - greetedAgo.length).toBe(isGreeted ? 1 : 0);
    expect(greet.mock.calls).toEqual(isGreeted ? [[isTaught]] : []);
  }
});

// The columns are the label, whether there is an account, the number of notes, the knowledge base
// shown, whether the first steps are due, and whether they are granted on request.
test.each([
  ["somebody alone", false, 0, "userA", false, true],
  ["a new account", true, 0, "userA", true, true],
  ["an account whose notes may be elsewhere", true, 0, "emptyOfThisComputer", false, false],
  ["somebody alone with a note", false, 1, "userA", false, false],
  ["an account with a note", true, 1, "userA", false, false],
])(
  "the first steps come by themselves for new accounts only, and when asked for while there are no notes: %s",
  async (...row) => {
    const [, hasAccount, notes, shownId, isDue, isWanted] = row;
    const { createZib } = await openModel(server);
    const { SignInStore } = await import("#client/storage/backend/sign_in.ts");
    const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
    const { areFirstStepsWanted, prepareOnboardingRedirects } = await import("./prepare_onboarding.ts");
    const { areFirstStepsOver, isOnboardingDue, onboardingSettings } = await import(
      "#client/pages/account/onboarding_state.ts"
    );
    SignInStore.set(
      hasAccount ? { user: { _id: "userA", createdAt: new Date().toISOString() }, token: "t" } : undefined,
    );
    setCurrentKnowledgeBaseId(shownId);
    // With true here the user would count as returning, and the function would end before the
    // first steps could become due.
    await onboardingSettings.isResurrectingUser.set(false);
    await onboardingSettings.lastActiveTime.set(hasAccount ? Date.now() : daysAgo(100));
    for (let i = 0; i < notes; i++) await (await createZib(undefined, { key: ["Cells"] })).setIsDocument(true);
    await prepareOnboardingRedirects({ has: () => true });
    // Without an account the function returns early, so nothing is due, though the steps may still
    // be granted on request. An account with a note gets the status "SKIPPED" instead.
    expect(isOnboardingDue()).toBe(isDue);
    // Their next knowledge base is empty.
    expect(areFirstStepsOver()).toBe(hasAccount && notes > 0);
    expect(await areFirstStepsWanted()).toBe(isWanted);
  },
);
