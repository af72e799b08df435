import { extensionOf } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { fileImport } from "#client/ui/needs.ts";
import { notices } from "../../line/needs.ts";
import type { HierarchyEditorTreeController as Outline } from "../controller.ts";

/** Films stand in lines, which it answers. What is to be read or heard becomes a source of the document. */
export async function takeOtherFiles(outline: Outline, files: readonly File[]): Promise<RichText[]> {
  const { knowledgeBaseId } = outline.notes;
  const films = files.filter(isFilm);
  const sources = files.filter((file) => !isFilm(file));
  const zib = sources.length > 0 ? await getZibCollection(knowledgeBaseId).findOneAsync(outline.documentId) : undefined;
  // People may look at one line of a document alone.
  const document = (await zib?.getAncestorsAsync())?.findLast((ancestor) => ancestor.isTaggedAsDocument()) ?? zib;
  if (sources.length > 0 && !document) notices().warn(translate("Files can't be added here."));
  if (document) await fileImport().uploadFiles?.(sources, { context: "document", target: document });
  return Promise.all(
    films.map(async (file): Promise<RichText> => {
      const extension = extensionOf(file.type) ?? file.name.split(".").at(-1);
      return [{ i: RichTextElementKind.AUDIO, url: await saveFile(file, extension, knowledgeBaseId) }];
    }),
  );
}

const isFilm = ({ type }: File) => type.startsWith("video/");
