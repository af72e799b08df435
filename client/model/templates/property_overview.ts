import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { KeyedDependencies } from "#client/runtime/signals/keyed_dependencies.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { propertiesChanged } from "../zib/zib_events.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface SlotsFromTemplatesInfo {
  /** Properties of the Zib's tags that it has no value for. */
  missingSlots: ZibObject[];
  /** The Zib's values of properties that its tags give it. */
  presentSlotsInstances: ZibObject[];
  /** Those of properties that none of its tags gives it any more. */
  slotsInstancesWithMissingTypeParents: ZibObject[];
}

export interface PropertyOverview {
  /** Worked out in the background, once until something about the properties changes. Empty until then. */
  slotsFromTemplatesInfoAsyncReactive(): SlotsFromTemplatesInfo;
  /** The missing ones of them. */
  potentialSlots(): ZibObject[];
  /** For changes that tell nobody of themselves. */
  invalidateSlotsFromTemplatesInfo(): void;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends PropertyOverview {}
}

type Ids = Record<keyof SlotsFromTemplatesInfo, string[]>;

/** Of the Zibs whose properties somebody looks at. */
const known = new Map<string, { zib: ZibObject; ids?: Ids }>();
const readers = new KeyedDependencies<string>((key) => known.delete(key));
const keyOf = (owner: string, zibId: string) => `${owner}.${zibId}`;

propertiesChanged.addListener(({ owner, zibId }) => {
  const changed = zibId ? [known.get(keyOf(owner, zibId))] : [...known.values()];
  for (const entry of changed) if (entry) workOut(entry.zib);
});

defineZibMethods<PropertyOverview>(
  {},
  {
    slotsFromTemplatesInfoAsyncReactive() {
      const key = keyOf(this.owner, this._id);
      readers.depend(key);
      if (Tracker.active && !known.has(key)) {
        known.set(key, { zib: this });
        workOut(this);
      }
      const ids = known.get(key)?.ids;
      const read = (list: string[] = []) =>
        getZibCollection(this.owner).findManyAsyncReactive(list, { fields: { [ZibFieldKeys.FIELD_LOCATION]: 1 } });
      return {
        missingSlots: read(ids?.missingSlots),
        presentSlotsInstances: read(ids?.presentSlotsInstances),
        slotsInstancesWithMissingTypeParents: read(ids?.slotsInstancesWithMissingTypeParents),
      };
    },
    potentialSlots() {
      return this.slotsFromTemplatesInfoAsyncReactive().missingSlots;
    },
    invalidateSlotsFromTemplatesInfo() {
      propertiesChanged.dispatchEvent({ owner: this.owner, zibId: this._id });
    },
  },
);

function workOut(zib: ZibObject): void {
  const key = keyOf(zib.owner, zib._id);
  Tracker.nonreactive(() => idsFor(zib))
    .then((ids) => {
      // Nobody may be looking any more.
      if (!known.has(key)) return;
      known.set(key, { zib, ids });
      readers.changed(key);
    })
    .catch((error) => failures().report(error, "property overview"));
}

async function idsFor(zib: ZibObject): Promise<Ids> {
  const tags = await zib.allTypeAncestorZibAsync();
  const given = new Set((await Promise.all(tags.map((tag) => tag.slotsOfThisTagAsync()))).flat());
  const children = await zib.childrenZibAsync();
  const slots = await Promise.all(children.map((child) => child.getSlotThisRepresentsAsync()));
  const idsWhere = (test: (slot: ZibObject) => boolean) =>
    children.filter((_, i) => slots[i] && test(slots[i])).map(({ _id }) => _id);
  return {
    missingSlots: (await zib.potentialSlotsAsync()).map(({ _id }) => _id),
    presentSlotsInstances: idsWhere((slot) => given.has(slot)),
    slotsInstancesWithMissingTypeParents: idsWhere((slot) => !given.has(slot)),
  };
}
