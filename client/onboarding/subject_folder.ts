import { createDocument } from "#client/model/documents/new_documents.ts";
import { findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

/** The folder at the top level that is called like the subject. */
export function getOrCreateZibbySubjectFolder(subject: string): Promise<ZibObject> {
  const name = subject.trim();
  return withLock(`subjectFolder:${name}`, async () => {
    const found = await findZibWithKey([name], undefined);
    // A line of that name is something else.
    if (found?.isFolder()) return found;
    return createDocument(CURRENT_KNOWLEDGE_BASE, { isFolder: true, fields: { [ZibFieldKeys.KEY]: [name] } });
  });
}
