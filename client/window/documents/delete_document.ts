import { isBlankLine, numLinesBelow, whoMisses } from "#client/editor/outline/notes/removal_question.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { removalDialogs } from "#client/model/needs.ts";
import { isLargeRemoval, logLargeRemoval } from "#client/model/removal/removal.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { removeWithNotice } from "#client/ui/popups/removal_notice.ts";
import { panes } from "../tabs/window_tabs.ts";
import { contentOf } from "./open_document.ts";

interface DeletedAs {
  /** Somebody has pressed it among decks and exams, whose menu can also change its exam. */
  isDeck?: boolean;
}

/** Asks first. It can be taken back afterwards, too. */
export async function deleteDocumentFromMenu(zib: ZibObject, as: DeletedAs = {}): Promise<void> {
  if (!(await isWanted(zib, as))) return;
  // A note that was named a moment ago may still be on its way, and would stay behind alone.
  await writeAllEdits();
  const abandoned = await zib.getAbandonedZibIdsInToRemove();
  const alsoRemoved = abandoned.size > 0 ? await removalDialogs().chooseAbandoned(zib.owner, abandoned) : abandoned;
  if (alsoRemoved) await deleteDocument(zib, alsoRemoved);
}

/** For somebody who has said already that it may go. What others read of it is asked about all the same. */
export async function deleteDocument(zib: ZibObject, alsoRemoved?: ReadonlySet<string>): Promise<void> {
  const removed = [zib, ...(await getZibCollection(zib.owner).findManyAsync([...(alsoRemoved ?? [])]))];
  const unshare = await removalDialogs().unsharingQuestion?.(removed);
  if (unshare && !(await unshare())) return;
  const next = await placeAfter(zib);
  for (const { paneId, zibId, prefix } of [...panes.panes.values()]) {
    if (zibId !== zib._id) continue;
    // Of a source and its notes side by side, none is left.
    const isPaired = panes.findShowing(zib._id, prefix === "editor" ? undefined : "editor") !== undefined;
    if (next && !isPaired) panes.open(contentOf(next), { paneId });
    else panes.close(paneId);
  }
  const options = { alsoRemoved, skipLargeDeletionConfirmation: true };
  await removeWithNotice(removed, () => zib.remove(RemoveReason.DeleteDocument, options));
}

async function isWanted(zib: ZibObject, { isDeck }: DeletedAs): Promise<boolean> {
  const numBelow = zib.numDescendants();
  if (isLargeRemoval([zib], numBelow))
    logLargeRemoval([zib], RemoveReason.DeleteDocument, numBelow, { promptRecurseIntoPortals: true });
  const title = truncateTitle(titleOrUntitled(zib));
  const hints = [
    translate("“{{title}}” goes to the trash.", { title }),
    ...(await whatGoesAlong(zib)),
    ...(await whoMisses(zib)),
  ];
  // An exam has the name of its lecture.
  if (isDeck && zib.getExamDate() && !zib.isExamCollectionOfDocuments())
    hints.push(translate("To remove only the exam, choose “Change the exam…”."));
  return confirmUser(translate("Are you sure you want to delete this document?"), {
    hint: hints.join(" "),
    buttonKind: "danger",
    acceptButtonLabel: translate("Delete"),
  });
}

/** What is written in the table of a tag stands below the tag, though people think of it as notes of their own. */
async function whatGoesAlong(zib: ZibObject): Promise<string[]> {
  const numLines = await numLinesBelow([zib]);
  // Of either there may be thousands: other lines in it, and notes elsewhere that have the tag.
  const below = new Set(zib.childrenZibUnsortedNumberIds());
  const rowIds = zib.tagChildrenNumberIds().filter((id) => below.has(id));
  const tagged = await getZibCollection(zib.owner).findManyFromNumberIdsAsync(rowIds);
  // An empty table has a first row by itself.
  const numRows = tagged.filter((row) => !isBlankLine(row)).length;
  const lines =
    numLines === 1
      ? translate("1 line in it goes along.")
      : translate("{{count, number}} lines in it go along.", { count: numLines });
  const rows =
    numRows === 1
      ? translate("1 note with this tag stands in it, and goes along.")
      : translate("{{count, number}} notes with this tag stand in it, and go along.", { count: numRows });
  return [...(numLines > numRows ? [lines] : []), ...(numRows > 0 ? [rows] : [])];
}

/** Where somebody goes on who has it open: at what belongs to it, else where it stood. */
async function placeAfter(zib: ZibObject): Promise<ZibObject | undefined> {
  const { UploadedFile } = BuiltInPowerupCode;
  const recordingId = zib.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.LinkedAudioRecordingId);
  const recording = recordingId ? await getZibCollection(zib.owner).findOneAsync(recordingId) : undefined;
  return recording ?? (await zib.documentsThisIsASourceOfAsync())[0] ?? (await zib.parentZibAsync());
}
