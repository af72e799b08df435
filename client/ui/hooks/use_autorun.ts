import { type DependencyList, useEffect } from "react";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { useLatestRef } from "./use_latest_ref.ts";

/** Runs `fn` while the component is shown: at once, and again whenever a reactive value that it read changes. */
export function useAutorun(fn: () => void, name: string, deps: DependencyList = []): void {
  const latest = useLatestRef(fn);
  useEffect(
    () => {
      const computation = Tracker.autorun(() => latest.current(), `use-${name}`);
      return () => computation.stop(`${name}-stop`);
    },
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what restarts it
    deps,
  );
}
