/*
 * Marks child lines as the answer of their parent's card and keeps the marked ones in one block at
 * the top. Being a card item is nothing but having the MultiLineCard powerup; the order of the
 * lines and the parent's value are brought into step with it. setIsCardItem runs in a fixed order:
 * move the parent's value into a child, change the powerup, move the line, then have the parent's
 * cards ensured. Reading an answer follows the same rule, with marked children taking precedence
 * over the value.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { openLines } from "../lines/needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { cardUpkeep } from "./needs.ts";

/** A multi-line card asks for the lines below it: its card items. They stand together above the other lines there. */
export interface CardItems {
  getIsCardItem(): boolean;
  /** The parent's value, if it has one, becomes the first card item. */
  setIsCardItem(isCardItem: boolean, options?: { dontAllowMoveZib?: boolean }): Promise<void>;
  /** The answer of a card: its card items, or else its value. */
  getValueOrChildrenCardItemsAsText(): string | undefined;
  getMultilineCardItemHint(): string | undefined;

  /** Shown with the card, but not asked for. */
  getIsExtraCardDetail(): boolean;
  setIsExtraCardDetail(isDetail: boolean): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends CardItems {}
}

const { ExtraCardDetail, MultiLineCard } = BuiltInPowerupCode;
const { CARD_HINT_BACK, CARD_HINT_FRONT, MULTILINE_CARD_HINT } = RichTextMark;

defineZibMethods<CardItems>(
  { write: ["setIsCardItem", "setIsExtraCardDetail"] },
  {
    getIsCardItem() {
      return this.hasPowerup(MultiLineCard);
    },
    async setIsCardItem(isCardItem, { dontAllowMoveZib } = {}) {
      if (isCardItem === this.getIsCardItem()) return;
      const parent = await this.parentZibAsync();
      // Read before the powerup changes, because the branch below needs to know what the line was
      // until now.
      const wasOption = this.getIsMultiChoiceCardItem();
      if (isCardItem) {
        if (parent) await makeValueAnItem(parent);
        await this.addPowerupByCode(MultiLineCard);
      } else {
        await this.removePowerupByCode(MultiLineCard);
        // When the last card item goes, the parent stops being a multiple-choice card. This only
        // matters if the line was an option.
        if (wasOption && !parent?.anyChildHasPowerup(MultiLineCard)) await parent?.setIsMultiChoiceCard(false);
      }
      if (!parent) return;
      if (!dontAllowMoveZib) await keepItemsTogether(this, parent);
      // Comes last, so that the cards are worked out from the final marks and order.
      await cardUpkeep().ensureCardsExistForZib(parent);
    },
    getValueOrChildrenCardItemsAsText() {
      const toText = (text: RichText | null | undefined) =>
        RichTextStore.toStringWithoutMedia(text, { knowledgeBaseId: this.owner });
      // One marked child is enough for the value to be ignored. Items "a" and "b" give "a, b";
      // without items and without a value the result is undefined, not an empty string.
      if (!this.anyChildHasPowerup(MultiLineCard)) return this.value ? toText(this.value) : undefined;
      const items = this.childrenZibLazy().filter((child) => child.getIsCardItem());
      return items
        .map((item) => toText(item.key))
        .join(", ")
        .trim();
    },
    getMultilineCardItemHint() {
      const texts = this.getText().filter(RichTextStore.isRichTextTextItem);
      return texts.find((text) => text[MULTILINE_CARD_HINT])?.text;
    },

    getIsExtraCardDetail() {
      return this.hasPowerup(ExtraCardDetail);
    },
    async setIsExtraCardDetail(isDetail) {
      if (isDetail !== this.getIsExtraCardDetail()) await this.togglePowerup(ExtraCardDetail);
    },
  },
);

/** Hints are no answer. */
export function hasAnswer(value: RichText): boolean {
  const isHint = (item: RichText[number]) =>
    RichTextStore.isRichTextTextItem(item) &&
    !!(item[CARD_HINT_FRONT] || item[CARD_HINT_BACK] || item[MULTILINE_CARD_HINT]);
  // Text of blanks alone is no answer. An item for which textOfItem gives undefined does count, as
  // undefined differs from "". An empty value gives false.
  return value.some((item) => !isHint(item) && RichTextStore.textOfItem(item)?.trim() !== "");
}

/** A card has its answer in one place. A value of hints alone stays. */
async function makeValueAnItem(parent: ZibObject): Promise<void> {
  const value = parent.value ?? [];
  if (!hasAnswer(value)) return;
  await writeGuarantee("setIsCardItem remove backside", async () => {
    // The child is created before the parent is rewritten, so at no step is the answer in neither
    // place. Position 0 puts it above the lines already there.
    const item = await createChildZib(parent, { key: RichTextStore.trim(value) }, 0);
    await item.addPowerupByCode(MultiLineCard);
    // Returns the key without a value, which removes the value from the parent.
    await openLines().rewrite(parent, ({ key }) => ({ key }));
    await (await import("../payloads/copied_drawings.ts")).keepCopiedDrawings(item);
    // The parent's cards go over to the new item, since that is where their answer now stands.
    await cardUpkeep().moveCards(parent, item);
  });
}

async function keepItemsTogether(zib: ZibObject, parent: ZibObject): Promise<void> {
  const children = await parent.childrenZibAsync();
  // For the first line the index is -1, which gives undefined; that case is handled two lines
  // below.
  const before = children[children.findIndex(({ _id }) => _id === zib._id) - 1];
  const isItem = zib.getIsCardItem();
  // Only the line directly above is compared. The first line is in place if it is an item; if it
  // isn't, the search below decides whether items follow it.
  const isInPlace = before ? before.getIsCardItem() === isItem : isItem;
  if (isInPlace) return;
  // The position counts the line itself as still in the list. If a stops being an item in a, b*,
  // c, the last item has index 1 and a goes to 2, which gives b*, a, c.
  const lastItem = children.findLastIndex((child) => child._id !== zib._id && child.getIsCardItem());
  // Without other items -1 + 1 gives 0, so a new item goes to the top, while a line that is no
  // item stays where it is.
  if (isItem || lastItem >= 0) await zib.setParent(parent, lastItem + 1);
}
