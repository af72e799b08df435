import { useEffect } from "react";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { useLatestRef } from "./use_latest_ref.ts";

/**
 * For a view that holds back what is done in it, until a pause or until its field is left: writes that when the view goes, and
 * before the window does. Neither leaves the field first.
 */
export function useUnwrittenWork(has: () => boolean, write: () => unknown): void {
  const latest = useLatestRef({ has, write });
  useEffect(() => {
    const forgetWork = unwrittenWork.add({
      has: () => latest.current.has(),
      write: async () => void (await latest.current.write()),
    });
    return () => {
      forgetWork();
      if (latest.current.has()) void latest.current.write();
    };
  }, [latest]);
}
