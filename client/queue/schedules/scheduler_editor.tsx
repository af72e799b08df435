/*
 * Shows the settings of one scheduler and writes each change once it has been tried on an imagined
 * card. The kind, the fields, the reset and the retraining all go through one save function, which
 * lays the change over the present scheduler, works out the coming intervals and then either
 * refuses with a toast or calls the write function it was given. That function receives the change
 * alone, so the same editor serves whatever place the caller stores it in. The scheduler comes in
 * as a prop and no copy is kept here, so the rows show a change when the caller passes it back.
 */
import { type ReactElement, useState } from "react";
import { type PluginScheduler, pluginSchedulers } from "#client/cards/needs.ts";
import { canOptimizeFSRS, optimizeFSRS } from "#client/cards/schedulers/scheduler_training.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { type SchedulerConfig, SchedulerType } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { SettingRow } from "#client/ui/controls/setting_row.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { Celebration } from "../practice/rewards/celebration.tsx";
import {
  areTooLarge,
  changeOfType,
  changeToPlugin,
  intervalsOf,
  parseWeights,
  schedulerDefaults,
  schedulerTypeNames,
  upcomingSchedule,
} from "./scheduler_changes.ts";
import { ForgotIntervalRow, FsrsFields, PhaseFields, PluginFields } from "./scheduler_fields.tsx";
import { NewCardPreview, NextDays } from "./scheduler_preview.tsx";

const { DEFAULT, FSRS, PLUGIN, SM2 } = SchedulerType;

export interface SchedulerEditorProps {
  owner: string;
  scheduler: SchedulerConfig;
  /** Writes the change alone. */
  write(change: SchedulerConfig): Promise<void>;
  /** Whose cards it is for, where it is not for all. */
  documentId?: string;
}

/** Each change is tried on a card first, and written at once. */
export function SchedulerEditor({ documentId, owner, scheduler, write }: SchedulerEditorProps): ReactElement {
  // A scheduler without a type is treated as the default kind, both here and in the row that
  // chooses the kind.
  const type = scheduler.schedulerType ?? DEFAULT;
  const plugins = useReactive(() => pluginSchedulers().registered?.() ?? [], [], "pluginSchedulers");
  // Binds the scheduler now shown, because a change holds a few fields and can be judged only
  // together with the rest.
  const save = (change: SchedulerConfig, isForced = false) => saveChange(scheduler, change, write, isForced);
  const reset = async () => {
    if (!(await confirmUser(translate("Reset scheduler defaults?")))) return;
    // The defaults of a plugin come from its registration. While it isn't registered there is
    // nothing to reset to, and its stored parameters stay as they are.
    const plugin = type === PLUGIN && plugins.find(({ pluginId }) => pluginId === scheduler.pluginId);
    if (plugin) await save(changeToPlugin(plugin));
    else if (type !== PLUGIN) await save(schedulerDefaults);
  };
  return (
    <>
      <KindRow {...{ plugins, save, scheduler }} />
      {type === FSRS && <FsrsFields {...{ scheduler, save }} />}
      {type === SM2 && <PhaseFields {...{ scheduler, save }} />}
      {type !== PLUGIN && <ForgotIntervalRow {...{ scheduler, save }} />}
      {type === PLUGIN && <PluginFields {...{ scheduler, save }} />}
      <NewCardPreview scheduler={scheduler} />
      {type !== PLUGIN && <NextDays {...{ documentId, owner, scheduler }} />}
      <div className="flex justify-end gap-2 border-t px-4 py-2.5">
        {type === FSRS && <TrainingButton {...{ documentId, owner, save }} />}
        <Button onClick={() => void reset()}>{translate("Reset to defaults")}</Button>
      </div>
    </>
  );
}

/**
 * Resolves to true once the change is written and to false when it was refused or failed. The user
 * has been told by then, so callers need no message of their own.
 */
type Save = (change: SchedulerConfig, isForced?: boolean) => Promise<boolean>;

interface KindRowProps {
  plugins: readonly PluginScheduler[];
  scheduler: SchedulerConfig;
  save: Save;
}

/**
 * Built-in kinds and plugins share one list of options, so a plugin's value carries its id behind
 * this prefix. Two plugins thus stay apart, though both have the same scheduler type.
 */
const PLUGIN_PREFIX = `${PLUGIN}:`;

