import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface ExportClosure {
  /**
   * Everything that has to travel along so that the Zib reads the same elsewhere. Start the Zibs of one export with one
   * shared `handled`: then each comes out once.
   */
  allZibNeededForExporting(handled?: Map<string, ExportDepth>): Promise<ZibObject[]>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends ExportClosure {}
}

/**
 * Of what is only named somewhere, the name has to be readable, and nothing else may go out. "record": all that is stored of the
 * note, as of a source or a property; "whole": also what it shows.
 */
export type ExportDepth = "name" | "record" | "whole";

const depths: ExportDepth[] = ["name", "record", "whole"];

const { DRAWING } = ZibFieldKeys;
const { MultiLineCard, SearchPortal, Slot } = BuiltInPowerupCode;

defineZibMethods<ExportClosure>(
  {},
  {
    async allZibNeededForExporting(handled = new Map()) {
      const needed = new Set<ZibObject>();
      const queue: { zib: ZibObject; depth: ExportDepth }[] = [{ zib: this, depth: "whole" }];
      while (queue.length > 0) {
        const { zib, depth } = queue.shift()!;
        const before = handled.get(zib._id);
        if (before && depths.indexOf(before) >= depths.indexOf(depth)) continue;
        handled.set(zib._id, depth);
        if (!before) needed.add(zib);
        const shown = depth === "whole" ? await shownBy(zib) : [];
        queue.push(...shown.map((each) => ({ zib: each, depth: "whole" as const })));
        queue.push(...(await namedBy(zib, depth)).map((each) => ({ zib: each, depth: "name" as const })));
        if (depth === "whole")
          queue.push(...(await partsOf(zib)).map((each) => ({ zib: each, depth: "record" as const })));
      }
      return [...needed];
    },
  },
);

/** Parts of the Zib itself: what a portal shows, the items of a card, documents embedded in a drawing. */
async function shownBy(zib: ZibObject): Promise<ZibObject[]> {
  const children = await zib.childrenZibAsync();
  const embedded = Object.values(zib[DRAWING] ?? {}).flatMap(({ i: item }) =>
    item?.type === "document_embed" && !item.deletedAt ? [item.zibId as string] : [],
  );
  const documents = await getZibCollection(zib.owner).findManyAsync(embedded);
  const inDocuments = await Promise.all(documents.map((document) => document.allDescendantsAsync()));
  return [
    ...(zib.isPortal() ? await zib.descendantsInViewSortedAsync() : []),
    ...children.filter((child) => child.hasPowerup(MultiLineCard)),
    ...documents,
    ...inDocuments.flat(),
  ];
}

async function namedBy(zib: ZibObject, depth: ExportDepth): Promise<ZibObject[]> {
  const parent = await zib.parentZibAsync();
  const above = parent ? [parent] : [];
  if (depth !== "whole") {
    const inKey = RichTextStore.getZibIdsFromRichText(zib.key);
    return [...above, ...(await getZibCollection(zib.owner).findManyAsync(inKey))];
  }
  return [...above, ...(await zib.zibsBeingReferencedAsync()), ...(await zib.typeParentZibAsync())];
}

/** Its sources, and the properties and options of its tags. */
async function partsOf(zib: ZibObject): Promise<ZibObject[]> {
  const inSlots = await zib.zibsBeingReferencedInPowerupSlotsAsync();
  // A search portal shows the properties and templates of the tags that it asks for.
  const asked = zib.hasPowerup(SearchPortal) ? inSlots : [];
  const ofTags = await Promise.all(asked.flatMap((tag) => [tag.slotsOfThisTagAsync(), templatesOf(tag)]));
  const inTexts: ZibObject[] = [];
  for (const each of await zib.zibsBeingReferencedAsync()) {
    if (each.hasPowerup(Slot) || (await each.parentZibAsync())?.hasPowerup(Slot)) inTexts.push(each);
  }
  return [...inTexts, ...inSlots, ...ofTags.flat()];
}

async function templatesOf(tag: ZibObject): Promise<ZibObject[]> {
  const templates = (await tag.childrenZibAsync()).filter((child) => child.hasPowerup(BuiltInPowerupCode.TagTemplate));
  const below = await Promise.all(templates.map((template) => template.allDescendantsAsync()));
  return [...templates, ...below.flat()];
}
