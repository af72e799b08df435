import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

interface MoveCommandOptions {
  /** The outline in which the user gave the command. */
  sourcePortalId?: string;
  /** They go behind this one. */
  otherZibIds?: readonly string[];
  /** What the user wanted to do about them later is done. */
  finishesEditing?: boolean;
}

export interface MoveCommand {
  /**
   * To the end of another Zib, or to the top level. Where the user works the lines stay in sight, through a portal if need
   * be. Rows of a table are the instances of its tag, so what moves to that tag gets it. Answers whether they moved.
   */
  setParentMove(newParent: ZibObject | undefined, options?: MoveCommandOptions): Promise<boolean>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends MoveCommand {}
}

const { TIMES_MOVED_TO } = ZibFieldKeys;

defineZibMethods<MoveCommand>(
  {},
  {
    async setParentMove(newParent, { sourcePortalId, otherZibIds = [], finishesEditing } = {}) {
      const collection = getZibCollection(this.owner);
      const others = await collection.findManyAsync([...otherZibIds]);
      const source = await collection.findOneAsync(sourcePortalId);
      const hasMoved = await writeGuarantee(`setParentMove.${this._id}`, async () => {
        const moved = [this, ...others];
        const anchor = source && (await anchorIn(source, this));
        const ids = moved.map(({ _id }) => _id);
        const places = await (newParent ?? this).moveZibs(ids, newParent, Number.POSITIVE_INFINITY, {
          forceNewOrder: true,
        });
        if (places.size === 0) return false;
        if (newParent && (await isShownAsTable(newParent))) for (const zib of moved) await zib.addTypeParent(newParent);
        if (source) await keepInSight(source, anchor, moved);
        await this.update({ [TIMES_MOVED_TO]: (this[TIMES_MOVED_TO] ?? 0) + 1 });
        const finished = finishesEditing ? moved.filter((zib) => zib.isInEditLater()) : [];
        for (const zib of finished) await zib.setEditLater(false);
        return true;
      });
      // A portal cannot be shown in another one: the user goes with it.
      if (hasMoved && source && this.type === ZibType.PORTAL) await this.goToZib();
      return hasMoved;
    },
  },
);

interface Anchor {
  zibId?: string;
  /** The moved line was the first one below it. */
  isParent: boolean;
}

async function anchorIn(source: ZibObject, zib: ZibObject): Promise<Anchor> {
  const view = zib.portalContext(source._id);
  const around = [source, await zib.parentZibAsync()];
  await Promise.all(around.map((each) => each?.portalContext(source._id).visibleChildrenZibAsync()));
  const before = view.visibleSiblingZib()[view.positionAmongstVisibleSiblings() - 1];
  return before ? { zibId: before._id, isParent: false } : { zibId: zib.parent ?? undefined, isParent: !!zib.parent };
}

async function keepInSight(source: ZibObject, anchor: Anchor | undefined, moved: readonly ZibObject[]): Promise<void> {
  const options = { addAsChildOfSourceId: anchor?.isParent };
  let shownIn: ZibObject | undefined;
  for (const zib of moved) {
    if (zib.type === ZibType.PORTAL || zib._id === source._id) continue;
    if (shownIn && shownIn !== source) {
      await zib.addToPortal(shownIn._id, { position: Number.POSITIVE_INFINITY, placeAmongItems: true });
    } else shownIn = await source.makeVisibleInDocumentOrCreatePortal(anchor?.zibId, zib, 1, options);
  }
}

async function isShownAsTable(tag: ZibObject): Promise<boolean> {
  return (await tag.allSearchPortalsDisplayingThisTag()).some((portal) => portal.isTableView());
}
