import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { findDayTitled } from "#client/model/daily/titled_day.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { askToUnshare } from "#client/model/moves/ask_to_unshare.ts";
import { createZib, getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { PortalType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { incrementRecencyFrequency } from "#client/search/search_cache.ts";
import { DAILY_DOCUMENT_PLACEHOLDER, TOP_LEVEL_ZIB_PLACEHOLDER } from "#client/search/search_hits.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { OmnibarEntry } from "./omnibar_entries.ts";
import type { OmnibarRequest } from "./omnibar_kinds.ts";

export interface OpeningOptions {
  openInNewPane?: boolean;
  openInNewTab?: boolean;
}

/** Does what the field was opened for. */
export async function choose(entry: OmnibarEntry, request: OmnibarRequest, options: OpeningOptions): Promise<void> {
  if (entry.type === "zib") void incrementRecencyFrequency(entry.zibId, currentKnowledgeBaseId());
  await act(entry, request, options);
  await request.onChanged?.();
}

function act(entry: OmnibarEntry, request: OmnibarRequest, options: OpeningOptions): Promise<void> {
  switch (request.kind) {
    case "move":
      return moveNotes(request, entry);
    case "merge":
      return mergeNote(request, entry);
    case "tag":
      return forEachNote("addTag", request, entry, (zib, tag) => zib.addTypeParent(tag));
    case "remove-tag":
      return forEachNote("removeTag", request, entry, (zib, tag) => zib.removeTypeParent(tag));
    default:
      return openNote(entry, options);
  }
}

async function openNote(entry: OmnibarEntry, options: OpeningOptions): Promise<void> {
  const zib = entry.type === "newZib" ? await dayOrDocument(entry.text) : await zibOf(entry);
  await zib?.goToZib(options);
}

/** A second page with the name of a day would stay empty while that day has its own. */
const dayOrDocument = async (title: string) =>
  (await findDayTitled(title)) ?? (await createDocument(undefined, { fields: { key: [title] } }));

/** Below the chosen note, behind what is there. The top level is a place too. A portal stays where they were. */
async function moveNotes(
  { zibIds = [], portalId, finishesEditing }: OmnibarRequest,
  entry: OmnibarEntry,
): Promise<void> {
  const target = await zibOf(entry);
  // The note was removed meanwhile: that must not send anything to the top level.
  if (!target && entry.type !== TOP_LEVEL_ZIB_PLACEHOLDER) return;
  const moved = await getZibCollection(currentKnowledgeBaseId()).findManyAsync([...zibIds]);
  const [first, ...others] = moved;
  const otherZibIds = others.map(({ _id }) => _id);
  if (!first) return;
  const open = moved.filter((zib) => !zib.getHasAncestorWithPrivatePowerup());
  const portalsBefore = await first.directlyIncludedPortalsInAsync();
  await writeGuarantee("moveDocuments", () =>
    first.setParentMove(target, { sourcePortalId: portalId, otherZibIds, finishesEditing }),
  );
  // The keys behind Enter are held until the choice is done: the question needs them.
  inBackground(askToUnshare(open));
  const isFrame = (portal: ZibObject) =>
    portal[ZibFieldKeys.PORTAL_TYPE] === PortalType.PORTAL && !portalsBefore.includes(portal);
  const frame = (await first.directlyIncludedPortalsInAsync()).find(isFrame);
  // At the top level, a line would stand nowhere but in the frame.
  if (frame && target) tellOfFrame(frame, moved);
}

/** Where a line was, a frame goes on showing it. Who takes that for a copy and deletes it there has it nowhere. */
function tellOfFrame({ _id: portalId, owner }: ZibObject, moved: readonly ZibObject[]): void {
  const zibIds = moved.map(({ _id }) => _id);
  const remove = async () => {
    const portal = await getZibCollection(owner).findOneAsync(portalId);
    // The move may have been undone.
    if (!portal?.directlyIncludedZibsIncludes(zibIds[0]!)) return;
    await writeGuarantee("removeFromPortal", () => getZibNotes(owner).removeFromPortal(zibIds, portalId));
  };
  toast.info(translate("Moved, and still shown here."), {
    autoClose: 10_000,
    action: { label: translate("Remove from here"), run: () => void remove() },
  });
}

/** What the user chose stays, the note from which they came becomes part of it. Its name is one of those of the other. */
async function mergeNote({ zibIds = [], portalId }: OmnibarRequest, entry: OmnibarEntry): Promise<void> {
  const merged = await getZibCollection(currentKnowledgeBaseId()).findManyAsync([...zibIds]);
  const survivor = await zibOf(entry);
  for (const zib of merged) await survivor?.mergeAndSetAlias(zib, { portalId });
}

function forEachNote(
  name: string,
  { zibIds = [] }: OmnibarRequest,
  entry: OmnibarEntry,
  change: (zib: ZibObject, chosen: ZibObject) => Promise<void>,
): Promise<void> {
  return writeGuarantee(name, async () => {
    const chosen =
      entry.type === "newZib" ? await createZib(currentKnowledgeBaseId(), { key: [entry.text] }) : await zibOf(entry);
    const zibs = await getZibCollection(currentKnowledgeBaseId()).findManyAsync([...zibIds]);
    if (chosen) for (const zib of zibs) await change(zib, chosen);
  });
}

/** Of the day's page, which is made when there is none. */
export async function zibOf(entry: OmnibarEntry): Promise<ZibObject | undefined> {
  if (entry.type === DAILY_DOCUMENT_PLACEHOLDER) return getTodaysDocument();
  return entry.type === "zib" ? getZibCollection(currentKnowledgeBaseId()).findOneAsync(entry.zibId) : undefined;
}
