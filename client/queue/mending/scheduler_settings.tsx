/*
 * Builds the settings group in which the global scheduler is chosen and tuned. The editor reads
 * the scheduler reactively, shows the fields that fit its type, and previews the intervals a new
 * card would get. A typed text is held as a draft in its row, parsed on Enter or on leaving, and
 * passed on as a partial change. All changes, the reset included, go through saveChange, which
 * tries them out before it writes. The stored scheduler then comes back through the reactive read
 * and refreshes the fields and the preview.
 */
import { type ReactElement, useMemo, useState } from "react";
import {
  createGlobalSchedulerIfDoesntExist,
  defaultScheduler,
  SpacedRepetitionSchedulerCollection,
} from "#client/cards/schedulers/scheduler_collection.ts";
import { formatIntervalDuration } from "#client/cards/scheduling/interval_text.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { type SchedulerConfig, SchedulerType, withSchedulerDefaults } from "#client/records/scheduler_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { SettingRow } from "#client/ui/controls/setting_row.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { gradeOf, grades } from "../grades.ts";
import {
  areTooLarge,
  changeOfType,
  intervalsOf,
  parseSteps,
  parseWeights,
  schedulerDefaults,
  schedulerTypeNames,
  upcomingSchedule,
} from "./scheduler_changes.ts";

export function schedulerSettings(): SettingsGroup[] {
  return [
    {
      key: "scheduler",
      title: translate("When cards come back"),
      shortTitle: translate("Scheduler"),
      // This is a function so that the setting is read whenever the group is asked for, not once
      // when the group is built.
      isShown: () => editingSettings.enableFlashcardFeatures.get(),
      options: [
        {
          kind: "view",
          title: translate("Scheduler"),
          keywords: translate("spaced repetition interval fsrs ease retention steps weights algorithm"),
          View: SchedulerEditor,
          isWide: true,
        },
      ],
    },
  ];
}

const { DEFAULT, FSRS, PLUGIN, SM2 } = SchedulerType;

/** Reactive. The scheduler of all notes that have chosen none. */
function readGlobalScheduler(): SchedulerConfig {
  // The constant stands for whichever knowledge base is current, and has to be resolved to a real
  // id before it can serve as an owner.
  const owner = resolveKnowledgeBaseId(CURRENT_KNOWLEDGE_BASE);
  const id = coreUserSettings.spacedRepetitionSchedulerIdKb.get({ owner });
  // Two cases end in the default scheduler: no id is set, or the id leads to no document at the
  // moment. The fields therefore have something to show before anything was stored.
  const stored = id ? SpacedRepetitionSchedulerCollection(owner).findOneAsyncReactive(id) : undefined;
  return stored ? { ...stored } : defaultScheduler;
}

/** Each change is tried on a card first. Nothing is written that would send cards away for years. */
async function saveChange(scheduler: SchedulerConfig, change: SchedulerConfig): Promise<void> {
  // One moment serves as the start of the trial schedule and as the point its intervals are
  // measured from. Two readings of the clock would shift the first interval.
  const now = currentTimeMs();
  try {
    // The change is laid over the current settings, because a single field says nothing about
    // intervals by itself. Fields in the change win, also when they are null, and the others keep
    // their value. If maxDays is 365 and the change is { targetRetention: 0.8 }, the trial runs
    // with both.
    if (areTooLarge(intervalsOf(upcomingSchedule({ ...scheduler, ...change }, now), now))) {
      toast.error(translate("These parameters would result in intervals that are much too large to be useful."));
      return;
    }
  } catch (error) {
    // Settings that make the trial throw end here, and the message of the error is shown as the
    // reason. Nothing has been written by then.
    toast.error(translate("This can't be used: {{reason}}", { reason: (error as Error).message }));
    return;
  }
  // Writing has its own try, because a failure here isn't the fault of the typed value. It is
  // reported and shown in general words. As it isn't thrown on, callers can start a save without
  // waiting for it.
  try {
    // Somebody who still uses the built-in default has no document to update, so one is made
    // first. This comes after the trial, so a refused change creates nothing.
    const stored = await createGlobalSchedulerIfDoesntExist(resolveKnowledgeBaseId(CURRENT_KNOWLEDGE_BASE));
    // Just the change is written, not the merged object of the trial. Otherwise every field of the
    // scheduler as it was last drawn would be written back along with it.
    await stored.update(change);
  } catch (error) {
    captureException(error);
    toast.error(translate("The scheduler could not be changed."));
  }
}

