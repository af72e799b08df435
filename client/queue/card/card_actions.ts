/*
 * Lists what the user can do with the card on screen, and carries out the actions that change its
 * note. Two entries depend on the card: asking backwards and disabling its document. Marking for
 * later, disabling the card and disabling the line each take the card out of the queue and show a
 * toast, whose undo first restores the note and then brings the card back. Disabling a document
 * instead lets the queue drop the cards that are done.
 */
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  ArrowBothIcon,
  DisableFlashcardIcon,
  EditBoxIcon,
  EyeOpenIcon,
  FolderOneIcon,
  InfoIcon,
  ListIcon,
  MarkAsEditLaterIcon,
  MarkAsEditLaterWithMessageIcon,
  OpenInEditorIcon,
  PauseOutlineIcon,
  SkipForwardOutlineIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import type { CardItem } from "../queue_items.ts";

/**
 * One entry of the list. `key` is left out where no shortcut belongs to the action, and `run` may
 * be synchronous or return a promise.
 */
export interface CardAction {
  label: string;
  icon: Icon;
  key?: ShortcutActionId;
  run(): unknown;
}

/**
 * What the caller supplies: the queue that the actions change, and the steps that need its own
 * interface.
 */
interface PracticeOfCard {
  queue: QueueController;
  edit(): void;
  skip(): void;
  /** Resolves when the user is done with it. */
  viewAncestors(zib: ZibObject): Promise<void>;
  /** Resolves to nothing when the user writes none. */
  askForNote(): Promise<string | undefined>;
}

const { DISABLED_CLOZE_IDS, FORGET } = ZibFieldKeys;

/** What can be done with the card on screen besides answering it. What takes it out of practice takes it out of the queue. */
export function cardActions(
  item: CardItem,
  { askForNote, edit, queue, skip, viewAncestors }: PracticeOfCard,
): CardAction[] {
  const { q } = item;
  // Without such a document the last action is left out.
  const document = q.ancestorThatIsADocument();
  return [
    { label: translate("Skip"), icon: SkipForwardOutlineIcon, key: "QueueSkip", run: skip },
    { label: translate("Edit"), icon: EditBoxIcon, key: "QueueEditNow", run: edit },
    {
      label: translate("Edit later"),
      icon: MarkAsEditLaterIcon,
      key: "QueueEditLater",
      run: () => editLater(item, queue),
    },
    {
      label: translate("Edit later, with a note…"),
      icon: MarkAsEditLaterWithMessageIcon,
      key: "QueueEditLaterWithMessage",
      run: async () => {
        // Nothing or an empty note cancels: the card is neither marked nor taken out of the queue.
        const note = await askForNote();
        if (note) await editLater(item, queue, note);
      },
    },
    { label: translate("Open in its document"), icon: OpenInEditorIcon, key: "QueueGoToZib", run: () => q.goToZib() },
    {
      label: translate("Look at its document"),
      icon: EyeOpenIcon,
      key: "QueuePreview",
      run: () => q.goToZibInPopup(),
    },
    {
      label: translate("Where it stands…"),
      icon: ListIcon,
      key: "QueueViewAncestors",
      run: async () => {
        // The queue is checked only after the user is done there, so that changes made in the
        // meantime count.
        await viewAncestors(q);
        queue.removeDoneCards();
      },
    },
    { label: translate("Information"), icon: InfoIcon, key: "QueueViewMetadata", run: () => q.viewZibMetadata() },
    ...(item.cardType === FORWARD_CARD_TYPE && !q.isCardTypeEnabledAndZibEnabled(BACKWARD_CARD_TYPE)
      ? [
          {
            label: translate("Ask backwards too"),
            icon: ArrowBothIcon,
            key: "QueuePracticeBackwards" as const,
            // This adds a direction and leaves the present card in practice, so the queue is not
            // touched.
            run: async () => {
              await q.setEnableCardType(BACKWARD_CARD_TYPE, true);
              toast.info(translate("Enabled backward card"));
            },
          },
        ]
      : []),
    {
      label: translate("Don't practise this card"),
      icon: DisableFlashcardIcon,
      key: "QueuePractice",
      run: () => disableCard(item, queue),
    },
    {
      label: translate("Don't practise this line"),
      icon: PauseOutlineIcon,
      run: () => stopPracticeOfZib(item, queue),
    },
    ...(document
      ? [
          {
            label: translate("Don't practise this document…"),
            icon: FolderOneIcon,
            run: async () => {
              // Only a list with something in it makes the queue look for cards to drop.
              const disabled = await document.toggleDisableDescendantCards();
              if (disabled.length > 0) queue.removeDoneCards();
            },
          },
        ]
      : []),
  ];
}

async function editLater(item: CardItem, queue: QueueController, note?: string): Promise<void> {
  const { EditLater } = BuiltInPowerupCode;
  // If the mark is not set, everything else is skipped: the card stays in the queue, and no note
  // is written or toast shown.
  if (!(await item.q.setEditLater(true))) return;
  if (note) await item.q.setPowerupProperty(EditLater, PowerupSlotCodes.EditLater.Message, [note]);
  queue.removeCard(item);
  tellWithUndo(translate("Marked for later. It is practised again once it is edited."), item, queue, () =>
    item.q.setEditLater(false),
  );
}

async function disableCard(item: CardItem, queue: QueueController): Promise<void> {
  const { cardType, q } = item;
  // The card leaves the queue before the note is saved, so the user need not wait for the update.
  // `editLater` has to wait, since its mark may not be set.
  queue.removeCard(item);
  await q.setEnableCardType(cardType, false);
  tellWithUndo(disabledText(cardType), item, queue, () => q.setEnableCardType(cardType, true));
}

/**
 * A type that is neither forward nor backward is the id of a cloze.
 */
function disabledText(cardType: CardType): string {
  if (cardType === FORWARD_CARD_TYPE) return translate("Disabled forward card");
  if (cardType === BACKWARD_CARD_TYPE) return translate("Disabled backward card");
  return translate("Disabled current cloze card");
}

/** The undo brings back the clozes that were on before, not all. */
async function stopPracticeOfZib(item: CardItem, queue: QueueController): Promise<void> {
  const { q } = item;
  // Must be read before the update overwrites it. With clozes 1, 2 and 3 of which 2 was already
  // off, the update writes all three and the undo writes back only 2. `null` stands for a note
  // that had no such field.
  const disabledBefore = q[DISABLED_CLOZE_IDS] ?? null;
  const clozeIds = clozeIdentifiersInText(q.getText());
  queue.removeCard(item);
  // Without clozes the spread adds nothing, and the field of disabled ids stays as it was.
  await q.update({ [FORGET]: true, ...(clozeIds.length > 0 && { [DISABLED_CLOZE_IDS]: clozeIds }) });
  tellWithUndo(translate("This line is no longer practised."), item, queue, () =>
    q.update({ [FORGET]: false, [DISABLED_CLOZE_IDS]: disabledBefore }),
  );
}

function tellWithUndo(text: string, item: CardItem, queue: QueueController, undo: () => Promise<unknown>): void {
  // The card returns only after the undo has resolved, so the queue does not get it back while its
  // note is still out of practice. If the undo fails, the card stays out.
  const run = () => void undo().then(() => queue.bringBack(item));
  toast.info(text, { action: { label: translate("Undo"), run } });
}
