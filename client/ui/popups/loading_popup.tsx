import type { ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Spinner } from "../controls/spinner.tsx";
import { useReactive } from "../hooks/use_reactive.ts";
import { showBeforeNextKey } from "./before_next_key.ts";
import { Dialog } from "./dialog.tsx";

const runningTasks = new ReactiveVar<readonly { title: string }[]>([], Object.is, "runningTasks");

/** What ends sooner shows nothing: a popup that only flashes says less than none. */
const SHOW_AFTER_MS = 250;

/** Keeps the page out of reach under a spinner while `run` works, and passes on its result or failure. */
export async function runWithLoadingSpinnerPopup<T>(
  title: string,
  run: () => Promise<T>,
  delayMs = SHOW_AFTER_MS,
): Promise<T> {
  const task = { title };
  const timer = setTimeout(() => runningTasks.set([...runningTasks.getNonReactive(), task]), delayMs);
  try {
    return await run();
  } finally {
    clearTimeout(timer);
    runningTasks.set(runningTasks.getNonReactive().filter((each) => each !== task));
    showBeforeNextKey();
  }
}

export function RunningTasks(): ReactElement | null {
  const task = useReactive(() => runningTasks.get(), [], "RunningTasks").at(-1);
  if (!task) return null;
  return (
    <Dialog size="sm" aria-label={task.title} closesOnPressOutside={false} onClose={() => {}}>
      <div role="status" className="flex items-center gap-3 pt-4 text-ui">
        <Spinner className="zq-clr-content-accent" />
        {task.title}
      </div>
    </Dialog>
  );
}
