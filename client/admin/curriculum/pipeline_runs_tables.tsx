/*
 * Shows the runs of the lesson pipelines as admin tables and offers the actions that belong to
 * each run. Both exported tables hand RunsTable a path, a filter and a rule for verifying; it
 * loads the list once, parses it and draws one row for each run left. What a row offers depends on
 * the status and pipeline of its run. The buttons that ask the backend go through useStep, which
 * turns a failure into a toast. After verifying or removing, the row calls reload, which asks for
 * the whole list again, so no row changes its own run.
 */
import dayjs from "dayjs";
import { type ReactElement, type ReactNode, useState } from "react";
import { copyWithToast } from "#client/admin/ai/copying.tsx";
import { failedPromptCall } from "#client/admin/ai/debug_info.ts";
import { loadAiDebugInfo, showAiDebugInfo } from "#client/admin/ai/debug_info_page.tsx";
import { pages } from "#client/model/decks/needs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { hasRight } from "#client/settings/account/accounts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { HoverPopup } from "#client/ui/popups/hover_popup.tsx";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSection, Loaded } from "../cells/admin_sections.tsx";
import { formatCount } from "../cells/percents.ts";
import { adminPost, useAdminLoadOnOpen } from "../requests.ts";
import {
  allKnownRuns,
  articlesOfRun,
  idsOfRun,
  knownPipelines,
  lessonIdFromResourceId,
  lessonRuns,
  newestRuns,
  type PipelineRun,
  pipelineRuns,
  shortDiff,
  whyNotVerified,
} from "./pipeline_runs.ts";

interface PipelineRunsTableProps {
  /** "live" is what learners see. */
  kind: "latest" | "live";
  /** Missing: of the whole curriculum. */
  resourceId?: string;
}

/**
 * The kind goes into both the title and the path: "live" asks
 * /mcat_moderator/get_live_run_for_all. With a resourceId the runs are sorted by their names,
 * without one by their time. Here the table holds back no Verify button; the row still does so for
 * outlines, failures and removed runs.
 */
export function PipelineRunsTable({ kind, resourceId }: PipelineRunsTableProps): ReactElement {
  return (
    <RunsTable
      key={resourceId}
      title={`${kind === "latest" ? "Latest" : "Live"} Pipeline Runs`}
      path={`/mcat_moderator/get_${kind}_run_for_all`}
      resourceId={resourceId}
      choose={(runs) => lessonRuns(runs, resourceId !== undefined)}
      mayVerify={() => () => true}
    />
  );
}

/** What was ever made for one lesson, each run with what it has changed. */
export function AllPipelineRunsTable({ resourceId }: { resourceId: string }): ReactElement {
  // The key makes React build a new table when the lesson changes. RunsTable loads only once in
  // its life, so without the key it would go on showing the runs of the lesson before.
  return (
    <RunsTable
      key={resourceId}
      title="All Pipeline Runs"
      path="/mcat_moderator/get_all_for_resource"
      resourceId={resourceId}
      choose={allKnownRuns}
      mayVerify={(runs) => {
        // Worked out once for the whole list, then asked for each row. Of two runs of
        // "lesson_12:get_cards_for_lesson" with createdAt 100 and 200, only the one of 200 gets
        // the button.
        const newest = newestRuns(runs);
        return ({ pipelineCacheId }) => newest.has(pipelineCacheId);
      }}
      includeDiff
    />
  );
}

interface RunsTableProps {
  title: string;
  path: string;
  resourceId: string | undefined;
  choose(runs: readonly PipelineRun[]): readonly PipelineRun[];
  /**
   * Gets the whole loaded list, before choose has filtered it, and returns the test for a single
   * run.
   */
  mayVerify(runs: readonly PipelineRun[]): (run: PipelineRun) => boolean;
  includeDiff?: boolean;
}

