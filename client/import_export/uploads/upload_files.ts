import { pages } from "#client/model/decks/needs.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { sourceAdded } from "#client/model/documents/sources.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { fileImport, type UploadPlace } from "#client/ui/needs.ts";
import { showAfterWait } from "#client/ui/popups/after_wait.ts";
import { showNoticeSoon } from "#client/ui/popups/notice_soon.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";

/** Only a PDF of them can be read here. */
const officeFile = /\.(docx?|pptx?|odt|odp|rtf|pages|key)$/i;

/** Makes a source of each file, and puts it where it belongs. A file that fails is told of, and the others go on. */
export async function uploadFiles(files: readonly File[], place: UploadPlace): Promise<ZibObject[]> {
  const visit = pages().visit();
  const knowledgeBaseId = place.target?.owner ?? currentKnowledgeBaseId();
  const sources: ZibObject[] = [];
  let hideNotice: (() => void) | undefined;
  for (const file of files) {
    // Others have a notice of their own.
    if (importedFileKinds.isTakenAsItIs(file)) hideNotice ??= showNoticeSoon(translate("Uploading..."));
    else {
      hideNotice?.();
      hideNotice = undefined;
    }
    try {
      const known =
        place.context === "document" && (await importedFileKinds.of(file)?.findSource?.(file, place.target));
      if (known) {
        await writeGuarantee("addKnownSource", () => addToSources(place.target, known));
        sources.push(known);
        // It may be new to the course around the document.
        sourceAdded.dispatchEvent({ source: known });
        continue;
      }
      const source = await makeSource(file, knowledgeBaseId);
      if (!source) continue;
      await addSourceToDocumentOrFile(source, place);
      sources.push(source);
      if (/\.pdf$/i.test(file.name)) void recordUsage(Trackables.createPDFFromSidebar);
      sourceAdded.dispatchEvent({ source });
    } catch (error) {
      toast.error(messageOf(error));
    }
  }
  hideNotice?.();
  const last = sources.at(-1);
  if (place.context === "document" || !last) return sources;
  // A server may have taken long to convert it.
  await showAfterWait(visit, last);
  return sources;
}

async function makeSource(file: File, knowledgeBaseId: string): Promise<ZibObject | undefined> {
  const kind = importedFileKinds.of(file);
  if (kind) return kind.makeSource(file, knowledgeBaseId);
  if (!/\.(md|markdown|txt)$/i.test(file.name)) throw new Error(reasonAgainst(file));
  const { canConvertToPdf, confirmMarkdownUpload, makeConvertedSource } = await import("./convert_to_pdf.ts");
  const answer = canConvertToPdf() ? await confirmMarkdownUpload() : "import";
  if (answer === "annotate") return makeConvertedSource(file, knowledgeBaseId);
  // In a place of its own it becomes notes.
  if (answer === "import") await fileImport().uploadFiles?.([file], { context: "global" });
  return undefined;
}

export function reasonAgainst({ name }: File): string {
  const text = officeFile.test(name)
    ? "“{{name}}” can be read here as a PDF. Save it as one in the program that it comes from, and add that."
    : "Files like “{{name}}” can't be imported.";
  return translate(text, { name });
}

/** The source and the list of the document's sources change together. */
export function addSourceToDocumentOrFile(source: ZibObject, { context, target }: UploadPlace): Promise<void> {
  return writeGuarantee("addSourceToDocumentOrFile", async () => {
    undoHistory.continueMakingOf(source._id);
    const folder = context === "document" ? undefined : target;
    await source.setIsDocument(true);
    if (folder !== null) await source.setParent(folder ?? (await getDefaultUploadFolder(source.owner)), 0);
    if (context !== "document") return;
    await target.getTinyGraphAsync();
    // Its folder is another one: a file that comes onto a private note would go to AI as soon as it is opened.
    if (target.getHasAncestorWithPrivatePowerup()) await source.setIsPrivate(true);
    await addToSources(target, source);
  });
}

async function addToSources(document: ZibObject, source: ZibObject): Promise<void> {
  await document.addSource(source);
  if (document.getKeyAsString() === "") await document.update({ [ZibFieldKeys.KEY]: source.key });
}

const uploadFolderId = createSetting({
  key: "defaultUploadFolderId",
  syncType: SettingSyncType.SyncKB,
  defaultValue: "",
});

export async function findDefaultUploadFolder(knowledgeBaseId: string): Promise<ZibObject | undefined> {
  const existing = await getZibCollection(knowledgeBaseId).findOneAsync(uploadFolderId.get() || undefined);
  return existing?.isFolder() ? existing : undefined;
}

/** For sources without a chosen place. It stays the same one when somebody renames or moves it. */
export function getDefaultUploadFolder(knowledgeBaseId: string): Promise<ZibObject> {
  return withLock(`defaultUploadFolder:${knowledgeBaseId}`, async () => {
    const existing = await findDefaultUploadFolder(knowledgeBaseId);
    if (existing) return existing;
    const fields = { [ZibFieldKeys.KEY]: [translate("Uploads")] };
    const folder = await createDocument(knowledgeBaseId, { isFolder: true, fields });
    await uploadFolderId.set(folder._id);
    return folder;
  });
}
