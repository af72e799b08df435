import { createDocument } from "#client/model/documents/new_documents.ts";
import { findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

interface FirstSource {
  folder?: ZibObject;
  pdf?: ZibObject;
}

/** What somebody has begun with: a PDF, a folder for their subject, or the one in the other. */
export async function fileFirstSource(subject?: string, pdfId?: string): Promise<FirstSource> {
  const folder = subject?.trim() ? await getOrCreateZibbySubjectFolder(subject) : undefined;
  const pdf = pdfId ? await getZibCollection(currentKnowledgeBaseId()).findOneAsync(pdfId) : undefined;
  if (folder && pdf) await pdf.setParent(folder, 0);
  return { folder, pdf };
}

/** The folder at the top level that is called like the subject. */
function getOrCreateZibbySubjectFolder(subject: string): Promise<ZibObject> {
  const name = subject.trim();
  return withLock(`subjectFolder:${name}`, async () => {
    const found = await findZibWithKey([name], undefined);
    // A line of that name is something else.
    if (found?.isFolder()) return found;
    return createDocument(currentKnowledgeBaseId(), { isFolder: true, fields: { [ZibFieldKeys.KEY]: [name] } });
  });
}