function RunsTable({ title, path, resourceId, choose, mayVerify, includeDiff = false }: RunsTableProps): ReactElement {
  // A refusal of the backend and an answer that doesn't parse end alike: the load fails with a
  // toast.
  const loading = useAdminLoadOnOpen(async () => pipelineRuns.parse(await adminPost(path, { resourceId })));
  // A table of one resource would repeat the same ID in each row, so the column appears only
  // without a resourceId.
  const showResourceId = resourceId === undefined;
  const table = (all: readonly PipelineRun[]) => {
    const isVerifiable = mayVerify(all);
    const runs = choose(all);
    // Judged after the filter: a list that holds only runs of other resources gives this text too.
    if (runs.length === 0) return <p className="zq-clr-content-tertiary">There is no run yet.</p>;
    return (
      <div className="max-h-[800px] max-w-full overflow-auto">
        <Table>
          <PipelineRunsHeader showResourceId={showResourceId} includeDiff={includeDiff} />
          <Table.Body>
            {runs.map((run) => (
              <PipelineRunRow
                key={run.pipelineCacheId}
                run={run}
                allowVerify={isVerifiable(run)}
                reload={() => void loading.load()}
                showResourceId={showResourceId}
                includeDiff={includeDiff}
              />
            ))}
          </Table.Body>
        </Table>
      </div>
    );
  };
  return (
    <AdminSection title={title}>
      <Loaded from={loading}>{table}</Loaded>
    </AdminSection>
  );
}

interface ColumnsProps {
  showResourceId: boolean;
  includeDiff: boolean;
}

function PipelineRunsHeader({ showResourceId, includeDiff }: ColumnsProps): ReactElement {
  // The order must match the cells of PipelineRunRow. A flag that is off leaves false in the list,
  // which draws nothing. One flag on gives 9 columns, none gives 8.
  const columns = [
    showResourceId && "Resource ID",
    ...["Pipeline ID", "Status", "Verified By", "Override", "Created At Time", "AI Debug Info", "Data", "Buttons"],
    includeDiff && "Diff",
  ];
  return (
    <Table.Header>
      <Table.Row>{columns.map((label) => label && <Table.HeaderCell key={label}>{label}</Table.HeaderCell>)}</Table.Row>
    </Table.Header>
  );
}

interface PipelineRunRowProps extends ColumnsProps {
  run: PipelineRun;
  allowVerify: boolean;
  reload(): void;
}

/**
 * Takes milliseconds since 1970 and shows them in the time zone of the browser.
 */
const timeText = (time: number) => dayjs(time).format("MMM D, YYYY h:mm A");

function PipelineRunRow({ run, allowVerify, reload, showResourceId, includeDiff }: PipelineRunRowProps): ReactElement {
  const { status, modEditedUserId, createdAt, diff } = run;
  // "lesson_12:get_cards_for_lesson" gives "lesson_12" and "get_cards_for_lesson". A pipeline
  // without a known name is shown by its ID.
  const { resourceId, pipelineId } = idsOfRun(run);
  return (
    <Table.Row className={status === "removed" ? "opacity-30" : ""}>
      {showResourceId && <Table.Cell>{resourceId}</Table.Cell>}
      <Table.Cell>{knownPipelines[pipelineId] ?? pipelineId}</Table.Cell>
      <Table.Cell>
        {status === "success" && "✅"}
        {status === "mod_edited" && `Written By ${modEditedUserId}`}
        {status === "failure" && <FailedRunActions run={run} />}
      </Table.Cell>
      <Table.Cell>
        {whyNotVerified(run) ?? <VerifyControl run={run} allowVerify={allowVerify} reload={reload} />}
      </Table.Cell>
      <Table.Cell>
        <Override run={run} />
      </Table.Cell>
      <Table.Cell>{timeText(createdAt)}</Table.Cell>
      <Table.Cell>{hasRight("ADMIN_AI_PROMPT_TEXT") && <DebugActions run={run} reload={reload} />}</Table.Cell>
      <Table.Cell>
        <DataButton data={run.cache} />
      </Table.Cell>
      <Table.Cell>
        <div className="flex gap-1.5">
          {articlesOfRun(run).map(({ label, articleId }) => (
            <ArticleButton key={label} articleId={articleId}>
              {label}
            </ArticleButton>
          ))}
        </div>
      </Table.Cell>
      {includeDiff && <Table.Cell>{diff && <Diff diff={diff} />}</Table.Cell>}
    </Table.Row>
  );
}

