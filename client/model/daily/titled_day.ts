import { getDateFormatFromDb } from "#client/settings/date_format.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { getOrCreateDailyDocument } from "./daily_documents.ts";

/**
 * The page of a day whose title somebody has typed as days are called here. It is made when there is none. A file of its own: the first
 * screen has no use for it.
 */
export async function findDayTitled(title: string, owner = currentKnowledgeBaseId()): Promise<ZibObject | undefined> {
  const { dayOfTitle } = await import("./day_title.ts");
  const day = dayOfTitle(title.trim(), await getDateFormatFromDb());
  return day && getOrCreateDailyDocument(day, owner);
}
