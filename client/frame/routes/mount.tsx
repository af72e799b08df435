import type { ComponentType, ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";

interface Screen {
  layout: ComponentType<any>;
  props: object;
}

const mounted = new ReactiveVar<Screen | undefined>(undefined, undefined, "mountedScreen");

/** Replaces what the whole window shows. The same layout stays in place and gets the new properties. */
export function mount<P extends object>(layout: ComponentType<P>, props: P): void {
  mounted.set({ layout, props });
}

export function MountedScreen(): ReactElement | null {
  const screen = mounted.useHook();
  return screen ? <screen.layout {...screen.props} /> : null;
}