/** Each step may fail; the ones after it then don't run. */
function useStep(action: () => Promise<unknown>): { isLoading: boolean; onClick(): void } {
  // The error is caught here because onClick drops the promise, so nobody else would hear of it.
  // An action stops its later steps by throwing. The result has the names of the button's props
  // and is spread into it.
  const { isLoading, run } = useAsyncAction(async () => {
    try {
      await action();
    } catch (error) {
      console.error("A step of the moderation failed", error);
      toast.error(messageOf(error));
    }
  });
  return { isLoading, onClick: () => void run() };
}

function VerifyControl({ run, allowVerify, reload }: Omit<PipelineRunRowProps, keyof ColumnsProps>): ReactNode {
  const { pipelineCacheId, status, verifiedBy } = run;
  // The hook stands before the early returns, since React needs the same hooks at each render. The
  // list is loaded again only when the backend has accepted.
  const verify = useStep(async () => {
    await adminPost("/mcat_moderator/verify_run", { pipelineCacheId });
    toast.success("Verified run");
    reload();
  });
  // A run that has a verifier shows the name in any case, even when it is removed or no longer the
  // newest.
  if (verifiedBy) return verifiedBy;
  if (!allowVerify || status === "removed") return null;
  return (
    <Button size="small" {...verify}>
      Verify
    </Button>
  );
}

function Override({ run }: { run: PipelineRun }): ReactNode {
  const { status, cache, pipelineCacheId } = run;
  const { resourceId, pipelineId } = idsOfRun(run);
  // The status comes first: a removed or failed run offers nothing to view or edit, whatever its
  // pipeline.
  if (status === "removed") return "Removed";
  if (status === "failure") return "Failed";
  if (pipelineId === "get_cards_for_lesson" || pipelineId === "get_quiz_for_lesson") {
    const kind = pipelineId === "get_cards_for_lesson" ? "cards" : "quiz";
    // For these two pipelines articlesOfRun always returns a list with the published article
    // first, so index 0 exists. Without a cache the cell stays empty; a cache without an article
    // ID gives a disabled button.
    return cache ? <ArticleButton articleId={articlesOfRun(run)[0].articleId}>View {kind}</ArticleButton> : null;
  }
  return (
    <Button
      size="small"
      kind="primary"
      onClick={() => pages().open("MCATAdmin.Override", { pipelineCacheId }, { resourceId })}
    >
      Edit & Republish
    </Button>
  );
}

function DebugActions({ run, reload }: { run: PipelineRun; reload(): void }): ReactElement {
  const { aiDebugInfoStoreId, createdAt, modEditedUserId, pipelineCacheId, status } = run;
  // The ID can be asserted because the button is disabled without one.
  const view = useStep(async () => showAiDebugInfo(await loadAiDebugInfo(aiDebugInfoStoreId!)));
  const remove = useStep(async () => {
    const author = modEditedUserId ?? "the pipeline";
    const question = `Are you sure you want to remove this? Written by ${author} at ${timeText(createdAt)}`;
    // Declining ends the step quietly: nothing is sent, and neither toast nor reload follows.
    if (!(await confirmUser(question, { buttonKind: "danger", acceptButtonLabel: "Remove" }))) return;
    await adminPost("/mcat_super_admin/remove_run", { pipelineCacheId });
    toast.success("Removed run");
    reload();
  });
  return (
    <div className="flex gap-1.5">
      <Button size="small" disabled={!aiDebugInfoStoreId} {...view}>
        View AI
      </Button>
      {status !== "removed" && status !== "failure" && (
        <Button size="small" kind="danger" {...remove}>
          Remove
        </Button>
      )}
    </div>
  );
}

const popupLook = "max-h-[60vh] w-[480px] overflow-auto p-3";

function DataButton({ data }: { data: unknown }): ReactElement {
  // Opening the popup also copies the data. JSON.stringify returns undefined for a run without a
  // cache, hence the empty text in its place.
  return (
    <PopupWithTrigger
      onOpen={() => void copyWithToast(JSON.stringify(data) ?? "", "Copied to clipboard")}
      renderContent={() => (
        <div className={popupLook}>
          <JsonViewer src={data} name={null} collapsed={2} />
        </div>
      )}
    >
      <Button size="small">View Data</Button>
    </PopupWithTrigger>
  );
}

