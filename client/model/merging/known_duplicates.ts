import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isBuiltInPowerupCode, powerupDontAllowMergingInstances } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { dependOnFields, findZibsByFieldInMemory } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** What a line's badge says. `duplicates.ts` finds them all. */
export interface KnownDuplicates {
  /** From memory; what a view shows is there. */
  hasSiblingZibsWithMatchingKey(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends KnownDuplicates {}
}

const { DUPLICATE_KEY_STRING } = ZibFieldKeys;

defineZibMethods<KnownDuplicates>(
  {},
  {
    hasSiblingZibsWithMatchingKey() {
      dependOnFields(this, DUPLICATE_KEY_STRING);
      const text = this[DUPLICATE_KEY_STRING];
      if (!text || RichTextStore.empty(this.key) || isUnmergeableByTags(this)) return false;
      return findZibsByFieldInMemory(this.owner, DUPLICATE_KEY_STRING, text).length > 1;
    },
  },
);

/** Kinds of Zibs whose instances stand for something that cannot be two in one, such as a file. */
export function isUnmergeableByTags(zib: ZibObject): boolean {
  const codes = [...zib.getAppliedPowerupCodes(), ...codesOfTags(zib)];
  return codes.some((code) => powerupDontAllowMergingInstances(code));
}

function codesOfTags(zib: ZibObject): string[] {
  const codes = zib.typeParentZib().flatMap((tag) => tag[ZibFieldKeys.REPRESENTS_POWERUP] || []);
  return codes.filter((code) => !isBuiltInPowerupCode(code));
}
