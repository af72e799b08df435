/*
 * Shows moderators the runs of the curriculum's pipelines and lets them replace what a run made.
 * Two of the pages only arrange tables, for the whole curriculum or for one lesson. The third
 * looks up a run by its id, opens its data as JSON text, and posts the edited data back. That path
 * goes from `RunOverride` through `FoundRun` and `findRun` to `RunEditor`, which is drawn with a
 * run already found.
 */
import { type ReactElement, useState } from "react";
import { parseJsonContainer } from "#client/admin/ai/payloads.tsx";
import { pages } from "#client/model/decks/needs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { PageHeading } from "#client/ui/display/text.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { Loaded } from "../cells/admin_sections.tsx";
import { adminPost, useAdminLoadOnOpen } from "../requests.ts";
import { idsOfRun, knownPipelines, type PipelineRun, pipelineRuns, resourceIdOfLesson } from "./pipeline_runs.ts";
import { AllPipelineRunsTable, PipelineRunsTable } from "./pipeline_runs_tables.tsx";

/** Runs of the whole curriculum. */
export function PipelineRunsPage(): ReactElement {
  return (
    <>
      <PipelineRunsTable kind="latest" />
      <PipelineRunsTable kind="live" />
    </>
  );
}

const pageLook = "flex h-full select-text flex-col gap-5 overflow-y-auto px-8 py-6";

/** What was made for one lesson. */
export function LessonModeration({ lessonId }: { lessonId: string }): ReactElement {
  const resourceId = resourceIdOfLesson(lessonId);
  // The key makes React build the page anew for another lesson, so no table keeps state from the
  // one before.
  return (
    <div key={lessonId} className={pageLook}>
      <PageHeading>Lesson {lessonId}</PageHeading>
      <PipelineRunsTable kind="live" resourceId={resourceId} />
      <PipelineRunsTable kind="latest" resourceId={resourceId} />
      <AllPipelineRunsTable resourceId={resourceId} />
    </div>
  );
}

interface RunIds {
  pipelineCacheId: string;
  /** For what it was made. Without it, only the latest runs are looked through. */
  resourceId?: string;
}

/** A moderator writes what a pipeline should have made. */
export function RunOverride(ids: RunIds): ReactElement {
  return (
    <div className={pageLook}>
      <PageHeading>Edit a pipeline run</PageHeading>
      <FoundRun key={ids.pipelineCacheId} {...ids} />
    </div>
  );
}

/**
 * Loading is kept apart from editing, so that the editor can take its first text straight from the
 * run.
 */
function FoundRun(ids: RunIds): ReactElement {
  const found = useAdminLoadOnOpen(() => findRun(ids));
  return <Loaded from={found}>{(run) => <RunEditor run={run} />}</Loaded>;
}

async function findRun({ pipelineCacheId, resourceId }: RunIds): Promise<PipelineRun> {
  const runs = resourceId
    ? await adminPost("/mcat_moderator/get_all_for_resource", { resourceId })
    : await adminPost("/mcat_moderator/get_latest_run_for_all");
  // The server is asked for a list, not for one run, so the id is looked for here, after `parse`
  // has checked the reply.
  const run = pipelineRuns.parse(runs).find((each) => each.pipelineCacheId === pipelineCacheId);
  // Fails the load, so the editor is not drawn without a run.
  if (!run) throw new Error("There is no such run.");
  return run;
}

function RunEditor({ run }: { run: PipelineRun }): ReactElement {
  const { resourceId, pipelineId } = idsOfRun(run);
  // Read once, when the editor mounts; a later `run` prop would not replace what was typed.
  // `JSON.stringify` gives undefined for a missing cache, and the text then starts empty.
  const [text, setText] = useState(() => JSON.stringify(run.cache, null, 2) ?? "");
  // Parsed again at each render. The one result drives the error under the field, the button's
  // disabled state and the data that is posted.
  const cache = parseJsonContainer(text);
  // Declining the question ends it before anything is sent. A failed request is caught here,
  // logged and shown as a toast; the page stays open with the text, so the moderator can try
  // again. Leaving for the Admin page comes after the post has succeeded.
  const { isLoading, run: publish } = useAsyncAction(async () => {
    if (!(await confirmUser("Publish this in place of what the pipeline has made?"))) return;
    try {
      await adminPost("/mcat_moderator/override_run", { pipelineCacheId: run.pipelineCacheId, cache });
      toast.success("Published");
      pages().open("Admin", {}, { panel: "pipelineRuns" });
    } catch (error) {
      console.error("Overriding a run failed", error);
      toast.error(messageOf(error));
    }
  });
  return (
    <div className="flex max-w-[900px] flex-col items-start gap-3 text-ui">
      <p className="zq-clr-content-secondary">
        {knownPipelines[pipelineId] ?? pipelineId} of {resourceId}
      </p>
      <TextArea
        aria-label="Data"
        rows={20}
        value={text}
        onChange={setText}
        error={cache ? undefined : "This is no JSON."}
        className="w-full font-mono"
      />
      <Button kind="primary" disabled={!cache} isLoading={isLoading} onClick={() => void publish()}>
        Republish
      </Button>
    </div>
  );
}
