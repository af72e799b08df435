import { type ComponentType, type LazyExoticComponent, lazy } from "react";

/**
 * A component whose code loads when it is first shown; the nearest suspense boundary shows its fallback meanwhile. The
 * loader gives a module with a default component, or the component itself.
 */
export function lazyComponent<Props>(
  load: () => Promise<ComponentType<Props> | { default: ComponentType<Props> }>,
): LazyExoticComponent<ComponentType<Props>> {
  return lazy(async () => {
    const loaded = await load();
    const hasDefault = "default" in loaded && typeof loaded.default === "function";
    return hasDefault ? loaded : { default: loaded as ComponentType<Props> };
  });
}
