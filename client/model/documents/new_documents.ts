/*
 * Creates a Zib at the top level or in a given folder, then makes it a document and, if asked, a
 * folder. The graph is asked for the top place before the writes, which run one after another
 * inside a single write guarantee.
 */
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { createChildZib, createZib } from "../zib/new_zib.ts";
import { getTinyGraphAsync } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

interface NewDocumentOptions {
  /** Without one the document stands at the top level. */
  folder?: ZibObject;
  isFolder?: boolean;
  fields?: Partial<ZibDocument>;
}

/** A new document, the first in its folder. The user undoes it in one step. */
export async function createDocument(
  knowledgeBaseId = currentKnowledgeBaseId(),
  { folder, isFolder, fields }: NewDocumentOptions = {},
): Promise<ZibObject> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const firstPlace = await graph.getSidebarFractionalIndexForNewTopLevelDocument();
  return writeGuarantee("createDocument", async () => {
    // At the top level the computed place is spread last, so it wins over one given in the fields.
    const document = folder
      ? await createChildZib(folder, fields, 0)
      : await createZib(knowledgeBaseId, { ...fields, [ZibFieldKeys.PARENT_FRACTIONAL_INDEX]: firstPlace });
    await document.setIsDocument(true);
    // Comes after setIsDocument, so the draft status is set before the folder flag is written.
    if (isFolder) await document.setIsFolder(true);
    return document;
  });
}
