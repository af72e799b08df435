import type { ReactElement } from "react";
import { Omnibar } from "#client/finder/omnibar/omnibar.tsx";
import { zibOf } from "#client/finder/omnibar/omnibar_choices.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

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
