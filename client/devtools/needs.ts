import type { ComponentType } from "react";
import { service } from "#libs/shared/service.ts";

/** Of the window around the screens. */
export const pageInside = service<{
  /** Paths, the nearest first. Reactive. */
  history(): { back: readonly string[]; current: string; forward: readonly string[] };
  goBack(): void;
  goForward(): void;
  PluginsView?: ComponentType;
  /** The practice on screen. */
  QueueView?: ComponentType;
}>("pageInside", { history: () => ({ back: [], current: "", forward: [] }), goBack() {}, goForward() {} });
