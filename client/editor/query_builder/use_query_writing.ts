import { useRef, useState } from "react";
import type { SearchQuery } from "#client/records/search_query.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";

const WRITE_AFTER_MS = 400;

/**
 * What is found follows the edits of a query, but not every key: each write is a step for undo. The last edit is written in the
 * next pause, when its popup closes, or before the window does.
 */
export function useQueryWriting(write: (query: SearchQuery) => Promise<void>): (query: SearchQuery) => void {
  const latest = useRef<SearchQuery>(undefined);
  const finish = useLatestRef(async () => {
    timer.cancel();
    const query = latest.current;
    latest.current = undefined;
    if (query) await write(query);
  });
  const [timer] = useState(() => new NamedTimer("writeQuery", () => void finish.current(), WRITE_AFTER_MS));
  useUnwrittenWork(() => latest.current !== undefined, finish.current);
  return (query) => {
    latest.current = query;
    timer.startOrRestart();
  };
}
