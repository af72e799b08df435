import { fileNameOf } from "#client/model/files/file_names.ts";
import { currentKnowledgeBaseRecord } from "#client/storage/ids/current_knowledge_base.ts";

/** Without an ending too. */
export function getExportFileBaseName(format: string, name?: string, now = new Date()): string {
  const ofKnowledgeBase = name ?? currentKnowledgeBaseRecord()?.name ?? "Kessaro";
  const pad = (part: number) => String(part).padStart(2, "0");
  const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(pad).join("-");
  const time = [now.getHours() % 12 || 12, now.getMinutes()].map(pad).join("-");
  return `KessaroExport_${fileNameOf(ofKnowledgeBase).replaceAll(" ", "-")}_${format}_${date}_${time}`;
}
