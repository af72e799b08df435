import { type DependencyList, type ReactNode, useEffect, useRef, useState } from "react";

/** An effect for changes only: it leaves out the first render. */
export function useEffectAfterMount(effect: () => void, deps: DependencyList): void {
  const isMounted = useRef(false);
  useEffect(
    () => {
      if (isMounted.current) effect();
      isMounted.current = true;
    },
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names them
    deps,
  );
}

/** Its children come after the first render, so never in static markup. */
export function ClientOnly({ children }: { children: ReactNode }): ReactNode {
  const [isMounted, setMounted] = useState(false);
  useEffect(() => setMounted(true), []);
  return isMounted ? children : null;
}
