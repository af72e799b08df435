/*
 * Draws the rows for the parameters of each kind of scheduler and turns typed text into changes. A
 * row holds its text as a draft until Enter or until the field is left, then hands it to a reader.
 * The reader either answers with a message, which takes the place of the hint, or starts a save of
 * the one field concerned. Readers answer at once and don't wait for the save, so a change refused
 * later is not reported in the row.
 */
import { type ReactElement, useState } from "react";
import { type SchedulerConfig, SchedulerType, withSchedulerDefaults } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { numberInText } from "#client/search/query/matching/value_tests.ts";
import { SettingRow } from "#client/ui/controls/setting_row.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";
import { parseSteps, parseWeights } from "./scheduler_changes.ts";

/** The rows in which the parameters of a scheduler are set. */

export interface FieldsProps {
  scheduler: SchedulerConfig;
  save(change: SchedulerConfig): Promise<unknown>;
}

export function FsrsFields({ scheduler, save }: FieldsProps): ReactElement {
  // Fills in the fields that were never set, so that these rows show the values in force instead
  // of blanks.
  const { fsrsRelearningSteps, maxDays } = withSchedulerDefaults(scheduler);
  return (
    <>
      <DraftRow
        title={translate("Remembered when due")}
        hint={translate("Percent of the cards. More means more practice.")}
        value={String(Math.round((scheduler.targetRetention ?? 0.9) * 1000) / 10)}
        read={(text) => {
          // The stored share is shown as a percentage with one decimal: 0.925 appears as 92.5, and
          // "92,5" typed with a comma is divided back to 0.925.
          const percent = Number(text.replace(",", "."));
          // Text that is no number gives NaN, which fails both comparisons and goes on to the next
          // line, where it is refused as not a number. Empty text counts as 0 and is caught here.
          if (percent < 1 || percent > 99) return translate("Write a number from 1 to 99.");
          return numberIn(text, () => save({ targetRetention: percent / 100 }));
        }}
      />
      <DraftRow
        title={translate("Longest interval")}
        hint={translate("In days.")}
        value={String(maxDays)}
        read={(text) => amountIn(text, (days) => save({ maxDays: days }))}
      />
      <DraftRow
        title={translate("Learning steps")}
        hint={translate("Days between the first answers, with commas. Empty: none.")}
        value={scheduler.fsrsLearningSteps ?? ""}
        read={(text) => stepsIn(text, (steps) => save({ fsrsLearningSteps: steps.join(", ") || null }))}
      />
      <DraftRow
        title={translate("Steps after forgetting")}
        hint={translate("In days: 0.0069 is ten minutes.")}
        value={fsrsRelearningSteps}
        read={(text) => stepsIn(text, (steps) => save({ fsrsRelearningSteps: steps.join(", ") }))}
      />
      <DraftRow
        title={translate("Weights")}
        hint={translate("21 numbers in [brackets]. Empty: the built-in ones.")}
        value={scheduler.w ? `[${scheduler.w.join(", ")}]` : ""}
        isLong
        read={(text) => {
          const parsed = parseWeights(text);
          if ("error" in parsed) return parsed.error;
          // Empty text gives null, which is saved as such and brings back the built-in weights.
          void save({ w: parsed.weights });
          return undefined;
        }}
      />
    </>
  );
}

