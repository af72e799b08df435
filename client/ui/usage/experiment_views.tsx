/*
 * Small views for experiments: one chooses between two contents by membership, the other shows an
 * experiment's name above its key.
 */
import type { ReactElement, ReactNode } from "react";
import { getExperimentDisplayName } from "#client/settings/experiments/experiment_definitions.ts";
import type { ExperimentKey } from "#client/settings/experiments/experiment_keys.ts";
import { useIsInExperiment } from "#client/settings/experiments/experiments.ts";

/** Shows `b` to those who are in the experiment, and `a` to everybody else. */
export function ExperimentPageSwitch({
  expKey,
  a,
  b,
}: {
  expKey: ExperimentKey;
  a: ReactNode;
  b: ReactNode;
}): ReactNode {
  // The caller creates both elements, but only the returned one is rendered.
  return useIsInExperiment(expKey) ? b : a;
}

export function ExperimentNameDisplay({
  experimentKey,
  name,
}: {
  experimentKey: ExperimentKey;
  name?: string;
}): ReactElement {
  // Only a missing name is replaced by the display name; an empty string would stay.
  return (
    <span className="flex min-w-0 flex-col">
      <span className="font-medium">{name ?? getExperimentDisplayName(experimentKey)}</span>
      <span className="break-all text-sm zq-clr-content-secondary">{experimentKey}</span>
    </span>
  );
}
