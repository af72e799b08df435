/*
 * Provides two controls for the way dates are written: a choice of ready formats and a field for
 * an own pattern. They write to two settings directly, without `changeOption`: `dateFormatting`
 * holds a format or the marker `CUSTOM_FORMAT`, and `dateFormattingCustom` holds the pattern
 * itself. A typed pattern stays in component state until it is taken, and is stored only if it can
 * tell days apart.
 */
import { type ReactElement, useState } from "react";
import { dayTitle } from "#client/model/daily/day_title.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { CUSTOM_FORMAT } from "#client/settings/date_format.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { DEFAULT_DATE_FORMAT, settingsTable } from "#client/settings/settings_table.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";

const formats = [
  DEFAULT_DATE_FORMAT,
  "dddd, MMMM Do, YYYY",
  "D MMMM YYYY",
  "MMM D, YYYY",
  "DD.MM.YYYY",
  "DD/MM/YYYY",
  "MM/DD/YYYY",
  "YYYY-MM-DD",
];

const chooseFormat = (format: string) => void settingsTable.dateFormatting.set(format, NOT_FOR_UNDO);
/**
 * A function, so that each render asks the clock again and the samples don't keep the day on which
 * the module was loaded.
 */
const today = () => new Date(currentTimeMs());

/** Each format is shown as today's date. */
export function DateFormatChoice({ titleId }: { titleId?: string }): ReactElement {
  // A stored format outside the list is added to it, so that the select can still show it. The set
  // drops it when it is already there, and the custom marker is left out because it has an entry
  // of its own.
  const chosen = settingsTable.dateFormatting.useHook() ?? DEFAULT_DATE_FORMAT;
  // An earlier version may have offered others.
  const offered = [...new Set([...formats, ...(chosen === CUSTOM_FORMAT ? [] : [chosen])])];
  return (
    <Select
      aria-labelledby={titleId}
      className="min-w-32 shrink-0"
      value={chosen}
      onChange={chooseFormat}
      options={[
        ...offered.map((format) => ({ value: format, label: dayTitle(today(), format) })),
        { value: CUSTOM_FORMAT, label: translate("Own pattern") },
      ]}
    />
  );
}

/** The pattern counts on Enter and on leaving: halfway through it, all days would get other names. */
export function DatePatternField({ titleId }: { titleId?: string }): ReactElement {
  const stored = settingsTable.dateFormattingCustom.useHook() ?? DEFAULT_DATE_FORMAT;
  // `undefined` means that nothing is being typed, and the field then shows the stored pattern. An
  // empty string is different: the user has cleared the field.
  const [typed, setTyped] = useState<string>();
  const pattern = (typed ?? stored).trim();
  const isUsable = isDatePattern(pattern);
  const take = () => {
    // An unusable pattern isn't stored. Clearing `typed` afterwards puts the stored one back into
    // the field, so a half-written pattern is dropped on leaving.
    if (isUsable && pattern !== stored) void settingsTable.dateFormattingCustom.set(pattern, NOT_FOR_UNDO);
    setTyped(undefined);
  };
  // Hands over `take` as the way to finish a pattern that is still being typed.
  useUnwrittenWork(() => typed !== undefined, take);
  return (
    <span className="flex w-60 shrink-0 flex-col items-end gap-1">
      <TextField
        aria-labelledby={titleId}
        className="w-full"
        value={typed ?? stored}
        onChange={setTyped}
        onBlur={take}
        onKeyDown={(event) => event.key === "Enter" && take()}
        hint={isUsable ? dayTitle(today(), pattern) : undefined}
        error={isUsable ? undefined : translate("It needs day, month and year.")}
      />
      <Button kind="quiet" size="small" onClick={() => chooseFormat(DEFAULT_DATE_FORMAT)}>
        {translate("Restore Default Formatting")}
      </Button>
    </span>
  );
}

/** A pattern without a day, month and year would give several days one name. */
function isDatePattern(pattern: string): boolean {
  // The last three days each differ from the first in one part: day, month or year. "D MMMM" names
  // 2 January 2024 and 2 January 2025 alike, so four days give three names and the pattern fails;
  // "YYYY-MM-DD" gives four.
  const names = [new Date(2024, 0, 2), new Date(2024, 0, 3), new Date(2024, 1, 2), new Date(2025, 0, 2)].map((day) =>
    dayTitle(day, pattern),
  );
  return new Set(names).size === names.length;
}
