/*
 * Finds out whether a note is gone, and offers a way to all notes in its place. The hook looks the
 * note up once and again after changes that may have removed or restored it; the component only
 * draws the message.
 */
import { type ReactElement, useEffect, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { router } from "../routes/page_router.ts";

/** Whether the note is known to be gone: not while it only has not been read yet. */
export function useIsMissing(zibId: string): boolean {
  // Starts as false, so nothing is called missing before the first look-up has answered.
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    const collection = getZibCollection(CURRENT_KNOWLEDGE_BASE);
    const look = async () => setMissing(!(await collection.findOneAsync(zibId)));
    void look();
    // It may also come back, by an undo.
    return collection.ReactiveStore.changes.addListener(({ _id, paths }) => {
      // A change that names paths is passed over, which spares a look-up for each edit of a field.
      if (_id === zibId && !paths) void look();
    });
  }, [zibId]);
  return isMissing;
}

export function MissingDocument(): ReactElement {
  return (
    <EmptyState
      icon={TextDocumentIcon}
      title={translate("This note is no longer there")}
      action={<Button onClick={() => router.go("Notes")}>{translate("All notes")}</Button>}
      className="pt-32"
    >
      {translate("It was deleted here or in another window.")}
    </EmptyState>
  );
}
