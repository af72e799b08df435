/*
 * Runs prepareOnboardingRedirects against a real test server, with stored settings that describe
 * how long a user was away, when they were greeted before and how many cards they made.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openStorage } from "#client/storage/documents/test_storage.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

/**
 * The extra second puts the moment just past the full number of days.
 */
const daysAgo = (days: number) => Date.now() - days * 86_400_000 - 1000;

test("who was away for more than sixty days is greeted once, and taught again unless cards were a habit", async () => {
  await openStorage(server);
  const { prepareOnboardingRedirects } = await import("./prepare_onboarding.ts");
  const { onboardingSettings: settings } = await import("./onboarding_state.ts");
  const { getStoredUsageDataItem } = await import("#client/settings/usage/record_usage.ts");
  // The rows stand on both sides of each limit: 60 and 61 days away, 99 and 100 cards, a last
  // greeting 60 or 200 days ago.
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
    const go = vi.fn();
    await prepareOnboardingRedirects({ has: () => true, go });
    // The second call must change nothing: still one new date, and at most one call of go.
    await prepareOnboardingRedirects({ has: () => true, go });
    expect(settings.reActivationDates.get().length - greetedAgo.length).toBe(isGreeted ? 1 : 0);
    expect(go.mock.calls).toEqual(isTaught ? [["OnboardingSlides"]] : []);
  }
});
