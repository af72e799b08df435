import type { DrawingItemDiffs } from "#client/model/payloads/drawing_saves.ts";
import { saveLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import { changePicture, type Picture, pictureAt, placeOfPicture } from "#client/model/payloads/pictures.ts";
import { clozeOrderForImageElement } from "#client/model/rich_text/clozes.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { DrawingItem } from "../items/drawing_item.ts";

/** Each cover is a card of its own, or one card asks for all of them in turn, or both. */
export type CoverOrder = "random" | "sequence" | "both";

/** The cards that the covers of a picture make, while it is being drawn on. */
export class PictureCards {
  /** Two covers may share a card. The last ones drawn are not written yet. */
  private readonly drawnIds: ReactiveVar<readonly string[]>;
  /** "both" cannot be told from "sequence" while there are no covers. */
  private readonly chosenOrder = new ReactiveVar<CoverOrder | undefined>(undefined, Object.is, "chosenOrder");
  /** They were off before "sequence" has turned off all. */
  private idsOff: readonly string[] = [];

  constructor(
    private readonly zib: ZibObject,
    private readonly imgId: string,
    covers: readonly DrawingItem[],
  ) {
    this.drawnIds = new ReactiveVar(clozeIdsOf(covers), Object.is, "drawnClozeIds");
  }

  noteDrawn(items: readonly DrawingItem[]): void {
    this.drawnIds.set(clozeIdsOf(items));
  }

  /** Reactive. */
  get hasCovers(): boolean {
    return this.drawnIds.get().length > 0;
  }

  /** Reactive. */
  get count(): number {
    const zib = this.zib.reactOnUpdates() ?? this.zib;
    const ids = this.drawnIds.get();
    const { order } = this;
    const numOfAll = order === "random" ? 0 : Math.min(1, ids.length);
    return numOfAll + (order === "sequence" ? 0 : ids.filter((id) => zib.isClozeIdEnabled(id)).length);
  }

  /** "both" has no stored value: the picture is asked in order, and some of its covers have a card that is on. Reactive. */
  get order(): CoverOrder {
    const zib = this.zib.reactOnUpdates() ?? this.zib;
    const picture = pictureWithId(zib, this.imgId);
    if (!picture?.practiceInOrder) return "random";
    const ids = clozeOrderForImageElement(picture);
    const hasOwn = ids.length > 0 ? ids.some((id) => zib.isClozeIdEnabled(id)) : this.chosenOrder.get() === "both";
    return hasOwn ? "both" : "sequence";
  }

  /** Cards that were turned on or off one by one stay so where the order allows it. */
  async setOrder(order: CoverOrder): Promise<void> {
    this.chosenOrder.set(order);
    const { imgId, zib } = this;
    const place = placeOfPicture(zib, imgId);
    const picture = place && pictureAt(zib, place);
    if (!picture) return;
    const practiceInOrder = order !== "random";
    if (!!picture.practiceInOrder !== practiceInOrder) {
      const testInSequenceOrder = practiceInOrder ? "sequence" : "random";
      await changePicture(zib, place, (now) => ({
        practiceInOrder,
        ...(isRichTextImageItem(now) && { testInSequenceOrder }),
      }));
    }
    const ids = clozeOrderForImageElement(picture);
    const idsOn = ids.filter((id) => zib.isClozeIdEnabled(id));
    if (order === "sequence") {
      if (idsOn.length > 0) this.idsOff = ids.filter((id) => !idsOn.includes(id));
      for (const id of idsOn) await zib.setClozeIdEnabled(id, false);
    } else if (idsOn.length === 0) {
      for (const id of ids) if (!this.idsOff.includes(id)) await zib.setClozeIdEnabled(id, true);
    }
  }

  /** Writes what was drawn. Where only the picture as a whole is a card, new covers begin without one. */
  async write(changes: DrawingItemDiffs): Promise<void> {
    const { imgId, zib } = this;
    const picture = pictureWithId(zib, imgId);
    if (picture && this.order === "sequence") {
      const known = new Set(clozeOrderForImageElement(picture));
      const added = clozeIdsOf(changes.changedItems).filter((id) => !known.has(id));
      for (const id of added) await zib.setClozeIdEnabled(id, false);
    }
    await saveLinkedDrawing(zib, imgId, changes);
  }
}

const clozeIdsOf = (items: readonly Pick<DrawingItem, "occlusionCard">[]): readonly string[] => [
  ...new Set(items.flatMap(({ occlusionCard }) => occlusionCard?.cId ?? [])),
];

function pictureWithId(zib: ZibObject, imgId: string): Picture | undefined {
  const place = placeOfPicture(zib, imgId);
  return place && pictureAt(zib, place);
}
