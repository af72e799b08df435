import type { ComponentType, ReactElement } from "react";
import type { RecentRun } from "#client/ai_calls/runs/recent_runs.ts";
import { service } from "#libs/shared/service.ts";

/** Of the window around the screens. */
// Filled in client/start/feature_places/developer_tools.ts
export const pageInside = service<{
  /** Paths, the nearest first. Reactive. */
  history(): { back: readonly string[]; current: string; forward: readonly string[] };
  goBack(): void;
  goForward(): void;
  PluginsView?: ComponentType;
  /** What somebody saw when this usage event came, or else the fallback. */
  FlowPreview?: ComponentType<{ trackable: string; fallback: ReactElement | null; scale: number }>;
  /** The practice on screen. */
  QueueView?: ComponentType;
  /** Shows the steps of a run. */
  openPipelineRun?(run: RecentRun): Promise<void>;
  /** Opens the console for staff with what the call has sent. */
  openInAiConsole?(call: { promptName: string; payload: Record<string, unknown> }): Promise<void>;
}>("pageInside", { history: () => ({ back: [], current: "", forward: [] }), goBack() {}, goForward() {} });
