import { picturesOf } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { isShared } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isOwnFile } from "./draft_lines.ts";

/** The own pictures that a text names, as these notes show them: a file may have more, which was cut off or painted over. */
export async function findShownPictures(text: string, zibIds: readonly string[]) {
  const zibs = await getZibCollection(currentKnowledgeBaseId()).findManyAsync([...zibIds]);
  return zibs.filter(isShared).flatMap((zib) =>
    picturesOf(zib)
      .filter(isRichTextImageItem)
      .filter(({ url }) => isOwnFile(url) && text.includes(url))
      .map((image) => ({ image, zib })),
  );
}
