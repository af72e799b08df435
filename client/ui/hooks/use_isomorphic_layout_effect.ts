import { createContext, type DependencyList, type EffectCallback, useContext, useEffect, useLayoutEffect } from "react";

/** Set around a tree whose first paint must not wait for its effects. It never changes while the tree is shown. */
const DefersLayoutEffects = createContext(false);

/** A layout effect, or an ordinary one below `DefersLayoutEffects`. */
export function useIsomorphicLayoutEffect(effect: EffectCallback, deps?: DependencyList): void {
  const useChosenEffect = useContext(DefersLayoutEffects) ? useEffect : useLayoutEffect;
  useChosenEffect(effect, deps);
}
