/*
 * Loads the stored statistics, checks them against the schema of the screen and hands them to its
 * render function. A button above them starts a new computation on the server, asks for its
 * progress until it ends, and then loads the record again through the same `load`. So the screens
 * themselves know nothing of loading, errors or jobs.
 */
import dayjs from "dayjs";
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { z } from "zod";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { count, optionalNumber } from "../answer_forms.ts";
import { adminPost, useAdminLoadOnOpen } from "../requests.ts";

interface StatisticsFrameProps<T> {
  /** Reads what the screen shows out of the whole record. */
  form: z.ZodType<T>;
  /** Nothing: the statistics were never computed. */
  children(record: T | null): ReactNode;
}

/** The statistics that the backend has computed and stored. It computes them anew when somebody asks for it. */
export function StatisticsFrame<T>({ form, children }: StatisticsFrameProps<T>): ReactElement {
  const { state, data, error, load } = useAdminLoadOnOpen(async () => {
    const answer: unknown = await adminPost("/admin/stats");
    // null passes too, since typeof null is "object": it is the answer when no statistics exist.
    // The nullable form below then accepts it.
    const isRecord = typeof answer === "object" && !Array.isArray(answer);
    const read = isRecord ? form.nullable().safeParse(answer) : undefined;
    if (!read?.success) throw new Error("The server sent something else.");
    // Wrapped in an object so that a null record is still truthy data; bare, it would look like
    // "not loaded yet" and leave the spinner on.
    return { record: read.data };
  });
  if (state === "failed") {
    return (
      <div role="alert" className="flex flex-col items-start gap-2 text-ui">
        <p className="font-medium">Failed to load stats.</p>
        <p className="zq-clr-content-danger">{messageOf(error)}</p>
        <Button onClick={() => void load()}>Try Again</Button>
      </div>
    );
  }
  if (!data) return <CenteredSpinner />;
  return (
    <>
      <Recompute onDone={load} />
      {children(data.record)}
    </>
  );
}

/**
 * A state outside the list is read as "failed", which ends the polling instead of letting it go on
 * without end.
 */
const jobProgress = z.object({
  state: z.enum(["waiting", "running", "done", "failed"]).catch("failed"),
  progressPercent: count,
  reachedAt: optionalNumber,
});
type JobProgress = z.output<typeof jobProgress>;

const stateLabels = { waiting: "Waiting", running: "Computing", done: "Done", failed: "Failed" };
const ASK_AGAIN_MS = 2000;

/** Asking for it while it goes on tells how far it is. */
function Recompute({ onDone }: { onDone(): Promise<void> }): ReactElement {
  const [progress, setProgress] = useState<JobProgress>();
  const leaving = useRef<AbortController>(undefined);
  // Runs when the component goes away and stops the polling that may still be under way. The ref
  // is read at that moment, so it is the controller of the latest run.
  useEffect(() => () => leaving.current?.abort(), []);

  const { isLoading, run } = useAsyncAction(async () => {
    // A controller can't be reset once aborted, so a run needs its own.
    leaving.current = new AbortController();
    const { signal } = leaving.current;
    try {
      while (true) {
        // The same request starts the job and, while it runs, reports on it, so the loop needs no
        // second address.
        const now = jobProgress.parse(await adminPost("/admin/recompute_stats"));
        // The component may have gone while the request was under way; its answer is then dropped.
        if (signal.aborted) return;
        setProgress(now);
        // Awaited inside the try, so that a rejection from onDone ends in the toast below as well.
        if (now.state === "done") return await onDone();
        if (now.state === "failed") return;
        await sleep(ASK_AGAIN_MS, signal);
      }
    } catch {
      // Leaving the screen is no error, so it clears nothing and shows no toast.
      if (signal.aborted) return;
      setProgress(undefined);
      toast.error("Server error", { id: "adminServerError" });
    }
  });
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2 text-ui">
      <Button isLoading={isLoading} onClick={() => void run()}>
        Recompute Stats
      </Button>
      {progress && <Progress {...progress} />}
    </div>
  );
}

function Progress({ state, progressPercent, reachedAt }: JobProgress): ReactElement {
  // Kept within 0 and 100 for the bar and both texts: a report of 104 shows as 100.
  const percent = Math.min(100, Math.max(0, progressPercent));
  return (
    <div role="status" className="flex flex-wrap items-center gap-x-3">
      <span className="font-medium">{stateLabels[state]}</span>
      <span>{percent}% complete</span>
      <span className="w-40">
        <ProgressBar percentage={percent} aria-label="Statistics" />
      </span>
      {reachedAt !== undefined && (
        <span className="zq-clr-content-tertiary">
          Reached {percent}% at {dayjs(reachedAt).format("MMM D, YYYY h:mm:ss A")}
        </span>
      )}
    </div>
  );
}
