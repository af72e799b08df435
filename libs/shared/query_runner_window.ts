export type RunnerWindowState =
  | { type: "Idle" }
  | { type: "InSwitchWindow" }
  | { type: "InReadWindow" }
  | { type: "InWriteWindow" }
  | { type: "InTransactionWindow"; transactionId: string }
  | { type: "Paused" };

type WindowType = RunnerWindowState["type"];

const possibleTransitions: Record<WindowType, readonly WindowType[]> = {
  Idle: ["InSwitchWindow", "InReadWindow", "Paused"],
  InReadWindow: ["InSwitchWindow"],
  InWriteWindow: ["InSwitchWindow"],
  InTransactionWindow: ["InSwitchWindow"],
  InSwitchWindow: ["InTransactionWindow", "InWriteWindow", "Idle", "Paused"],
  Paused: ["Idle"],
};

/** What a query runner is running: reads together, writes apart from them, a transaction alone. */
export class RunnerWindow {
  private state: RunnerWindowState = { type: "Idle" };

  get(): RunnerWindowState {
    return this.state;
  }

  change(next: RunnerWindowState): void {
    const from = this.state.type;
    if (next.type !== from && !possibleTransitions[from].includes(next.type)) {
      throw new Error(`Transition from ${from} to ${next.type} is not allowed`);
    }
    this.state = next;
  }
}
