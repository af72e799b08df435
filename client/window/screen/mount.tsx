import type { ComponentType, ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { ErrorBoundary } from "../errors/error_boundary.tsx";

interface Screen {
  layout: ComponentType<any>;
  props: object;
}

const mounted = new ReactiveVar<Screen | undefined>(undefined, undefined, "mountedScreen");

/** Replaces what the whole window shows. The same layout stays in place and gets the new properties. */
export function mount<P extends object>(layout: ComponentType<P>, props: P): void {
  mounted.set({ layout, props });
}

export function MountedScreen(): ReactElement {
  const screen = mounted.useHook();
  return <ErrorBoundary resetKey={screen}>{screen && <screen.layout {...screen.props} />}</ErrorBoundary>;
}
