import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { askGraph, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** A Zib that was copied from a template follows it until the user changes the copy. */
export interface TemplateItems {
  /** The item of a template that this Zib was made from. The value of a property counts as made from the property. */
  getTemplateSourceId(): string | null;
  /** Call it after a change by the user. From then on the template leaves this Zib alone. */
  markTemplateInstanceAsChangedAfterCreation(): Promise<void>;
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
    async getDescendantTemplateInstancesMapAsync() {
      await this.getTinyGraphAsync();
      const nothing = { template_instance_map: [], present_slot_instances: [] };
      const found = askGraph(this, nothing, (graph, id) => graph.getDescendantTemplateInstanceMap(id));
      const { template_instance_map: pairs, present_slot_instances: properties } = found;
      const collection = getZibCollection(this.owner);
      const zibs = await collection.findManyFromNumberIdsAsync([...pairs.flat(), ...properties]);
      const byNumber = new Map(zibs.map((zib) => [zib[X_NUMBER_ID], zib]));
      const templateInstanceMap = new Map<string, ZibObject>();
      for (const [item, copy] of pairs) {
        const [source, instance] = [byNumber.get(item), byNumber.get(copy)];
        if (source && instance) templateInstanceMap.set(source._id, instance);
      }
      return { templateInstanceMap, presentSlotsInstances: properties.flatMap((id) => byNumber.get(id) ?? []) };
    },
  },
);