export function PhaseFields({ scheduler, save }: FieldsProps): ReactElement {
  const complete = withSchedulerDefaults(scheduler);
  // Both fields hold lists of numbers, unlike the steps of FSRS, which are saved as joined text.
  // The list is therefore saved as it was read.
  const steps = (key: "initialFixedSteps" | "relearningFixedSteps", title: string) => (
    <DraftRow
      title={title}
      hint={translate("In days, with commas: 0.0069 is ten minutes.")}
      value={complete[key].join(", ")}
      read={(text) => stepsIn(text, (days) => save({ [key]: days }))}
    />
  );
  // Makes a row for one number, read as a factor unless another reader is passed. The longest
  // interval passes the one for amounts, so that "1,000" days is not taken for 1. A field that is
  // null even after the defaults shows 1.
  const number = (
    key: keyof SchedulerConfig & keyof typeof complete,
    title: string,
    hint?: string,
    readNumber = numberIn,
  ) => (
    <DraftRow
      title={title}
      hint={hint}
      value={String(complete[key] ?? 1)}
      read={(text) => readNumber(text, (value) => save({ [key]: value }))}
    />
  );
  return (
    <>
      {steps("initialFixedSteps", translate("Learning steps"))}
      {steps("relearningFixedSteps", translate("Steps after forgetting"))}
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
      {number("maxDays", translate("Longest interval"), translate("In days."), amountIn)}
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

/** All built-in schedulers go by it. FSRS has times of its own for cards that were known before. */
export function ForgotIntervalRow({ scheduler, save }: FieldsProps): ReactElement {
  return (
    <DraftRow
      title={translate("Forgotten cards come back after")}
      hint={
        scheduler.schedulerType === SchedulerType.FSRS
          ? translate("In minutes, for cards that were never remembered.")
          : translate("In minutes.")
      }
      value={String(scheduler.forgotIntervalMinutes ?? 1)}
      read={(text) => amountIn(text, (minutes) => save({ forgotIntervalMinutes: minutes }))}
    />
  );
}

/** Answers what is wrong with the text. */
function numberIn(text: string, save: (number: number) => unknown): string | undefined {
  // Number("") is 0, so empty text is turned into NaN by hand; otherwise clearing a field would
  // save 0. The first comma counts as a decimal point: "2,5" is 2.5, while "1,2,3" is refused.
  const number = text.trim() === "" ? Number.NaN : Number(text.replace(",", "."));
  // Zero passes, as some fields use it for "nothing". Infinity does not.
  if (!Number.isFinite(number) || number < 0) return translate("This is not a number.");
  void save(number);
  return undefined;
}

/** Of days or minutes, which may be thousands: "1,000" is not 1, nor is "1 year". Factors are never that large, and "2.125" is one. */
const amountIn: typeof numberIn = (text, save) =>
  numberIn(/^[\d\s.,'’]+$/.test(text) ? String(numberInText(text)) : text, save);

/**
 * Commas separate the steps here, so decimals need a point: "0,01" is read as 0 and 1 and refused
 * because of the 0, but "1,5" is taken as two steps, 1 and 5.
 */
function stepsIn(text: string, save: (steps: number[]) => unknown): string | undefined {
  const steps = parseSteps(text);
  // An empty text gives an empty list, which is truthy and so is saved as "no steps". Undefined
  // alone means that the text could not be read.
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
  // Undefined means that nothing is being typed and the stored value shows. An empty string is a
  // draft like others, so the test must be for undefined, or a cleared field would spring back.
  const [draft, setDraft] = useState<string>();
  const [error, setError] = useState<string>();
  const take = () => {
    // After Enter has taken the draft it is gone, so leaving the field afterwards does not write a
    // second time.
    if (draft === undefined) return;
    // Text equal to the shown value is not read, as what is shown may be rounded: a retention of
    // 0.9004 shows as 90, and reading that back would store 0.9. Returning to the old text also
    // clears an earlier error.
    const found = draft === value ? undefined : read(draft);
    setError(found);
    // The draft goes as soon as the text is readable, before the save has ended. The row then
    // shows the stored value again, so a refused change falls back to what was there.
    if (!found) setDraft(undefined);
  };
  useUnwrittenWork(() => draft !== undefined, take);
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

/** A plugin names its parameters, and tells their kinds by their defaults. */
export function PluginFields({ save, scheduler }: FieldsProps): ReactElement {
  const parameters = scheduler.pluginSchedulerParams ?? {};
  return (
    <>
      {Object.entries(parameters).map(([key, parameter]) => {
        // The default stands in for a value that is undefined, but not for null, which the text
        // row shows as empty.
        const { defaultValue, description, value = defaultValue } = parameter;
        // A change replaces this field as a whole, so the other parameters are copied along, as
        // are the description and default of this one. Saving the single parameter would drop the
        // rest.
        const set = (next: unknown) =>
          save({ pluginSchedulerParams: { ...parameters, [key]: { ...parameter, value: next } } });
        if (typeof defaultValue === "boolean") {
          return (
            <SettingRow
              key={key}
              title={key}
              hint={description}
              control={(titleId) => (
                <Switch aria-labelledby={titleId} checked={!!value} onChange={(isOn) => void set(isOn)} />
              )}
            />
          );
        }
        const read = (text: string) => {
          // Numbers follow the rule of the built-in fields, so a negative one is refused. A
          // default that is neither a switch nor a number makes the parameter plain text, which is
          // saved as typed.
          if (typeof defaultValue === "number") return numberIn(text, set);
          void set(text);
          return undefined;
        };
        return <DraftRow key={key} title={key} hint={description} value={String(value ?? "")} read={read} />;
      })}
    </>
  );
}
