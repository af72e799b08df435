import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { askGraph, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** A Zib that was copied from a template follows it until the user changes the copy. */
export interface TemplateItems {
  /** The item of a template that this Zib was made from. The value of a property counts as made from the property. */
  getTemplateSourceId(): string | null;
  /** Call it after a change by the user. From then on the template leaves this Zib alone. */
  markTemplateInstanceAsChangedAfterCreation(): Promise<void>;
  /** From memory. */
  getDescendantTemplateInstancesMap(): TemplateInstances;
  getDescendantTemplateInstancesMapAsync(): Promise<TemplateInstances>;
}

export interface TemplateInstances {
  /** What stands below the Zib by the template item that it was made from. */
  templateInstanceMap: Map<string, ZibObject>;
  /** The values of properties below the Zib. */
  presentSlotsInstances: ZibObject[];
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends TemplateItems {}
}

const { TEMPLATE_ITEM_CHANGED_AFTER_CREATION, TEMPLATE_SOURCE_ID } = ZibFieldKeys;

defineZibMethods<TemplateItems>(
  {},
  {
    getTemplateSourceId() {
      return this[TEMPLATE_SOURCE_ID] ?? this.getSlotThisRepresentsId() ?? null;
    },
    async markTemplateInstanceAsChangedAfterCreation() {
      if (this[TEMPLATE_ITEM_CHANGED_AFTER_CREATION]) return;
      await this.getSlotThisRepresentsAsync();
      if (this.getTemplateSourceId()) await this.update({ [TEMPLATE_ITEM_CHANGED_AFTER_CREATION]: true });
    },
    getDescendantTemplateInstancesMap() {
      const found = instancesBelow(this);
      return asInstances(found, getZibCollection(this.owner).findManyFromNumberIds(numbersIn(found)));
    },
    async getDescendantTemplateInstancesMapAsync() {
      await this.getTinyGraphAsync();
      const found = instancesBelow(this);
      return asInstances(found, await getZibCollection(this.owner).findManyFromNumberIdsAsync(numbersIn(found)));
    },
  },
);

type Found = ReturnType<TinyGraph["getDescendantTemplateInstanceMap"]>;

function instancesBelow(zib: ZibObject): Found {
  const nothing = { template_instance_map: [], present_slot_instances: [] };
  return askGraph(zib, nothing, (graph, id) => graph.getDescendantTemplateInstanceMap(id));
}

const numbersIn = (found: Found) => [...found.template_instance_map.flat(), ...found.present_slot_instances];

function asInstances(found: Found, zibs: readonly ZibObject[]): TemplateInstances {
  const byNumber = new Map(zibs.map((zib) => [zib[X_NUMBER_ID], zib]));
  const templateInstanceMap = new Map<string, ZibObject>();
  for (const [item, copy] of found.template_instance_map) {
    const [source, instance] = [byNumber.get(item), byNumber.get(copy)];
    if (source && instance) templateInstanceMap.set(source._id, instance);
  }
  const presentSlotsInstances = found.present_slot_instances.flatMap((id) => byNumber.get(id) ?? []);
  return { templateInstanceMap, presentSlotsInstances };
}
