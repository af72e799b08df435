import { useEffect } from "react";
import type { RecordedWrite } from "#client/model/undo/undo_history.ts";
import { useLatestRef } from "../hooks/use_latest_ref.ts";

/** Gets all writes of the step as well. */
type Concerns = (write: RecordedWrite, ofStep: readonly RecordedWrite[]) => boolean;

const shown: (() => Concerns)[] = [];

/** Pages without a document take back only what they show: an edit elsewhere would be gone unseen. */
export const pageUndo = {
  concerns: (writes: readonly RecordedWrite[]): boolean =>
    shown.some((get) => writes.some((write) => get()(write, writes))),
};

/** While the component is there, the keys for undo take back what `concerns` is true for. */
export function usePageUndo(concerns: Concerns): void {
  const latest = useLatestRef(concerns);
  useEffect(() => {
    const get = () => latest.current;
    shown.push(get);
    return () => void shown.splice(shown.indexOf(get), 1);
  }, [latest]);
}
