import { captureException } from "#client/diagnostics/error_reporter.ts";
import { clozeIdsOfZib } from "#client/model/payloads/cover_clozes.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CardItem } from "../../queue_items.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import { isOcclusionCard } from "../providers/spoilers.ts";

/** What can be done with a card besides answering it. What takes it out of practice takes it out of the queue at once. */

const { DISABLED_CLOZE_IDS, FORGET } = ZibFieldKeys;

export function toggleCurrentCardPractice(item: CardItem, queue: QueueController): Promise<void> {
  const { cardType, q } = item;
  return takeOutOfPractice(item, queue, {
    message: disabledText(item),
    write: () => q.setEnableCardType(cardType, false),
    undo: () => q.setEnableCardType(cardType, true),
  });
}

/** All cards of the note. The undo brings back the clozes that were on before, not all. */
export function setCurrentZibForget(item: CardItem, queue: QueueController): Promise<void> {
  const { q } = item;
  const disabledBefore = q[DISABLED_CLOZE_IDS] ?? null;
  const clozeIds = clozeIdsOfZib(q);
  return takeOutOfPractice(item, queue, {
    message: translate("This line is no longer practiced."),
    write: () => q.update({ [FORGET]: true, ...(clozeIds.length > 0 && { [DISABLED_CLOZE_IDS]: clozeIds }) }),
    undo: () => q.update({ [FORGET]: false, [DISABLED_CLOZE_IDS]: disabledBefore }),
  });
}

/** By card. The way back takes the mark away with its message, also for who only wants to see the card before. */
export const laterMessagesTakenBack = new Map<string, RichText>();

/** The note refuses when it is a whole document, and says so. Marked once more, it has the message that it had. */
export async function tagAsEditLater(
  item: CardItem,
  queue: QueueController,
  message = laterMessagesTakenBack.get(item.cardId),
): Promise<void> {
  const { q } = item;
  if (!(await q.setEditLater(true))) return;
  laterMessagesTakenBack.delete(item.cardId);
  await takeOutOfPractice(item, queue, {
    message: translate("Marked “Edit Later”. It is not practiced until that mark is removed."),
    async write() {
      if (!message) return;
      await q.setPowerupProperty(BuiltInPowerupCode.EditLater, PowerupSlotCodes.EditLater.Message, message);
      void recordUsage(Trackables.ZibEditLaterMessage);
    },
    undo() {
      if (message) laterMessagesTakenBack.set(item.cardId, message);
      return q.setEditLater(false);
    },
  });
}

/** The note asks first. */
export async function disableDescendantCards(item: CardItem, queue: QueueController): Promise<void> {
  const document = item.q.ancestorThatIsADocument();
  // They begin to leave as soon as it is written.
  const others = queue.allCardsInQueue().filter(({ cardId }) => cardId !== item.cardId);
  const disabledIds = new Set((await document?.toggleDisableDescendantCards())?.map(({ _id }) => _id));
  if (!document || disabledIds.size === 0) return;
  await takeOutOfPractice(item, queue, {
    message: translate("This document is no longer practiced."),
    others: others.filter(({ q }) => disabledIds.has(q._id)),
    write: async () => {},
    undo: () => document.removePowerupByCode(BuiltInPowerupCode.DisableCards),
  });
}

export async function practiceBackwardsToo({ q }: CardItem): Promise<void> {
  const { entireZibIsEnabled } = await q.setEnableCardType(BACKWARD_CARD_TYPE, true);
  if (entireZibIsEnabled) toast.info(translate("Enabled backward card"));
}

export interface Disabling {
  message: string;
  /** Other cards that go with it, and come back with it. */
  others?: readonly CardItem[];
  write(): Promise<unknown>;
  undo(): Promise<unknown>;
}

export async function takeOutOfPractice(item: CardItem, queue: QueueController, disabling: Disabling): Promise<void> {
  const id = "card-disabled";
  const written = disabling.write();
  const undo = async () => {
    toast.dismiss(id);
    await written;
    await disabling.undo();
    await item.q.ensureCardsExistForZib();
  };
  const previous = queue.removeDisabledCard(item, undo, disabling.others);
  try {
    await written;
  } catch (error) {
    captureException(error);
    toast.error(translate("This could not be saved. The card will come again."), { id });
    return;
  }
  // Other cards of the note may have gone with it.
  queue.queueLoader.removeDoneCards(new Set((await item.q.getCards({ includeDisabled: true })).map(({ _id }) => _id)));
  toast.info(disabling.message, {
    id,
    action: { label: translate("Undo"), run: () => queue.backHistory.back(previous) },
  });
}

function disabledText({ cardType, q }: CardItem): string {
  if (cardType === FORWARD_CARD_TYPE) return translate("Disabled forward card");
  if (cardType === BACKWARD_CARD_TYPE) return translate("Disabled backward card");
  if (isOcclusionCard(q, cardType)) return translate("Disabled current image occlusion card");
  return translate("Disabled current cloze card");
}