/** One whose plugin is not running keeps its place, or opening the settings would change it. */
function KindRow({ plugins, save, scheduler }: KindRowProps): ReactElement {
  const { pluginId, pluginName, schedulerType: type = DEFAULT } = scheduler;
  const builtIn = Object.entries(schedulerTypeNames()).map(([value, label]) => ({ value, label: label! }));
  const ofPlugins = plugins.map(({ name, pluginId: id }) => ({ value: PLUGIN_PREFIX + id, label: name }));
  const value = type === PLUGIN ? PLUGIN_PREFIX + pluginId : String(type);
  // Without an option for the present value the list could not show what is chosen. The stored
  // name serves as its label, since the plugin itself can't be asked.
  const isMissing = type === PLUGIN && !ofPlugins.some((option) => option.value === value);
  const missing = isMissing ? [{ value, label: pluginName || translate("A plugin") }] : [];
  // Choosing the entry of a plugin that isn't running matches neither branch, so nothing is
  // written. Without the prefix test its value would be saved as if it were a built-in type.
  const choose = (next: string) => {
    const plugin = plugins.find(({ pluginId: id }) => next === PLUGIN_PREFIX + id);
    if (plugin) void save(changeToPlugin(plugin));
    else if (!next.startsWith(PLUGIN_PREFIX)) void save(changeOfType(next as SchedulerType));
  };
  return (
    <SettingRow
      title={translate("Scheduler")}
      hint={translate("Counts from the next answer to each card.")}
      control={(titleId) => (
        <Select
          aria-labelledby={titleId}
          value={value}
          options={[...builtIn, ...ofPlugins, ...missing]}
          onChange={choose}
        />
      )}
    />
  );
}

/**
 * Nothing is written that would send cards away for years, unless it is forced: then the user is warned. Answers whether it is
 * written.
 */
async function saveChange(
  scheduler: SchedulerConfig,
  change: SchedulerConfig,
  write: SchedulerEditorProps["write"],
  isForced: boolean,
): Promise<boolean> {
  // One moment serves for both the schedule and its intervals. Two readings of the clock would
  // make the first interval slightly wrong.
  const now = currentTimeMs();
  let isTooLarge: boolean;
  try {
    // The change is laid over the scheduler for the trial: a new longest interval, say, is judged
    // with the weights already stored.
    isTooLarge = areTooLarge(intervalsOf(upcomingSchedule({ ...scheduler, ...change }, now), now));
  } catch (error) {
    // Parameters that give no schedule throw, and the message of that error is shown as the
    // reason. This holds for forced changes too, as force passes over the size of the intervals
    // and nothing else.
    toast.error(translate("This can't be used: {{reason}}", { reason: (error as Error).message }));
    return false;
  }
  // Intervals of 10 and then 200 days stop here, being more than ten times apart and over 180
  // days. A forced change goes on and gets its warning after the write.
  if (isTooLarge && !isForced) {
    toast.error(translate("These parameters would result in intervals that are much too large to be useful."));
    return false;
  }
  try {
    // A failed write is reported and answered with false instead of being thrown, since most
    // callers don't wait for the result and could not catch it.
    await write(change);
  } catch (error) {
    captureException(error);
    toast.error(translate("The scheduler could not be changed."));
    return false;
  }
  // Comes after the write, so the warning never speaks of weights that were not stored.
  if (isTooLarge) {
    toast.warning(
      translate(
        "Warning - we noticed that these weights would cause very large intervals. Please check that the intervals look good to you in the preview above.",
      ),
    );
  }
  return true;
}

interface TrainingButtonProps {
  owner: string;
  documentId?: string;
  save: Save;
}

/** Finds the weights that fit the user's own answers. Absent where the program for it can't run. */
function TrainingButton({ documentId, owner, save }: TrainingButtonProps): ReactElement | null {
  const isOffered = useAsync(canOptimizeFSRS, []);
  // Counts the successes instead of keeping a flag: the number is the key of the celebration, so a
  // second success mounts a new one and it plays again.
  const [successes, setSuccesses] = useState(0);
  const training = useAsyncAction(async () => {
    const question = translate("Retrain scheduler? This may take several minutes in large knowledge bases.");
    if (!(await confirmUser(question))) return;
    try {
      const weights = await optimizeFSRS(owner, documentId ? [documentId] : null);
      // The weights pass through the same reader as typed ones, which cuts them to three decimals
      // and insists on 21 finite numbers. No weights at all and an unusable list both end in the
      // message below.
      const parsed = weights && parseWeights(`[${weights.join(", ")}]`);
      if (!parsed || "error" in parsed) {
        toast.info(translate("There are too few answers yet to learn from. The scheduler stays as it is."));
        return;
      }
      // Forced, because these weights come from the user's own answers: large intervals bring a
      // warning, not a refusal. On false the user already has a message, so there is no
      // celebration.
      if (!(await save({ w: parsed.weights }, true))) return;
      setSuccesses((count) => count + 1);
      toast.info(translate("Optimized and updated weights."));
    } catch (error) {
      captureException(error, { tags: { context: "optimizeFSRS" } });
      setPopupContent(<TrainingFailure message={(error as Error).message} />, { size: "sm" });
    }
  });
  // Stands after the hooks, which React needs to run in the same order on each render.
  if (!isOffered) return null;
  return (
    <span className="relative">
      <Button isLoading={training.isLoading} onClick={() => void training.run()}>
        {translate("Retrain from my answers")}
      </Button>
      {successes > 0 && <Celebration key={successes} kind="Firework" />}
    </span>
  );
}

function TrainingFailure({ message }: { message: string }): ReactElement {
  return (
    <p>
      <b>{translate("Optimization failed. Please contact support if needed.")}</b>
      <br />
      {JSON.stringify(message)}
    </p>
  );
}
