import type { RichText } from "#client/records/rich_text.ts";
import type { ZibAlias } from "#client/records/zib_fields.ts";
import { service } from "#libs/shared/service.ts";

export interface ZibText {
  key: RichText;
  aliases: readonly ZibAlias[];
  /** The day of a daily document, as "2026-03-01". */
  isoDate?: string;
  isFile?: boolean;
}

/** How texts learn what the Zibs that they refer to are called. The collection of Zibs fills this. */
// Filled in client/model/zib/zib_collection.ts
export const zibTexts = service<{
  /** From memory. Wakes the reader when that Zib's text changes. */
  find(id: string, knowledgeBaseId: string): ZibText | undefined;
  load(ids: string[], knowledgeBaseId: string): Promise<unknown>;
}>("zibTexts");

/** What a reference shows: the chosen alias, else the key. Nothing when the Zib is not in memory. */
export function shownText(zib: ZibText | undefined, aliasId: string | undefined): RichText | undefined {
  const alias = zib?.aliases.find((entry) => entry.aliasId === aliasId)?.alias;
  return alias === undefined ? zib?.key : typeof alias === "string" ? [alias] : alias;
}
