/*
 * Lists the recent pipeline runs, each with its start time, its status and a button that hands the
 * run to the page. The list comes from `recentRuns`, while each row follows the store of its own
 * run.
 */
import { type ReactElement, useEffect, useReducer } from "react";
import { type RecentRun, recentRuns } from "#client/ai_calls/runs/recent_runs.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { pageInside } from "./needs.ts";

/** Runs of the backend's pipelines since the panel is open. */
export function PipelineRunsView(): ReactElement {
  const runs = recentRuns.useHook();
  if (runs.length === 0) return <p>None since the panel was opened.</p>;
  // The key joins start time and id, since one pipeline may run several times.
  return (
    <>
      {runs.map((run) => (
        <PromptPipelineRunRow key={`${run.startedAt} ${run.pipelineId}`} run={run} />
      ))}
    </>
  );
}

function PromptPipelineRunRow({ run }: { run: RecentRun }): ReactElement {
  const { pipelineId, startedAt, store } = run;
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  // The row reads `store` directly during render, so each notification must force a redraw. What
  // `subscribe` returns serves as the effect's cleanup.
  useEffect(() => store.subscribe(redraw), [store]);
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
      <code className="[overflow-wrap:anywhere]">{pipelineId}</code>
      <span>
        {new Date(startedAt).toLocaleTimeString()} · {store.status}
      </span>
      <Button size="small" disabled={!store.debug} onClick={() => void pageInside().openPipelineRun?.(run)}>
        Prompt Pipeline
      </Button>
    </div>
  );
}
