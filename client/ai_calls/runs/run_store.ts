import type { PipelineError } from "./pipeline_requests.ts";

/** A run as far as it is known here. */
export interface RunState {
  status: "running" | "done" | "failed";
  /** Empty until the backend has named it. */
  runId: string;
  /** What the run has made so far. Never changed in place. */
  output: unknown;
  /** Only while the status is "failed". */
  error?: PipelineError;
  /** For those who look into runs. */
  debug?: { nodes: { id: string; kind: string; [field: string]: unknown }[] };
}

/** Tells its listeners of every change, at once. */
export class RunStore implements RunState {
  status: RunState["status"] = "running";
  runId = "";
  output: unknown;
  error?: PipelineError;
  debug?: RunState["debug"];
  private readonly listeners = new Set<() => void>();
  /** While several changes are made as one: whether there was any yet. */
  private together?: { hasChanged: boolean };

  /** Answers what ends it. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  change(fields: Partial<RunState>): void {
    Object.assign(this, fields);
    if (this.together) this.together.hasChanged = true;
    else for (const listener of [...this.listeners]) listener();
  }

  /** Listeners hear of all changes that `change` makes at its end. */
  changeTogether(change: () => void): void {
    const together = { hasChanged: false };
    this.together = together;
    try {
      change();
    } finally {
      this.together = undefined;
    }
    if (together.hasChanged) this.change({});
  }

  /** Leaves the state "failed": the run goes on. */
  followAgain(): void {
    this.change({ status: "running", error: undefined });
  }
}
