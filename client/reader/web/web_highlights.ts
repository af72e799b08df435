/*
 * Stores highlights of a web article or an audio recording as child notes of that source, and
 * reads them back. Writing and reading pick the powerup and its slots by the same test on the
 * source, so the index finds what creation wrote. A note keeps its text range as JSON in one slot
 * and the id of its source in another; its colour is stored apart from both.
 */
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { HighlightIndex } from "../highlights/highlight_index.ts";
import { lastPDFHighlightColor } from "../highlights/highlight_zibs.ts";
import type { StoredRange } from "./text_ranges.ts";

export interface WebHighlight extends StoredRange {
  id: string;
  zib: ZibObject;
  color: string;
  /** Which text of a source that has several, such as the outline of what was said or its wording. */
  representation?: string;
}

const { AudioHighlight, AudioRecording, HTMLHighlight } = BuiltInPowerupCode;

/** Where its note keeps a highlight. */
const ofArticle = {
  powerupCode: HTMLHighlight,
  dataSlot: PowerupSlotCodes.HTMLHighlight.Data,
  sourceSlot: PowerupSlotCodes.HTMLHighlight.HTMLId,
};
const ofRecording = {
  powerupCode: AudioHighlight,
  dataSlot: PowerupSlotCodes.AudioHighlight.Data,
  sourceSlot: PowerupSlotCodes.AudioHighlight.AudioId,
};

/**
 * Decided by the source, not by the note, so a source never has highlights of both kinds in its
 * index.
 */
const highlightKindOf = (source: ZibObject) => (source.hasPowerup(AudioRecording) ? ofRecording : ofArticle);

export const sourceIdOfWebHighlight = (zib: ZibObject): string | undefined =>
  [ofArticle, ofRecording]
    .map(({ powerupCode, sourceSlot }) => zib.getPowerupPropertyReferencedZibId(powerupCode, sourceSlot))
    .find(Boolean);

/** Nothing for a note that is no highlight of the source, or whose data cannot be read. */
function readWebHighlight(zib: ZibObject, source: ZibObject): WebHighlight | undefined {
  // Comes first because the data is read from the slot for this source's kind.
  if (sourceIdOfWebHighlight(zib) !== source._id) return undefined;
  const { dataSlot, powerupCode } = highlightKindOf(source);
  // May give nothing. After the first check `stored` is known to exist; beyond the two paths
  // nothing is checked.
  const stored = zib.getPowerupPropertyJSON(powerupCode, dataSlot);
  if (typeof stored?.startXPath !== "string" || typeof stored.endXPath !== "string") return undefined;
  // `zib` and `color` follow the spread, so equally named keys in the stored JSON cannot replace
  // them.
  return { ...stored, zib, color: zib.getHighlightColor() || "Yellow" };
}

/** Those of an article, or of a recording's texts. */
export const indexWebHighlights = (source: ZibObject): HighlightIndex<WebHighlight> =>
  new HighlightIndex(source, {
    powerupCode: highlightKindOf(source).powerupCode,
    read: (zib) => readWebHighlight(zib, source),
  });

/** A note for the highlight, below that of the article. */
export function createWebHighlight(
  source: ZibObject,
  {
    text,
    range,
    color,
    representation,
  }: { text: string; range: StoredRange; color?: HighlightColorName; representation?: string },
): Promise<ZibObject> {
  const { dataSlot, powerupCode, sourceSlot } = highlightKindOf(source);
  return withLock(`webHighlights:${source._id}`, () =>
    writeGuarantee("createWebHighlight", async () => {
      const zib = await createChildZib(source, {
        [ZibFieldKeys.KEY]: [text],
        [ZibFieldKeys.APPLIED_POWERUPS]: { [powerupCode]: { v: true } },
      });
      // `JSON.stringify` leaves out `representation` when it is undefined.
      const stored = JSON.stringify({ id: generateId(), ...range, representation });
      await zib.setPowerupProperty(powerupCode, dataSlot, [stored], { storeInHistory: false });
      // Until this is set, `readWebHighlight` does not count the note as a highlight, so the data
      // goes in before it.
      await zib.setPowerupPropertyAsId(powerupCode, sourceSlot, source._id);
      await zib.setHighlightColor(color ?? lastPDFHighlightColor.getNonReactive());
      return zib;
    }),
  );
}
