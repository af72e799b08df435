/*
 * Words a number of cards or days for display, with a text of its own for exactly one.
 */
import { translate } from "#client/runtime/translate.ts";

export function formatRoundedCardCount(cards: number): string {
  // Rounded before the comparison, so that 1.4 reads as "1 card".
  const count = Math.round(cards);
  return count === 1 ? translate("1 card") : translate("{{count, number}} cards", { count });
}

export function formatDayCount(count: number): string {
  return count === 1 ? translate("1 day") : translate("{{count, number}} days", { count });
}
