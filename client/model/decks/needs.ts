import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { ExamConfig, ExamSchedulerCollection, ExamSchedulerDate, RetrievabilityPeriodStartDate } = PowerupSlotCodes.Deck;

/** Plans practice towards exams. */
// Filled in client/cards/provide_cards.ts
export const examPlans = service<{
  removeExamDate(deck: ZibObject): Promise<void>;
  /** Called in the write that has restored the deck. */
  bringBack(deck: ZibObject): Promise<void>;
}>("examPlans", {
  async bringBack() {},
  async removeExamDate(deck) {
    for (const slot of [ExamConfig, ExamSchedulerCollection, ExamSchedulerDate, RetrievabilityPeriodStartDate]) {
      await deck.setPowerupProperty(BuiltInPowerupCode.Deck, slot, undefined);
    }
  },
});

/** Opens pages by the names of their routes. */
// Filled in client/start/page_services.ts
export const pages = service<{
  open(route: string, parameters: Record<string, unknown>, query?: Record<string, string>): void;
  /**
   * Another object each time the user goes somewhere or writes: what was asked for before a long wait no longer leads them away then.
   * It says that it is there, in a message with a button that opens it.
   */
  visit(): object;
}>("pages");
