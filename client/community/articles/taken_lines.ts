/*
 * Brings a line from a shared document into the user's document of today and remembers where it
 * came from. A click first looks for the line or an earlier copy among the user's own notes, and
 * copies when there is none. Search and copy run under one lock per line, and the source id
 * written with the copy is what the next search finds. The cards of the copied lines are carried
 * on last, when the lines exist.
 */
import { goOnWithCopies } from "#client/cards/article_cards.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { namesIn } from "#client/editor/clipboard/unsettled_text.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { findZibsByField, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { copiesBySource, linesToTake } from "./article_lines.ts";

const { SRC_ZIB_ID } = ZibFieldKeys;

/** Copies a line of a shared document into today's, with the list or the answers below it. A notice leads there. */
export async function takeLine(line: ZibObject): Promise<void> {
  try {
    // A second click comes before the first copy is there.
    const { copy, isNew } = await withLock(`takeLine:${line._id}`, async () => {
      // Has to be inside the lock: the second click waits here, then finds the copy of the first
      // and reports it as known.
      const known = await findCopy(line);
      return known ? { copy: known, isNew: false } : { copy: await copyLine(line), isNew: true };
    });
    if (!copy) return;
    toast.success(isNew ? translate("It is in today’s document") : translate("You have this line in your notes"), {
      id: `takenLine.${line._id}`,
      action: { label: translate("Show"), run: () => void copy.zoomIntoZib() },
    });
  } catch (error) {
    toast.error(messageOf(error));
  }
}

/** Authors have the line itself. */
async function findCopy({ _id, [SRC_ZIB_ID]: source }: ZibObject): Promise<ZibObject | undefined> {
  const owner = currentKnowledgeBaseId();
  const own = await getZibCollection(owner).findOneAsync(_id);
  if (own) return own;
  // The line may itself be a copy, so copies of its own source count too. Promise.all keeps the
  // order, which puts a copy of this very line before one of its source.
  const copies = await Promise.all([_id, source].map((id) => (id ? findZibsByField(owner, SRC_ZIB_ID, id) : [])));
  return copies.flat()[0];
}

async function copyLine(line: ZibObject): Promise<ZibObject | undefined> {
  const owner = currentKnowledgeBaseId();
  const today = await getTodaysDocument(owner);
  const taken = await linesToTake(line.owner, [line]);
  const [copied] = taken.lines;
  // Without a document for today or a line to take, nothing is written, and takeLine ends without
  // a notice.
  if (!today || !copied) return undefined;
  // Without its answers a card would ask for nothing.
  const list = copied.children.filter(({ kind }) => kind?.isListItem || kind?.isCardItem);
  const notes = getZibNotes(owner);
  // One level is taken: the answers come along, but what is below them is cut off.
  const lines = [{ ...copied, children: list.map((item) => ({ ...item, children: [] })) }];
  await notes.findNamed(namesIn(lines));
  // The id of the last child puts the copy at the end. In an empty document it is undefined.
  const afterId = (await today.childrenZibAsync()).at(-1)?._id;
  const { zib, children } = await writeGuarantee("takeLine", async () => {
    const [created] = await createLines(notes, lines, { portalId: today._id, parentId: today._id, afterId });
    // Written under the same guarantee as the line itself. A copy without this id would not be
    // found by findCopy, and the next click would make another.
    await created!.zib.update({ [SRC_ZIB_ID]: line._id });
    return created!;
  });
  // The created children follow the filtered list, but the pairing needs a place for each original
  // child. With first, remark and second, the list holds first and second, the indexes are 0, -1
  // and 1, and remark gets undefined.
  const copies = copiesBySource(taken, [
    { zib, children: copied.children.map((each) => children[list.indexOf(each)]) },
  ]);
  // The lines are already in place by now, so a failure with the cards is reported and the user
  // still gets the copy.
  await goOnWithCopies(copies).catch((error) => captureException(error));
  return zib;
}