function SchedulerEditor(): ReactElement {
  const scheduler = useReactive(readGlobalScheduler, [], "globalScheduler");
  // A scheduler without a type counts as the default one, so the select has a value that matches
  // an option.
  const type = scheduler.schedulerType ?? DEFAULT;
  const save = (change: SchedulerConfig) => saveChange(scheduler, change);
  const names = schedulerTypeNames();
  // A plugin's scheduler is listed only while it is the current one, under the name it brought.
  // The select can then show it, but nobody can switch to it from here. For other types the spread
  // of false adds nothing.
  const kinds = Object.entries({ ...names, ...(type === PLUGIN && { [PLUGIN]: scheduler.pluginName ?? "" }) });
  const reset = async () => {
    // The defaults take the same way as a typed change, trial included, and are written after the
    // user has agreed.
    if (await confirmUser(translate("Reset scheduler defaults?"))) await save(schedulerDefaults);
  };
  return (
    <>
      <SettingRow
        title={translate("Scheduler")}
        hint={translate("Counts from the next answer to each card.")}
        control={(titleId) => (
          <Select
            aria-labelledby={titleId}
            value={type}
            options={kinds.map(([value, label]) => ({ value: value as SchedulerType, label: label! }))}
            onChange={(next) => void save(changeOfType(next))}
          />
        )}
      />
      {type === FSRS && <FsrsFields {...{ scheduler, save }} />}
      {type === SM2 && <PhaseFields {...{ scheduler, save }} />}
      <Preview scheduler={scheduler} />
      <div className="flex justify-end border-t px-4 py-2.5">
        <Button onClick={() => void reset()}>{translate("Reset to defaults")}</Button>
      </div>
    </>
  );
}

interface FieldsProps {
  scheduler: SchedulerConfig;
  /**
   * Takes a partial change: just the fields that are to be different.
   */
  save(change: SchedulerConfig): Promise<void>;
}

/**
 * Retention is stored as a fraction and edited as a percentage with one decimal: 0.925 becomes
 * 925, then 92.5 in the field, and typing 92.5 saves 0.925. A missing value shows as 90. When the
 * learning steps come out as an empty list, null is saved, which the field shows as empty again.
 */
function FsrsFields({ scheduler, save }: FieldsProps): ReactElement {
  const { fsrsRelearningSteps, maxDays } = withSchedulerDefaults(scheduler);
  return (
    <>
      <DraftRow
        title={translate("Remembered when due")}
        hint={translate("Percent of the cards. More means more practice.")}
        value={String(Math.round((scheduler.targetRetention ?? 0.9) * 1000) / 10)}
        read={(text) => numberIn(text, (percent) => save({ targetRetention: percent / 100 }))}
      />
      <DraftRow
        title={translate("Longest interval")}
        hint={translate("In days.")}
        value={String(maxDays)}
        read={(text) => numberIn(text, (days) => save({ maxDays: days }))}
      />
      <DraftRow
        title={translate("Learning steps")}
        hint={translate("Days between the first answers, with commas. Empty: none.")}
        value={scheduler.fsrsLearningSteps ?? ""}
        read={(text) => stepsIn(text, (steps) => save({ fsrsLearningSteps: steps.join(", ") || null }))}
      />
      <DraftRow
        title={translate("Steps after forgetting")}
        hint={translate("In days: 0.0069 are ten minutes.")}
        value={fsrsRelearningSteps}
        read={(text) => stepsIn(text, (steps) => save({ fsrsRelearningSteps: steps.join(", ") }))}
      />
      <DraftRow
        title={translate("Weights")}
        hint={translate("21 numbers in [brackets]. Empty: the built-in ones.")}
        value={scheduler.w ? `[${scheduler.w.join(", ")}]` : ""}
        isLong
        read={(text) => {
          // The result holds either an error or the weights. An error goes back to the row, which
          // shows it in place of the hint and keeps the text.
          const parsed = parseWeights(text);
          if ("error" in parsed) return parsed.error;
          void save({ w: parsed.weights });
          return undefined;
        }}
      />
    </>
  );
}

function PhaseFields({ scheduler, save }: FieldsProps): ReactElement {
  // Missing settings are filled with their defaults for display. They aren't stored by that, since
  // each row saves its own key alone.
  const complete = withSchedulerDefaults(scheduler);
  // This and the next helper are called as plain functions, not used as components. As components
  // they would be new types on each render, and React would remount the rows and lose a draft.
  const steps = (key: "initialFixedSteps" | "relearningFixedSteps", title: string) => (
    <DraftRow
      title={title}
      hint={translate("In days, with commas: 0.0069 are ten minutes.")}
      value={complete[key].join(", ")}
      read={(text) => stepsIn(text, (days) => save({ [key]: days }))}
    />
  );
  // The key has to exist both in the stored and in the completed settings, because it is read from
  // one and written to the other. A value that is still missing after the defaults shows as 1.
  const number = (key: keyof SchedulerConfig & keyof typeof complete, title: string, hint?: string) => (
    <DraftRow
      title={title}
      hint={hint}
      value={String(complete[key] ?? 1)}
      read={(text) => numberIn(text, (value) => save({ [key]: value }))}
    />
  );
  return (
    <>
      {steps("initialFixedSteps", translate("Learning steps"))}
      {steps("relearningFixedSteps", translate("Steps after forgetting"))}
      {number("forgotIntervalMinutes", translate("Forgotten cards come back after"), translate("In minutes."))}
      {number(
        "startingEase",
        translate("Ease of a new card"),
        translate("Each good answer multiplies the interval by it."),
      )}
      {number("easyBonus", translate("Bonus for easy answers"))}
      {number("easyInterval", translate("First interval of an easy card"), translate("In days."))}
      {number("intervalMultiplier", translate("Multiply all intervals by"))}
      {number(
        "relearningNewIntervalMultiplier",
        translate("Interval that a forgotten card keeps"),
        translate("1 for all of it."),
      )}
      {number("maxDays", translate("Longest interval"), translate("In days."))}
      {number(
        "overduenessBonusHard",
        translate("Delay that counts after “Hard”"),
        translate("0 for nothing, 1 for all of it."),
      )}
      {number("overduenessBonusGood", translate("Delay that counts after “Good”"))}
      {number("overduenessBonusEasy", translate("Delay that counts after “Easy”"))}
    </>
  );
}

