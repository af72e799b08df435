import { type DependencyList, type Dispatch, type SetStateAction, useEffect, useState } from "react";

const TYPING_PAUSE_MS = 400;

/**
 * What a search on a server finds for what is typed. It is asked when the typing pauses, and `nothing` stands there meanwhile; what
 * comes for earlier words is dropped. Without a `search` nothing is asked. `search` tells of its failure in what it answers.
 */
export function useSearchAfterTyping<Found>(
  nothing: Found,
  search: (() => Promise<Found>) | undefined,
  deps: DependencyList,
): [Found, Dispatch<SetStateAction<Found>>] {
  const [found, setFound] = useState(nothing);
  useEffect(
    () => {
      setFound(() => nothing);
      if (!search) return;
      let isWanted = true;
      const timer = setTimeout(async () => {
        const answer = await search();
        if (isWanted) setFound(() => answer);
      }, TYPING_PAUSE_MS);
      return () => {
        isWanted = false;
        clearTimeout(timer);
      };
    },
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what the search depends on
    deps,
  );
  return [found, setFound];
}
