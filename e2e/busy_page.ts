import type { Page } from "playwright-core";

/** As on a computer that has much else to do: the page gets to very little for this long. */
export function keepBusy(page: Page, milliseconds: number): Promise<void> {
  return page.evaluate((milliseconds) => {
    const end = performance.now() + milliseconds;
    const timer = setInterval(() => {
      const next = performance.now() + 100;
      while (performance.now() < next);
      if (next > end) clearInterval(timer);
    });
  }, milliseconds);
}