/** Answers what is wrong with the text. */
function numberIn(text: string, save: (number: number) => unknown): string | undefined {
  // Number("") is 0, so an empty field would silently save a zero. It is made NaN to be refused
  // below. The first comma is read as a decimal point: "2,5" gives 2.5.
  const number = text.trim() === "" ? Number.NaN : Number(text.replace(",", "."));
  // Zero passes, as some fields use it for "nothing". Negative numbers, infinity and words are
  // refused.
  if (!Number.isFinite(number) || number < 0) return translate("This is no number.");
  // The save isn't awaited. A value that can be read but is turned down by the trial is therefore
  // reported by a toast, not in the row.
  void save(number);
  return undefined;
}

function stepsIn(text: string, save: (steps: number[]) => unknown): string | undefined {
  const steps = parseSteps(text);
  // An empty list is truthy and goes on to save. Only a missing result counts as unreadable.
  if (!steps) return translate("Write days with commas between them, such as 0.01, 1");
  void save(steps);
  return undefined;
}

interface DraftRowProps {
  title: string;
  hint?: string;
  value: string;
  isLong?: boolean;
  /** Takes over what was typed, or answers what is wrong with it. */
  read(text: string): string | undefined;
}

/** What is typed counts on Enter and on leaving. A text that can't be read stays, to be mended. */
function DraftRow({ title, hint, value, isLong, read }: DraftRowProps): ReactElement {
  // Undefined means that nothing is being typed, and the field shows the stored value. An empty
  // string is a real draft: the user has cleared the field.
  const [draft, setDraft] = useState<string>();
  const [error, setError] = useState<string>();
  const take = () => {
    // Leaving a field that nobody typed in does nothing. This also covers leaving after Enter has
    // already taken the draft over.
    if (draft === undefined) return;
    // A draft equal to the stored value isn't saved again, but still clears an earlier error and
    // ends the draft.
    const found = draft === value ? undefined : read(draft);
    setError(found);
    // Once the draft is gone the field shows the stored value again. If saveChange refuses the
    // change, the old value therefore reappears.
    if (!found) setDraft(undefined);
  };
  return (
    <SettingRow
      title={title}
      hint={error ? <span className="zq-clr-content-danger">{error}</span> : hint}
      control={(titleId) => (
        <TextField
          aria-labelledby={titleId}
          aria-invalid={!!error}
          value={draft ?? value}
          onChange={setDraft}
          onBlur={take}
          onKeyDown={(event) => event.key === "Enter" && take()}
          className={isLong ? "w-72" : "w-32"}
        />
      )}
    />
  );
}

/**
 * How many intervals are asked for in each row of the preview.
 */
const SHOWN_INTERVALS = 6;

/** What the answers to a new card lead to. */
function Preview({ scheduler }: { scheduler: SchedulerConfig }): ReactElement | null {
  // The simulation runs again when the scheduler object changes, not on other renders. All rows
  // share one starting moment so that they can be compared.
  const rows = useMemo(() => {
    const now = currentTimeMs();
    try {
      return grades.map(({ label, score }) => ({
        label: translate(label),
        intervals: intervalsOf(upcomingSchedule(scheduler, now, score, SHOWN_INTERVALS), now),
      }));
    } catch {
      // Settings the simulation can't work with give no rows, and the preview disappears instead
      // of breaking the whole editor.
      return [];
    }
  }, [scheduler]);
  // This has to stay below useMemo, as hooks must run in the same order on each render. For a
  // plugin's scheduler the rows are dropped even if the simulation gave some.
  if (scheduler.schedulerType === PLUGIN || rows.length === 0) return null;
  return (
    <div className="border-t px-4 py-3 text-ui">
      <div className="font-medium">{translate("A new card comes back after")}</div>
      <table className="mt-1.5 w-full text-sm tabular-nums">
        <tbody>
          {rows.map(({ label, intervals }) => (
            <tr key={label}>
              <th scope="row" className="py-0.5 pe-3 text-start font-medium zq-clr-content-secondary">
                {label}
              </th>
              {intervals.map((interval, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the first, the second …
                <td key={index} className="whitespace-nowrap py-0.5 pe-2 zq-clr-content-secondary">
                  {formatIntervalDuration(interval)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      <div className="mt-1 text-sm zq-clr-content-tertiary">
        {translate("The first answer is the one named, all others “{{good}}”, each on its day.", {
          good: translate(gradeOf(RepetitionScore.GOOD).label),
        })}
      </div>
    </div>
  );
}
