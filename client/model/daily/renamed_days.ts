import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { parseDayText } from "../todos/calendar_days.ts";
import { forEachZibWithPowerup } from "../upgrades/stored_documents.ts";
import { dayOfDailyDocument } from "./daily_documents.ts";
import { dayTitle } from "./day_title.ts";

/** After the user has chosen another format for dates. Documents with a title of the user's own keep it. In the heavy worker. */
export async function renameDailyDocuments(knowledgeBaseId: string, from: string, to: string): Promise<void> {
  const { DailyDocument } = BuiltInPowerupCode;
  await forEachZibWithPowerup({ knowledgeBaseId }, "renameDailyDocuments", DailyDocument, async (zib) => {
    const day = parseDayText(dayOfDailyDocument(zib));
    if (!day || !RichTextStore.equals(zib.key, [dayTitle(day, from)])) return;
    await zib.update({ [ZibFieldKeys.KEY]: [dayTitle(day, to)] }, { dontAddToUndoRedo: true });
  });
}
