import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isDocumentId } from "#client/storage/ids/document_id.ts";

/** An address under which the system opens the note in this application. */
export function linkToNote(zibId: string): string {
  return `kessaro://d/${currentKnowledgeBaseId()}/${zibId}`;
}

/** The note to which an address of the application leads, if it is in the knowledge base that is open. */
export function noteOfLink(address: string): string | undefined {
  const [, knowledgeBaseId, name = ""] = /^kessaro:\/\/d\/([^/]+)\/([^/?#]+)$/.exec(address.trim()) ?? [];
  const zibId = name.split("-").at(-1);
  const isHere = knowledgeBaseId === currentKnowledgeBaseId();
  return isHere && isDocumentId(zibId) ? zibId : undefined;
}
