import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { pluginHost } from "../needs.ts";
import { undoHistory } from "../undo/undo_history.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export type TodoStatus = "Unfinished" | "Finished";

/** Lines with a check box. */
export interface TodoStates {
  /** Nothing for a Zib that is no to-do. */
  getTodoStatus(): TodoStatus | undefined;
  getIsTodo(): boolean;
  /** A finished one that repeats is open again a moment later, with its next dates. */
  setTodoStatus(status: TodoStatus | undefined): Promise<void>;
  setIsTodo(isTodo: boolean): Promise<void>;
  /** To-do or not. */
  toggleTodo(): Promise<void>;
  /** Done or not. */
  toggleTodoStatus(): Promise<void>;
  /** No to-do, open, done. The others take the same step, whatever they are now, so that a selection stays together. */
  cycleTodoStatus(others?: readonly ZibObject[]): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends TodoStates {}
}

const { DailyDocument, Todo } = BuiltInPowerupCode;
const { Status } = PowerupSlotCodes.Todo;
const { SPECIAL_PLACEHOLDER_TYPE } = ZibFieldKeys;

/** Before a recurring to-do opens again: time to take a check mark back. */
const ROLL_OVER_MS = 1000;

const cancelByZib = new Map<string, () => void>();

defineZibMethods<TodoStates>(
  { write: ["setTodoStatus", "setIsTodo", "toggleTodo", "toggleTodoStatus", "cycleTodoStatus"] },
  {
    getTodoStatus() {
      const status = this.getPowerupProperty(Todo, Status) as TodoStatus | undefined;
      return status || (this.hasPowerup(Todo) ? "Unfinished" : undefined);
    },
    getIsTodo() {
      return !!this.getPowerupProperty(Todo, Status);
    },
    async setTodoStatus(status) {
      const before = this.getTodoStatus();
      if (status) {
        await this.setPowerupPropertyAsEnum(Todo, Status, status);
        if (this[SPECIAL_PLACEHOLDER_TYPE]) await this.update({ [SPECIAL_PLACEHOLDER_TYPE]: undefined });
      } else {
        await this.removePowerupByCode(Todo);
      }
      const isNew = !!status && !before;
      if (isNew && this.firstAncestorMatchingPredicate((zib) => zib.hasPowerup(DailyDocument))) {
        void recordUsage(Trackables.DailyNoteTodoCreate, undefined, { onlyRecordOnce: true });
      }
      pluginHost().emit("SetTodoStatus", this._id, { status });
      if (status === "Finished" && before !== "Finished") followTick(this);
      if (status === "Unfinished" && before === "Finished") followUntick(this);
    },
    async setIsTodo(isTodo) {
      if (isTodo && this[SPECIAL_PLACEHOLDER_TYPE]) await this.update({ [SPECIAL_PLACEHOLDER_TYPE]: undefined });
      if (isTodo !== this.getIsTodo()) await change(this, isTodo ? "Unfinished" : undefined);
    },
    toggleTodo() {
      return this.setTodoStatus(this.getTodoStatus() ? undefined : "Unfinished");
    },
    toggleTodoStatus() {
      return change(this, this.getTodoStatus() === "Unfinished" ? "Finished" : "Unfinished");
    },
    async cycleTodoStatus(others = []) {
      const status = this.getTodoStatus();
      const next = status === "Unfinished" ? "Finished" : status ? undefined : "Unfinished";
      for (const zib of [this, ...others]) await change(zib, next);
    },
  },
);

async function change(zib: ZibObject, status: TodoStatus | undefined): Promise<void> {
  const { CompleteTodo, CreateTodo, RemoveTodo } = Trackables;
  const isNew = status === "Unfinished" && !zib.getIsTodo();
  await zib.setTodoStatus(status);
  const event = status === "Finished" ? CompleteTodo : isNew ? CreateTodo : status ? undefined : RemoveTodo;
  if (event) void recordUsage(event);
}

/** The days from which a finished to-do has moved on, by slot, and to which. */
export interface Tick {
  moved?: Readonly<Record<string, { from: string | undefined; to: string | undefined }>>;
}
const lastTicks = new Map<string, Tick>();
const keyOf = ({ owner, _id }: ZibObject) => `${owner}.${_id}`;

/** One that moves on does so behind the step of the tick: who takes that back gets the former days too. */
function followTick(zib: ZibObject): void {
  const tick: Tick = {};
  lastTicks.set(keyOf(zib), tick);
  const undone = () =>
    void import("./roll_over.ts")
      .then(({ takeBackRollOver }) => takeBackRollOver(zib.owner, zib._id, tick))
      .catch((error) => failures().report(error, "taking back the next days of a to-do"));
  undoHistory.followStep({ undone, redone: () => rollOverSoon(zib, tick) });
  rollOverSoon(zib, tick);
}

/** Taken back, this finishes the to-do again. */
function followUntick(zib: ZibObject): void {
  const tick = lastTicks.get(keyOf(zib));
  undoHistory.followStep({ undone: () => rollOverSoon(zib, tick), redone() {} });
}

/** Quick clicks on a check box finish a to-do several times: it moves on once. */
function rollOverSoon(zib: ZibObject, tick?: Tick): void {
  const { owner, _id } = zib;
  const key = keyOf(zib);
  cancelByZib.get(key)?.();
  const run = () =>
    import("./roll_over.ts")
      .then(({ rollOverRecurringTodo }) => rollOverRecurringTodo(owner, _id, tick))
      .catch((error) => failures().report(error, "rolling over a to-do"))
      .finally(cancel);
  const timer = setTimeout(run, ROLL_OVER_MS);
  // A window that closes meanwhile does it first: nobody would open the to-do again.
  const forgetWork = unwrittenWork.add({ has: () => true, write: run });
  const cancel = () => {
    clearTimeout(timer);
    cancelByZib.delete(key);
    forgetWork();
  };
  cancelByZib.set(key, cancel);
}
