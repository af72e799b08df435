/*
 * Lets an admin type a pipeline and a run ID, follows that run live, and offers to drop its prompt
 * answers from the AI cache. What is typed and what is followed are held apart, so a connection is
 * made on submit and not while typing. FollowedRun copies each change of the connection's store
 * into React state, and the nodes parsed from it feed both the viewer and the delete button.
 */
import { type ReactElement, useEffect, useMemo, useState } from "react";
import { PromptPipelineRunConnection } from "#client/ai_calls/runs/run_connection.ts";
import type { RunState } from "#client/ai_calls/runs/run_store.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { adminPost } from "../requests.ts";
import { cachedPromptsOf, type PromptPipelineNode, pipelineNodes } from "./pipeline_graph.ts";
import { PipelineViewer } from "./pipeline_viewer.tsx";

interface RunId {
  pipelineId: string;
  runId: string;
}

/** Looks into one run of a pipeline, also while it goes on. */
export function PromptPipelinePage(): ReactElement {
  // Raw text of the fields, spaces included; trimming happens in the check and on opening, so that
  // typing is never altered.
  const [typed, setTyped] = useState<RunId>({ pipelineId: "interactive-learn", runId: "" });
  // Set only by a submit. The key built from it in the markup mounts a new FollowedRun for another
  // run, which starts again at "running" with no error or nodes left over.
  const [followed, setFollowed] = useState<RunId>();
  const isWhole = typed.pipelineId.trim() !== "" && typed.runId.trim() !== "";
  const open = () => setFollowed({ pipelineId: typed.pipelineId.trim(), runId: typed.runId.trim() });
  return (
    <>
      <form
        className="flex flex-wrap items-end gap-3"
        onSubmit={(event) => {
          event.preventDefault();
          // Holds to the same condition that enables the button, so a submit with a blank field
          // opens nothing.
          if (isWhole) open();
        }}
      >
        <TextField
          label="Pipeline"
          value={typed.pipelineId}
          onChange={(pipelineId) => setTyped({ ...typed, pipelineId })}
          className="w-60"
        />
        <TextField
          label="Run ID"
          value={typed.runId}
          onChange={(runId) => setTyped({ ...typed, runId })}
          className="w-80"
        />
        <Button type="submit" kind="primary" disabled={!isWhole}>
          Open run
        </Button>
      </form>
      {followed && <FollowedRun key={`${followed.pipelineId} ${followed.runId}`} {...followed} />}
    </>
  );
}

const statusLabels = { running: "Running", done: "Done", failed: "Failed" };

function FollowedRun({ pipelineId, runId }: RunId): ReactElement {
  // A copy of the three store fields drawn here. The store changes in place, so React needs a
  // fresh object to notice.
  const [{ status, error, debug }, setRun] = useState<Pick<RunState, "status" | "error" | "debug">>({
    status: "running",
  });
  useEffect(() => {
    const connection = new PromptPipelineRunConnection(pipelineId, { attachRunId: runId });
    const { store } = connection;
    // Subscribed before start(), so that no change made while starting is missed.
    const end = store.subscribe(() => setRun({ status: store.status, error: store.error, debug: store.debug }));
    connection.start();
    return () => {
      // Unsubscribes first, so whatever stop() still changes in the store no longer sets state
      // here.
      end();
      connection.stop();
    };
  }, [pipelineId, runId]);
  // Until debug arrives, parse gets undefined, and the code below counts on a list even then. A
  // change of status or error alone keeps the same debug object and so the same array, which
  // spares the viewer a new layout.
  const nodes = useMemo(() => pipelineNodes.parse(debug?.nodes), [debug]);
  return (
    <>
      <div role="status" className="flex flex-wrap items-center gap-2 text-ui">
        {status === "running" && <Spinner size="small" />}
        <span className="font-medium">{statusLabels[status]}</span>
        {error && <span className="zq-clr-content-danger">{error.message}</span>}
      </div>
      {nodes.length > 0 && <ForgetAnswers nodes={nodes} />}
      {nodes.length > 0 && <PipelineViewer nodes={nodes} />}
      {debug && nodes.length === 0 && <p className="text-ui zq-clr-content-tertiary">This run has told of no steps.</p>}
    </>
  );
}

/** So that the next run asks the models again. */
function ForgetAnswers({ nodes }: { nodes: readonly PromptPipelineNode[] }): ReactElement {
  const [includeBeforePage, setIncludeBeforePage] = useState(false);
  const [failures, setFailures] = useState<readonly string[]>([]);
  const numPrompts = cachedPromptsOf(nodes, includeBeforePage).length;
  // The closure keeps the nodes and the checkbox value of the render that was clicked. If the run
  // goes on while the question is open, the deletion still covers the steps that were counted in
  // it.
  const { isLoading, run } = useAsyncAction(async () => {
    if (!(await confirmUser(`Delete the kept answers of ${numPrompts} prompt calls from the AI cache?`))) return;
    const failed = await deletePromptGraphFromAiCache(nodes, includeBeforePage);
    // Replaces the list of the last try, so a full success also clears old failures. Declining the
    // question leaves them standing.
    setFailures(failed);
    if (failed.length === 0) toast.success("Deleted from the AI cache");
  });
  return (
    <div className="flex flex-col gap-2 text-ui">
      <div className="flex flex-wrap items-center gap-4">
        <Button isLoading={isLoading} disabled={numPrompts === 0} onClick={() => void run()}>
          Delete answers from AI cache
        </Button>
        <Checkbox
          label="Also of steps before the current page"
          checked={includeBeforePage}
          onChange={setIncludeBeforePage}
        />
      </div>
      {failures.length > 0 && (
        <ul role="alert" className="zq-clr-content-danger">
          {failures.map((failure, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two may read the same
            <li key={i}>{failure}</li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** Tries all of them, and answers what went wrong. */
async function deletePromptGraphFromAiCache(
  nodes: readonly PromptPipelineNode[],
  includeBeforePage: boolean,
): Promise<string[]> {
  const prompts = cachedPromptsOf(nodes, includeBeforePage);
  // allSettled waits for every request even if some reject, and keeps their order, so results[i]
  // belongs to prompts[i]. If the second of three fails, the answer is one line with the name from
  // prompts[1].
  const results = await Promise.allSettled(prompts.map((prompt) => adminPost("/ai/delete_from_ai_cache", prompt)));
  return results.flatMap((result, i) =>
    result.status === "rejected" ? [`${prompts[i].promptName}: ${messageOf(result.reason)}`] : [],
  );
}
