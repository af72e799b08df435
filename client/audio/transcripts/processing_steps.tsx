/*
 * Shows the steps of a recording's processing as a list, each with a sign, a label and, after a
 * failure, the reason. It keeps no state of its own: `statusOfStep` derives each status from the
 * given state, and that status picks both the text style and the sign.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { AlertTriangleIcon, CheckCircleActiveIcon, CircleIcon } from "#client/ui/icons/icons.ts";
import {
  type RecordingProcessingState,
  type RecordingProcessingStep,
  recordingProcessingSteps,
  type StepStatus,
  statusOfStep,
} from "./processing.ts";

/**
 * The labels are looked up at each call, not once when the module loads, so they follow the
 * language `translate` uses at that time.
 */
const labelOf = (step: RecordingProcessingStep): string =>
  ({
    saving: translate("Saving recording"),
    transcription: translate("Transcribing audio"),
    cleanup: translate("Identifying key ideas"),
    summary: translate("Generating summary"),
  })[step];

const looks: Record<StepStatus, string> = {
  done: "",
  current: "font-medium",
  failed: "font-semibold zq-clr-content-danger",
  upcoming: "zq-clr-content-tertiary",
};

interface RecordingProcessingStepListProps {
  state: RecordingProcessingState;
  /** Nothing goes on until there is a connection again. */
  isOffline?: boolean;
}

/** How far a recording is on its way to a transcript. */
export function RecordingProcessingStepList({ state, isOffline }: RecordingProcessingStepListProps): ReactElement {
  return (
    <ol className="flex flex-col gap-3 text-ui">
      {recordingProcessingSteps.map((step) => {
        // A step is "failed" only when the state has a `failure`, so the reason shown below
        // belongs to it.
        const real = statusOfStep(step, state);
        // Offline, the current step loses its spinner and looks like one that has yet to begin.
        // Done and failed steps keep their signs.
        const status = isOffline && real === "current" ? "upcoming" : real;
        return (
          <li key={step} className={`flex gap-2.5 ${looks[status]} ${isOffline ? "zq-clr-content-tertiary" : ""}`}>
            <span className="grid size-5 shrink-0 place-items-center">
              <StepSign status={status} />
            </span>
            <span>
              {labelOf(step)}
              {status === "failed" && <span className="block font-normal text-sm">{state.failure?.reason}</span>}
            </span>
          </li>
        );
      })}
    </ol>
  );
}

function StepSign({ status }: { status: StepStatus }): ReactElement {
  if (status === "current") return <Spinner size={16} />;
  if (status === "done") return <CheckCircleActiveIcon size={18} className="zq-clr-content-accent" />;
  return status === "failed" ? <AlertTriangleIcon size={18} /> : <CircleIcon size={18} />;
}
