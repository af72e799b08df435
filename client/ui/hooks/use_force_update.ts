import { useEffect, useReducer, useRef } from "react";
import { flushSync } from "react-dom";

/** Renders the component again, before the call returns unless `dontRunSynchronously` is set. */
export function useForceUpdate(): (options?: { dontRunSynchronously?: boolean }) => void {
  const [, count] = useReducer((times: number) => times + 1, 0);
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return ({ dontRunSynchronously = false } = {}) => {
    if (!isMounted.current) return;
    if (dontRunSynchronously) count();
    else flushSync(count);
  };
}
