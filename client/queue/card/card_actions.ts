import type { ShortcutActionId } from "#client/editor/commands/default_keys.ts";
import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  DisableFlashcardIcon,
  EditBoxIcon,
  InfoIcon,
  MarkAsEditLaterIcon,
  OpenInEditorIcon,
  PauseOutlineIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import type { CardItem } from "../queue_items.ts";

export interface CardAction {
  label: string;
  icon: Icon;
  key?: ShortcutActionId;
  run(): void;
}

interface PracticeOfCard {
  queue: QueueController;
  edit(): void;
}

const { DISABLED_CLOZE_IDS, FORGET } = ZibFieldKeys;

/** What can be done with the card on screen besides answering it. What takes it out of practice takes it out of the queue. */
export function cardActions(item: CardItem, { edit, queue }: PracticeOfCard): CardAction[] {
  const { q } = item;
  return [
    { label: translate("Edit"), icon: EditBoxIcon, key: "QueueEditNow", run: edit },
    {
      label: translate("Edit later"),
      icon: MarkAsEditLaterIcon,
      key: "QueueEditLater",
      run: () => void editLater(item, queue),
    },
    {
      label: translate("Open in its document"),
      icon: OpenInEditorIcon,
      key: "QueueGoToZib",
      run: () => void q.goToZib(),
    },
    { label: translate("Information"), icon: InfoIcon, key: "QueueViewMetadata", run: () => q.viewZibMetadata() },
    {
      label: translate("Don't practise this card"),
      icon: DisableFlashcardIcon,
      key: "QueuePractice",
      run: () => void disableCard(item, queue),
    },
    {
      label: translate("Don't practise this line"),
      icon: PauseOutlineIcon,
      run: () => void stopPracticeOfZib(item, queue),
    },
  ];
}

async function editLater(item: CardItem, queue: QueueController): Promise<void> {
  if (!(await item.q.setEditLater(true))) return;
  queue.removeCard(item);
  toast.info(translate("Marked for later. It is practised again once it is edited."), {
    action: { label: translate("Undo"), run: () => void item.q.setEditLater(false) },
  });
}

async function disableCard(item: CardItem, queue: QueueController): Promise<void> {
  const { cardType, q } = item;
  queue.removeCard(item);
  await q.setEnableCardType(cardType, false);
  toast.info(disabledText(cardType), {
    action: { label: translate("Undo"), run: () => void q.setEnableCardType(cardType, true) },
  });
}

function disabledText(cardType: string): string {
  if (cardType === FORWARD_CARD_TYPE) return translate("Disabled forward card");
  return cardType === BACKWARD_CARD_TYPE
    ? translate("Disabled backward card")
    : translate("Disabled current cloze card");
}

/** The undo brings back the clozes that were on before, not all. */
async function stopPracticeOfZib(item: CardItem, queue: QueueController): Promise<void> {
  const { q } = item;
  const disabledBefore = q[DISABLED_CLOZE_IDS] ?? null;
  const clozeIds = clozeIdentifiersInText(q.getText());
  queue.removeCard(item);
  await q.update({ [FORGET]: true, ...(clozeIds.length > 0 && { [DISABLED_CLOZE_IDS]: clozeIds }) });
  toast.info(translate("This line is no longer practised."), {
    action: {
      label: translate("Undo"),
      run: () => void q.update({ [FORGET]: false, [DISABLED_CLOZE_IDS]: disabledBefore }),
    },
  });
}
