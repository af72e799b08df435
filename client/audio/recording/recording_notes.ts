import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { TimelineSegment } from "./recording_session.ts";

/**
 * The notes that a recording has brought, which go when it is discarded whole. One with an older note below it stays: the user
 * has put something there that was written before.
 */
export async function notesTakenDuring(
  notesDocument: ZibObject,
  timeline: readonly TimelineSegment[],
): Promise<ZibObject[]> {
  const start = timeline[0]?.startTime;
  if (start === undefined) return [];
  const taken: ZibObject[] = [];
  for (const note of await notesDocument.childrenZibAsync()) {
    // What was drawn or learnt in the document is kept there too, with its properties. A folder has the slides.
    if (note[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] || note.isTaggedAsDocument()) continue;
    if (await note.getSlotThisRepresentsAsync()) continue;
    if (isWithin(timeline, note.createdAt ?? 0) && !(await hasOlderBelow(note, start))) taken.push(note);
  }
  return taken;
}

function isWithin(timeline: readonly TimelineSegment[], time: number): boolean {
  return timeline.some(({ startTime, endTime = Number.POSITIVE_INFINITY }) => time >= startTime && time <= endTime);
}

async function hasOlderBelow(note: ZibObject, start: number): Promise<boolean> {
  for (const child of await note.childrenZibAsync()) {
    if ((child.createdAt ?? 0) < start || (await hasOlderBelow(child, start))) return true;
  }
  return false;
}

/** How far the recording was at that time, without its pauses: in one it stands still. */
export function recordedSecondsAt(timeline: readonly TimelineSegment[], time: number): number {
  const recorded = timeline.map(({ startTime, endTime = time }) => Math.max(0, Math.min(time, endTime) - startTime));
  return recorded.reduce((sum, milliseconds) => sum + milliseconds, 0) / 1000;
}
