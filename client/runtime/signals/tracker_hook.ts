/** A view hook that runs `fn` reactively and renders the component again whenever a source that `fn` read changes. */
export type TrackerHook = <T>(
  fn: () => T,
  deps: readonly unknown[] | undefined,
  name: string,
  useVariant?: boolean,
) => T;

let implementation: TrackerHook | undefined;
let isRenderingStatically = false;

/** The view layer installs its hook here, so that reactive values can offer hooks without knowing the view library. */
export function setTrackerHookImplementation(hook: TrackerHook): void {
  implementation = hook;
}

/**
 * Only inside view components. `deps` are compared as effects compare theirs; without them `fn` runs at every render.
 * While views are rendered to text the result is read once and nothing is watched.
 */
export const useTrackerReactive: TrackerHook = (fn, deps, name, useVariant = false) => {
  if (implementation) return implementation(fn, deps, name, useVariant);
  if (isRenderingStatically) return fn();
  throw new Error("The tracker hooks have not been initialised");
};

/** True while views are rendered to an HTML text. */
export function isStaticRender(): boolean {
  return isRenderingStatically;
}

export function setStaticRender(value: boolean): void {
  isRenderingStatically = value;
}
