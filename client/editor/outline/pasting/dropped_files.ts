import { extensionOf } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { fileImport } from "#client/ui/needs.ts";
import { notices } from "../../line/needs.ts";
import type { HierarchyEditorTreeController as Outline } from "../controller.ts";

/** Other files than pictures and films: what is to be read or heard becomes a source of the document. */
export async function addSources(outline: Outline, sources: readonly File[]): Promise<void> {
  const zib = await getZibCollection(outline.notes.knowledgeBaseId).findOneAsync(outline.documentId);
  // People may look at one line of a document alone.
  const document = (await zib?.getAncestorsAsync())?.findLast((ancestor) => ancestor.isTaggedAsDocument()) ?? zib;
  if (!document) return notices().warn(translate("Files can't be added here."));
  // Not awaited: some files ask first, and a window that closes would wait for the answer. For others it waits by itself.
  void fileImport().uploadFiles?.([...sources], { context: "document", target: document });
}

/** They stand in lines. */
export function keepFilms(films: readonly File[], knowledgeBaseId: string): Promise<RichText[]> {
  return Promise.all(
    films.map(async (file): Promise<RichText> => {
      const extension = extensionOf(file.type) ?? file.name.split(".").at(-1);
      return [{ i: RichTextElementKind.AUDIO, url: await saveFile(file, extension, knowledgeBaseId) }];
    }),
  );
}