/** With Ctrl or Cmd it opens in a tab of its own. */
function ArticleButton({ articleId, children }: { articleId: string | undefined; children: ReactNode }): ReactElement {
  return (
    <Button
      size="small"
      disabled={!articleId}
      onClick={({ ctrlKey, metaKey }) => {
        // The button is disabled without an article, so the ID is present here.
        const path = surroundingWindow().pathForRouteName("Article.show", { articleId: articleId! });
        surroundingWindow().goToPath(path, { inNewTab: ctrlKey || metaKey });
      }}
    >
      {children}
    </Button>
  );
}

function Diff({ diff }: { diff: string }): ReactElement {
  // The button shows at most the first 30 characters and "..."; hovering shows the whole diff, and
  // a click copies the whole, not the short form.
  return (
    <HoverPopup
      openDelay={0}
      renderContent={() => (
        <pre className={`whitespace-pre-wrap break-words font-mono text-xs ${popupLook}`}>{diff}</pre>
      )}
    >
      <button
        type="button"
        className="font-mono text-xs"
        onClick={() => void copyWithToast(diff, "Copied to clipboard")}
      >
        {shortDiff(diff)}
      </button>
    </HoverPopup>
  );
}

function FailedRunActions({ run }: { run: PipelineRun }): ReactElement {
  const { aiDebugInfoStoreId, latestError = "" } = run;
  const { resourceId, pipelineId } = idsOfRun(run);
  // Undefined until a rerun has started. An empty text means that it started but the answer named
  // no debug record: "Runs again." then appears without the button to follow it.
  const [newDebugId, setNewDebugId] = useState<string>();
  // Shared by both buttons. It catches nothing itself, so a failure reaches the step that called
  // it and is shown there.
  const start = async () => {
    // The backend wants the bare ID here: "lesson_12" becomes "12".
    const body = { pipeline: pipelineId, lessonId: lessonIdFromResourceId(resourceId) };
    const answer = await adminPost("/mcat_super_admin/run_pipeline_for_lesson", body);
    setNewDebugId(String(answer?.aiDebugInfoStoreId ?? ""));
  };
  const rerun = useStep(start);
  // Finds the prompt call that failed by way of the debug record and the latest error, deletes its
  // answers from the AI cache and only then starts the pipeline. The order matters: a run started
  // earlier could meet the cached answer again.
  const removeAndRerun = useStep(async () => {
    // The button stays enabled without a debug record, so this error tells why nothing happens.
    if (!aiDebugInfoStoreId) throw new Error("Missing DebugInfoStoreId");
    const { promptName, call } = failedPromptCall(await loadAiDebugInfo(aiDebugInfoStoreId), latestError);
    // Comes before the check of the call, so the name of the prompt is shown even if its call
    // isn't found.
    if (promptName) toast.info(`Prompt to delete: ${promptName}`);
    if (!call) throw new Error("The debug record has no call of this prompt.");
    const body = { promptName: call.promptName, params: call.payload };
    const answer = await adminPost("/ai/delete_from_ai_cache", body);
    // A missing or unreadable count becomes 0, and the rerun goes ahead all the same.
    const deletedCount = formatCount(Number(answer?.deletedCount) || 0);
    toast.info(`Deleted ${deletedCount} items from AI cache. Now rerunning`);
    await start();
  });
  // The button exists only while newDebugId is a non-empty text, which makes the assertion hold.
  const follow = useStep(async () => showAiDebugInfo(await loadAiDebugInfo(newDebugId!)));
  return (
    <div className="flex flex-col items-start gap-1.5" title={latestError}>
      <Button size="small" {...rerun}>
        Failed - Rerun
      </Button>
      {!aiDebugInfoStoreId && <span className="text-sm zq-clr-content-danger">Missing DebugInfoStoreId</span>}
      <Button size="small" {...removeAndRerun}>
        Remove Last And Rerun
      </Button>
      {newDebugId !== undefined && (
        <span role="status" className="flex items-center gap-1.5 text-sm">
          Runs again.
          {newDebugId && (
            <Button size="small" kind="quiet" {...follow}>
              Follow it
            </Button>
          )}
        </span>
      )}
    </div>
  );
}
