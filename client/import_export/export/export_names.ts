import { currentKnowledgeBaseRecord } from "#client/storage/ids/current_knowledge_base.ts";

/** What no system takes in the name of a file. */
const refused = /[/\\:*?"<>|\p{Cc}]/gu;

/** A title as the name of a file, without an ending. */
export function fileNameOf(title: string): string {
  const name = title.replace(refused, " ").replace(/\s+/g, " ").trim();
  // "." and ".." are folders, and Windows drops points at the end.
  return (
    name
      .replace(/^\.+|\.+$/g, "")
      .trim()
      .slice(0, 100) || "Untitled"
  );
}

/** Without an ending too. */
export function getExportFileBaseName(format: string, name?: string, now = new Date()): string {
  const ofKnowledgeBase = name ?? currentKnowledgeBaseRecord()?.name ?? "Kessaro";
  const pad = (part: number) => String(part).padStart(2, "0");
  const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(pad).join("-");
  const time = [now.getHours() % 12 || 12, now.getMinutes()].map(pad).join("-");
  return `KessaroExport_${fileNameOf(ofKnowledgeBase).replaceAll(" ", "-")}_${format}_${date}_${time}`;
}
