import type { ReactElement } from "react";
import { Omnibar } from "#client/finder/omnibar/omnibar.tsx";
import type { OmnibarEntry } from "#client/finder/omnibar/omnibar_entries.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DAILY_DOCUMENT_PLACEHOLDER } from "#client/search/search_hits.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

interface FolderSearchProps {
  /** What is to be put somewhere, and where it is now. */
  excludedIds?: readonly string[];
  /** Nothing stands for the top level. */
  onChoose(folder: ZibObject | undefined): unknown;
}

/** The usual search, for folders alone. */
export function FolderSearch({ excludedIds, onChoose }: FolderSearchProps): ReactElement {
  return (
    <Omnibar
      kind="quickAddTarget"
      onlyFolders
      zibIds={excludedIds}
      numResults={50}
      onSelectResult={async (entry) => onChoose(await zibOf(entry))}
      className="h-[min(420px,60vh)]"
    />
  );
}

/** Of the day's page, which is made when there is none. */
export async function zibOf(entry: OmnibarEntry): Promise<ZibObject | undefined> {
  if (entry.type === DAILY_DOCUMENT_PLACEHOLDER) return getTodaysDocument();
  return entry.type === "zib" ? getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(entry.zibId) : undefined;
}
