/*
 * Adds a one-time reordering of children to Zib objects. The children are split into slots,
 * leading empty lines, and groups that each start with a line that has a sort key; then the groups
 * are sorted. The resulting order goes to keysForOrder, and just the keys it returns are written,
 * so children whose well-formed keys already rise in that order cause no update.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getInterfaceLocale } from "#client/runtime/translate.ts";
import { keysForOrder } from "../order_keys.ts";
import { registeredPowerupDefinitions } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** Sorting the children of a Zib once. */
export interface Sorting {
  /**
   * By their texts, or by what a powerup of theirs sorts by. Properties come first as they are, and an empty line stays
   * with the line that it follows.
   */
  sortChildren(direction?: "ASC" | "DESC"): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Sorting {}
}

const { VideoHighlight } = BuiltInPowerupCode;
const VIDEO_DATA = PowerupSlotCodes.VideoHighlight.Data;

defineZibMethods<Sorting>(
  { write: ["sortChildren"] },
  {
    async sortChildren(direction = "ASC") {
      const children = await this.childrenZibAsync();
      const properties = children.filter((child) => child.getIsSlot());
      const leading: ZibObject[] = [];
      const groups: { sortKey: string | number; zibs: ZibObject[] }[] = [];
      for (const child of children) {
        if (properties.includes(child)) continue;
        const sortKey = await sortKeyOf(child);
        // An empty key opens no group: the texts "b", "", "a" become [b, ""] and [a], so ascending
        // order gives a, b, "". The number 0 is a real key and must not be taken for an empty one.
        if (sortKey !== "") groups.push({ sortKey, zibs: [child] });
        else (groups.at(-1)?.zibs ?? leading).push(child);
      }
      // With `numeric`, "item 2" sorts before "item 10".
      const collator = new Intl.Collator(getInterfaceLocale(), { numeric: true });
      groups.sort((a, b) => compare(a.sortKey, b.sortKey, collator));
      // Reversing whole groups keeps an empty line behind its own line. Numbers then come after
      // texts.
      if (direction === "DESC") groups.reverse();
      const order = [...properties, ...leading, ...groups.flatMap(({ zibs }) => zibs)];

      const byId = new Map(order.map((zib) => [zib._id, zib]));
      const keys = keysForOrder(order.map((zib) => ({ i: zib._id, f: zib.getDirectFractionalIndex() })));
      const { PARENT_FRACTIONAL_INDEX } = ZibFieldKeys;
      await Promise.all(keys.map(([id, key]) => byId.get(id)!.update({ [PARENT_FRACTIONAL_INDEX]: key })));
    },
  },
);

/**
 * The first applied powerup that yields a key decides, and the text counts only if none does. The
 * text is trimmed, so a line of mere spaces is empty to the caller.
 */
async function sortKeyOf(zib: ZibObject): Promise<string | number> {
  for (const code of zib.getAppliedPowerupCodes()) {
    const sortingKey = registeredPowerupDefinitions.get(code)?.overrideSortingKey;
    if (sortingKey) return sortingKey(zib);
    const start = code === VideoHighlight && zib.getPowerupPropertyJSON(code, VIDEO_DATA)?.startCueIndex;
    if (typeof start === "number") return start;
  }
  const options = { knowledgeBaseId: zib.owner, mapDateReferenceToISOString: true };
  return (await RichTextStore.toStringAsync(zib.getText(), options)).toLowerCase().trim();
}

/** Numbers before texts, and texts as in tables. */
function compare(a: string | number, b: string | number, collator: Intl.Collator): number {
  if (typeof a === "string" && typeof b === "string") return collator.compare(a, b);
  return typeof a === "number" && typeof b === "number" ? a - b : typeof a === "number" ? -1 : 1;
}
