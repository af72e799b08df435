/*
 * Builds names for exported files from the format, the cleaned name of what is exported and the
 * local date and time, and gives a knowledge base without a record a fixed name.
 */
import { fileNameOf } from "#client/model/files/file_names.ts";
import { findKnowledgeBaseRecord } from "#client/storage/ids/current_knowledge_base.ts";

/** Another one may be open. */
export const nameOfKnowledgeBase = (id: string): string => findKnowledgeBaseRecord(id)?.name ?? "Kessaro";

/** Without an ending too. `name`: of what is exported. */
export function getExportFileBaseName(format: string, name: string, now = new Date()): string {
  const pad = (part: number) => String(part).padStart(2, "0");
  // `getMonth` counts from zero: 5 March 2024 gives "2024-03-05".
  const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(pad).join("-");
  const time = [now.getHours() % 12 || 12, now.getMinutes()].map(pad).join("-");
  return `KessaroExport_${fileNameOf(name).replaceAll(" ", "-")}_${format}_${date}_${time}`;
}
