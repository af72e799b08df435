import { M_CREATION_OR_LAST_UNDELETE_TIME } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { timeOfEntry, timeOfField } from "#client/storage/documents/merging/edit_times.ts";
import { mergedIdsIn } from "../merging/merge_history.ts";
import { isNamedAnywhere } from "../removal/leaving_zibs.ts";
import { richTextToString } from "../rich_text/plain_text.ts";
import type { ZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { copyOf } from "./copies.ts";
import type { RecordedWrite } from "./undo_history.ts";

const {
  DRAWING,
  EMBEDDED_SEARCH_ID,
  KEY,
  PARENT,
  SIMPLE_TABLE,
  TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: GROUP_OF_RESULTS,
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;

/**
 * The writes that can still be taken back. Other windows may have gone on with what the step has made: their words stay, and
 * so does a note in which they have written. So does one on which somebody has drawn since, here too: strokes have an undo of
 * their own, and would be gone for good. `left` names how the step has left the notes, `wanted` how they are to be.
 */
export async function withoutWorkOfOthers(
  writes: readonly RecordedWrite[],
  left: "before" | "after",
  wanted: "before" | "after",
): Promise<RecordedWrite[]> {
  const ofNotes = writes.filter(({ collection }) => collection.collectionName === "quanta");
  await Promise.all(
    writes.map(async (write) => {
      // What nobody looks at any more may have left the memory.
      const found = write[left] && (await write.collection.findOneAsync(write.id));
      if (!found || write[wanted]) return;
      // Learning is no step: a card that leaves with its note has to come back with the answers that it was given since.
      if (write.collection.collectionName === "cards") write[left] = copyOf(found);
      else {
        // Nor is what comes to a note by itself, such as its sources and places of rows. Words and strokes are compared below.
        const { [KEY]: _, [VALUE]: __, [DRAWING]: ___, ...others } = copyOf(found);
        write[left] = { ...write[left], ...others };
      }
    }),
  );
  // Of several writes to one note, the last one says how it was left.
  const rewritten = findRewritten(left === "after" ? ofNotes.toReversed() : ofNotes, left, wanted);
  const leaving = new Map(ofNotes.filter((write) => !write[wanted]).map((write) => [write.id, findZib(write)]));
  const moving = new Set(ofNotes.filter((write) => PARENT in (write[wanted] ?? {})).map(({ id }) => id));
  const isOthers = (child: ZibObject) =>
    !leaving.has(child._id) && !moving.has(child._id) && !child[EMBEDDED_SEARCH_ID] && !child[GROUP_OF_RESULTS];
  const coming = new Set(ofNotes.filter((write) => write.isWhole && write[wanted]).map(({ id }) => id));
  const isLost = (write: RecordedWrite) => !coming.has(write.id) && !findZib(write);
  // Their words would go with the line that took them in, which another window has removed.
  const joinedWithLost = new Set(ofNotes.filter(isLost).flatMap((write) => mergedIdsIn(write[wanted] ?? {})));
  const made = new Map(ofNotes.filter((write) => !write[wanted]).map((write) => [write.id, write[left]]));
  const written = new Set(ofNotes.map(({ id }) => id));
  /** Since then: in place of its name they would say "Deleted note". */
  const isNamedByOthers = async (zib: ZibObject) => {
    if (!isNamedAnywhere(zib)) return false;
    const naming = [...(await zib.referenceZibsAsync()), ...(await zib.typeChildrenZibAsync())];
    const others = naming.filter(({ _id }) => !written.has(_id) || rewritten.has(_id));
    return others.some((other) => timeOfNaming(other, zib) >= (zib[M_CREATION_OR_LAST_UNDELETE_TIME] ?? 0));
  };
  const isDrawnOn = (id = "") => made.has(id) && hasNewStrokes(leaving.get(id), made.get(id));
  const staying = new Set<string>();
  for (const [id, zib] of leaving) {
    const stays =
      joinedWithLost.has(id) ||
      rewritten.has(id) ||
      isDrawnOn(id) ||
      // Such as what makes it a whiteboard.
      isDrawnOn(zib?.parent ?? undefined) ||
      (zib?.hasChildren() && (await zib.childrenZibAsync()).some(isOthers)) ||
      (zib && (await isNamedByOthers(zib)));
    // What it stands in stays too.
    for (let above = stays ? zib : undefined; above; above = leaving.get(above.parent ?? "")) {
      if (staying.has(above._id)) break;
      staying.add(above._id);
    }
  }
  const isOurs = ({ id }: RecordedWrite) => !staying.has(id);
  return writes.filter(isOurs).map((write) => (rewritten.has(write.id) ? withoutText(write) : write));
}

/** At the latest. What else is written into the other one says nothing: redo is to remove again what was named before. */
function timeOfNaming(other: ZibObject, named: ZibObject): number {
  const times = [KEY, VALUE].map((field) => timeOfField(other, field));
  const tagged = timeOfEntry(other[TYPE_PARENT_DICT]?.[named._id]);
  return Math.max(other[M_CREATION_OR_LAST_UNDELETE_TIME] ?? 0, tagged, ...times);
}

function hasNewStrokes(zib: ZibObject | undefined, state: ChangeSet | undefined): boolean {
  const known = (state?.[DRAWING] ?? {}) as object;
  return Object.entries(zib?.[DRAWING] ?? {}).some(([id, entry]) => entry?.i && !(id in known));
}

function findRewritten(
  writes: readonly RecordedWrite[],
  left: "before" | "after",
  wanted: "before" | "after",
): Set<string> {
  const rewritten = new Set<string>();
  const seen = new Set<string>();
  for (const write of writes) {
    const { id, isWhole } = write;
    const [zib, state] = [findZib(write), write[left]];
    // Its name follows that of its first column, a moment later.
    if (zib?.[SIMPLE_TABLE]) continue;
    for (const field of [KEY, VALUE] as const) {
      if (!zib || !state || !(isWhole || field in state) || seen.has(`${field} ${id}`)) continue;
      seen.add(`${field} ${id}`);
      // Nothing but words counts: images get other addresses once they are stored.
      const text = richTextToString(zib[field]);
      const isTextOf = (ofStep: ChangeSet) => richTextToString(ofStep[field] as ZibObject["key"]) === text;
      const goal = write[wanted];
      // One is there already when the step has failed half way before.
      if (!isTextOf(state) && !(goal && field in goal && isTextOf(goal))) rewritten.add(id);
    }
  }
  return rewritten;
}

function withoutText(write: RecordedWrite): RecordedWrite {
  const strip = (state: RecordedWrite["before"]) => {
    const { [KEY]: _, [VALUE]: __, ...others } = state ?? {};
    return state && others;
  };
  return write.isWhole ? write : { ...write, before: strip(write.before), after: strip(write.after) };
}

function findZib({ collection, id }: RecordedWrite): ZibObject | undefined {
  return (collection as ZibCollection).findOne(id, { reactive: false });
}
