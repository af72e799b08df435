import type { Page } from "playwright-core";
import { reload } from "./reload.ts";

export const DAY_MS = 86_400_000;

/**
 * Lets a window believe that it is some days later, or earlier, and those that open after it. Their clocks run on, and their
 * timers are not touched. The page is loaded anew, as after a start on that day.
 */
export async function moveToDay(page: Page, days: number): Promise<void> {
  await page.context().addInitScript(shiftClock, days * DAY_MS);
  await reload(page);
}

/** In the window and its workers while they are in use, as when the computer wakes up or its clock is set. */
export async function setClockAhead(page: Page, milliseconds: number): Promise<void> {
  await page.evaluate(shiftClock, milliseconds);
  // One that is only about to start would not hear of it.
  await page.evaluate("heavyWorkerIsStartedFlag.waitUntilTrue()");
  // The driver itself knows no shared workers.
  const browser = await page.context().browser()!.newBrowserCDPSession();
  const { targetInfos } = await browser.send("Target.getTargets");
  for (const { targetId } of targetInfos.filter(({ type }) => type === "shared_worker")) {
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: false });
    // Events come, too.
    const answered = new Promise<{ result?: { exceptionDetails?: object } }>((resolve) => {
      browser.on("Target.receivedMessageFromTarget", (event) => {
        const message = JSON.parse(event.message);
        if (event.sessionId === sessionId && message.id === 1) resolve(message);
      });
    });
    const params = { expression: `(${shiftClock})(${milliseconds})` };
    const message = JSON.stringify({ id: 1, method: "Runtime.evaluate", params });
    await browser.send("Target.sendMessageToTarget", { sessionId, message });
    const answer = await answered;
    if (!answer.result || answer.result.exceptionDetails)
      throw new Error(`The clock stands still: ${JSON.stringify(answer)}`);
  }
  await browser.detach();
}

/** The application reads the time through a class that forwards to whatever stands in the place of `Date`. */
function shiftClock(offset: number): void {
  const scope = globalThis as unknown as { Date: DateConstructor; platformDate?: DateConstructor };
  scope.platformDate ??= scope.Date;
  const PlatformDate = scope.platformDate;
  scope.Date = class extends PlatformDate {
    constructor(...parts: []) {
      super(...((parts.length > 0 ? parts : [PlatformDate.now() + offset]) as []));
    }

    static override now(): number {
      return PlatformDate.now() + offset;
    }
  } as DateConstructor;
}
