import { dequal } from "dequal/lite";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet, TakenChanges } from "#client/storage/documents/made_changes.ts";
import { mergeTexts } from "../rich_text/merged_texts.ts";

const settled = new WeakSet<TakenChanges>();

/** Two windows write in one text at the same moment: whoever comes later takes the words of the other one along. */
export function settleCrossedTexts(taken: TakenChanges): { _id: string; set: ChangeSet }[] {
  if (settled.has(taken)) return [];
  settled.add(taken);
  return taken.changed.flatMap(({ _id, set, writtenOn = {} }) => {
    const merged: ChangeSet = {};
    for (const field of [ZibFieldKeys.KEY, ZibFieldKeys.VALUE]) {
      const [written, now] = [set[field], taken.before.get(_id)?.[field]];
      if (!(field in writtenOn) || !Array.isArray(written) || !Array.isArray(now)) continue;
      const known = (writtenOn[field] ?? []) as RichText;
      // Both may have done the same, as when they fetch the title of one page.
      if (!dequal(known, now) && !dequal(written, now)) merged[field] = mergeTexts(known, written, now);
    }
    return Object.keys(merged).length > 0 ? { _id, set: merged } : [];
  });
}
