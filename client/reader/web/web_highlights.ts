import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { lastPDFHighlightColor } from "../highlights/highlight_zibs.ts";
import type { StoredRange } from "./text_ranges.ts";

export interface WebHighlight extends StoredRange {
  id: string;
  zib: ZibObject;
  color: string;
}

const { HTMLHighlight } = BuiltInPowerupCode;
const { Data, HTMLId } = PowerupSlotCodes.HTMLHighlight;

export const sourceIdOfWebHighlight = (zib: ZibObject): string | undefined =>
  zib.getPowerupPropertyReferencedZibId(HTMLHighlight, HTMLId);

/** Nothing for a note that is no highlight of the source, or whose data cannot be read. */
export function readWebHighlight(zib: ZibObject, source: ZibObject): WebHighlight | undefined {
  if (sourceIdOfWebHighlight(zib) !== source._id) return undefined;
  const stored = zib.getPowerupPropertyJSON(HTMLHighlight, Data);
  if (typeof stored?.startXPath !== "string" || typeof stored.endXPath !== "string") return undefined;
  return { ...stored, zib, color: zib.getHighlightColor() || "Yellow" };
}

/** A note for the highlight, below that of the article. */
export function createWebHighlight(
  source: ZibObject,
  { text, range, color }: { text: string; range: StoredRange; color?: HighlightColorName },
): Promise<ZibObject> {
  return withLock(`webHighlights:${source._id}`, () =>
    writeGuarantee("createWebHighlight", async () => {
      const zib = await createChildZib(source, {
        [ZibFieldKeys.KEY]: [text],
        [ZibFieldKeys.APPLIED_POWERUPS]: { [HTMLHighlight]: { v: true } },
      });
      const stored = JSON.stringify({ id: generateId(), ...range });
      await zib.setPowerupProperty(HTMLHighlight, Data, [stored], { storeInHistory: false });
      await zib.setPowerupPropertyAsId(HTMLHighlight, HTMLId, source._id);
      await zib.setHighlightColor(color ?? lastPDFHighlightColor.getNonReactive());
      return zib;
    }),
  );
}
