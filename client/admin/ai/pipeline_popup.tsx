/*
 * Opens a page-sized popup with the steps of a run whose store the caller owns; nothing here
 * starts or stops it. RunSteps keeps no copy, but renders again on each change and reads the store
 * afresh.
 */
import { type ReactElement, useEffect, useReducer } from "react";
import type { RunStore } from "#client/ai_calls/runs/run_store.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { pipelineNodes } from "./pipeline_graph.ts";
import { PipelineViewer } from "./pipeline_viewer.tsx";

/** Shows the steps of a run that this page follows, also while it goes on. */
export function openPipelineRun({ pipelineId, store }: { pipelineId: string; store: RunStore }): void {
  setPopupContent(<RunSteps store={store} />, { title: pipelineId, size: "page" });
}

function RunSteps({ store }: { store: RunStore }): ReactElement {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  // The unsubscribe function that subscribe returns serves as the effect's cleanup.
  useEffect(() => store.subscribe(redraw), [store]);
  const nodes = pipelineNodes.parse(store.debug?.nodes);
  return nodes.length > 0 ? (
    <PipelineViewer nodes={nodes} />
  ) : (
    <p className="text-ui">This run has told of no steps.</p>
  );
}
