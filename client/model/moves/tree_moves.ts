import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { toasts } from "../needs.ts";
import { FIRST_ORDER_KEY, fractionalPositionsForInsert, type Sibling } from "../order_keys.ts";
import { rescueFromRemoved } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface SetParentOptions {
  allowMovePowerup?: boolean;
  allowAttachToPortal?: boolean;
  /** Moved along, to the places behind this Zib. */
  extraFollowingSiblings?: ZibObject[];
}

/** Changes of a Zib's place in the tree. */
export interface TreeMoves {
  /**
   * Puts the Zib below a new parent, or at the top level without one. The position counts all children; any number
   * beyond them means the end. A move that makes no sense is refused with a message and writes nothing: whoever builds on
   * it reads `parent` afterwards.
   */
  setParent(newParent: ZibObject | null | undefined, position?: number, options?: SetParentOptions): Promise<void>;
  /** The children in order with their order keys. The id of one that nobody has looked at since the start is empty. */
  getChildrenWithFractionalIndices(): Sibling[];
  /** The same with all ids, for insertions: those may have to give new keys to some. */
  getChildrenWithFractionalIndicesAsync(): Promise<Sibling[]>;
  /** Nothing for a top-level Zib. */
  positionAmongSiblings(): number | undefined;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends TreeMoves {}
}

const { PARENT, PARENT_FRACTIONAL_INDEX, SEARCH_PORTAL_ORDER } = ZibFieldKeys;

defineZibMethods<TreeMoves>(
  { write: ["setParent"] },
  {
    async setParent(newParent, position = Number.POSITIVE_INFINITY, options = {}) {
      const moved = [this, ...(options.extraFollowingSiblings ?? [])];
      const answers = moved.filter((zib) => zib.getIsCardItem() && zib.parent !== newParent?._id);
      const lostCards = await Promise.all(answers.map((answer) => answer.parentZibAsync()));
      const hidden = newParent ? [] : moved.filter((zib) => zib.getHasAncestorWithPrivatePowerup());
      // Two moves at once could put Zibs below each other, where nobody finds them again.
      const hasMoved = await withLock(`setParent:${this.owner}`, async () => {
        const isAllowed = await canMoveTo(newParent, moved, options);
        if (isAllowed) await placeBelow(newParent, moved, position);
        return isAllowed;
      });
      if (!hasMoved) return;
      // At the top level nothing above them says so any longer, and they may still be seen in a private document, through a portal.
      for (const zib of hidden) if (!zib.getDirectlyHasPrivatePowerup()) await zib.setIsPrivate(true);
      for (const zib of new Set(lostCards)) if (zib) await cardUpkeep().ensureCardsExistForZib(zib);
    },
    getChildrenWithFractionalIndices() {
      const numberId = this[X_NUMBER_ID];
      if (!numberId) return [];
      const siblings = this.getTinyGraph().getChildrenWithFractionalIndices(numberId);
      return siblings.map(({ i, f }) => ({ i, f: f ?? FIRST_ORDER_KEY }));
    },
    async getChildrenWithFractionalIndicesAsync() {
      const children = this.getChildrenWithFractionalIndices();
      if (children.every(({ i }) => i)) return children;
      await this.getTinyGraph().getUnsortedChildrenAsync(this[X_NUMBER_ID]!);
      return this.getChildrenWithFractionalIndices();
    },
    positionAmongSiblings() {
      const numberId = this[X_NUMBER_ID];
      return numberId && this.parent ? this.parentZib()?.indexOfChild(numberId) : undefined;
    },
  },
);

async function placeBelow(
  newParent: ZibObject | null | undefined,
  moved: readonly ZibObject[],
  position: number,
): Promise<void> {
  if (!newParent) {
    await Promise.all(moved.map((zib) => zib.update({ [PARENT]: null })));
    return;
  }
  const [first, ...more] = moved.map((zib) => zib._id);
  const siblings = await newParent.getChildrenWithFractionalIndicesAsync();
  const keys = fractionalPositionsForInsert(first!, siblings, position, more);
  const collection = getZibCollection(newParent.owner);
  await Promise.all(
    keys.map(async ([id, key]) => {
      const zib = await collection.findOneAsync(id);
      await zib?.update({ [PARENT]: newParent._id, [PARENT_FRACTIONAL_INDEX]: key });
    }),
  );
  await rescueFromRemoved(newParent, moved);
}

/** Says why not, to the user or the log. */
export async function canMoveTo(
  newParent: ZibObject | null | undefined,
  moved: readonly ZibObject[],
  options: SetParentOptions = {},
): Promise<boolean> {
  if (newParent && !newParent[X_NUMBER_ID]) return refuse("Can't set parent to Zib with no number ID");
  for (const zib of moved) {
    if (newParent && zib._id === newParent._id) return refuse("error: Can't set zib as own parent");
    const staysThere = (zib.parent ?? undefined) === newParent?._id;
    if (zib.isPowerup() && !options.allowMovePowerup && !staysThere) {
      toasts().error(translate("You can't move a power-up bullet!"));
      return false;
    }
    if (await newParent?.isDescendantOfAsync(zib)) {
      toasts().warning(translate("You can't set a bullet as a descendant of itself."));
      return false;
    }
  }
  const order = newParent?.[SEARCH_PORTAL_ORDER];
  const isSorted = !!order && order !== SearchPortalOrder.UNSORTED;
  if (newParent?.type === ZibType.PORTAL && !options.allowAttachToPortal && !isSorted) {
    toasts().error(translate("Can't add a child to a portal; please message support if this keeps happening."));
    return refuse("Error: Cannot set a zib to be a child of a portal");
  }
  return true;
}

function refuse(reason: string): false {
  console.error(reason);
  return false;
}
