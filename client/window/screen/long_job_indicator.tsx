/*
 * Draws a small spinner with a word beside it, or nothing, depending on one flag of the job
 * tracker, which already holds the delay, so no timer is needed here.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { shouldDisplayLongJobsIndicatorDelayed } from "#client/storage/jobs/job_tracker.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";

/** Shows while something behind the screen has been running for several seconds. */
export function LongJobIndicator(): ReactElement | null {
  if (!shouldDisplayLongJobsIndicatorDelayed.useHook()) return null;
  return (
    <span
      className="flex h-[30px] shrink-0 items-center gap-1.5 px-2 text-sm zq-clr-content-tertiary"
      data-test="long-job-indicator"
    >
      <Spinner size={14} />
      {translate("Working…")}
    </span>
  );
}
