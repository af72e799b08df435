/*
 * Draws the controls for a repeat rule and puts such a rule into words. The component keeps no
 * state: the rule comes in as a prop, each control hands a whole new rule to `onChange`, and the
 * caller has to pass that back in before the screen changes. How the rule ends has no field of its
 * own and is read from `count` and `until`. Another unit drops the weekdays, so days picked for
 * weeks do not linger in a monthly rule. The words tell only of interval and unit.
 */
import type { ReactElement } from "react";
import { parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import type { RecurrenceRule } from "#client/model/todos/recurrence.ts";
import { firstDayOfWeek, getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { NumberField } from "#client/ui/controls/number_field.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { DateField } from "#client/ui/pickers/date_field.tsx";

interface RepeatRuleProps {
  rule: RecurrenceRule;
  onChange(rule: RecurrenceRule): void;
}

const MOST = 999;
/**
 * Given whenever "So many times" is chosen. An earlier number is not kept, so going to "Without
 * end" and back starts from 10 again.
 */
const TIMES_AT_FIRST = 10;

/** Every so many days, weeks, months or years, on which days of the week, and when that ends. */
export function RepeatRule({ rule, onChange }: RepeatRuleProps): ReactElement {
  const { count, interval, unit, until, weekdays = [] } = rule;
  // `count` is asked first, so a rule that had both would show as "count"; with neither it is
  // "never".
  const end = count !== undefined ? "count" : until ? "until" : "never";
  const toggle = (day: number) => {
    // With [1, 3] chosen, pressing 3 leaves [1] and pressing 5 gives [1, 3, 5]. New days go to the
    // end, so the list is in the order of the clicks, not of the week.
    const next = weekdays.includes(day) ? weekdays.filter((each) => each !== day) : [...weekdays, day];
    // When the last day is switched off the field becomes undefined, not an empty list, the same
    // as in a rule that never had weekdays.
    onChange({ ...rule, weekdays: next.length > 0 ? next : undefined });
  };
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-2">
        {translate("Every")}
        <NumberField
          aria-label={translate("Interval")}
          min={1}
          max={MOST}
          value={interval}
          onChange={(next) => onChange({ ...rule, interval: next })}
        />
        <Select<RecurrenceRule["unit"]>
          aria-label={translate("Unit")}
          className="flex-1"
          value={unit}
          options={[
            { value: "DAILY", label: translate("days") },
            { value: "WEEKLY", label: translate("weeks") },
            { value: "MONTHLY", label: translate("months") },
            { value: "YEARLY", label: translate("years") },
          ]}
          onChange={(next) => onChange({ interval, unit: next, count, until })}
        />
      </div>
      {unit === "WEEKLY" && (
        <div className="flex justify-between gap-1">
          {daysOfWeek().map(({ day, name, shortName }) => (
            <Button
              key={day}
              size="small"
              kind={weekdays.includes(day) ? "primary" : "outline"}
              aria-label={name}
              aria-pressed={weekdays.includes(day)}
              className="w-7 px-0!"
              onClick={() => toggle(day)}
            >
              {shortName}
            </Button>
          ))}
        </div>
      )}
      <div className="flex items-center gap-2">
        <Select<typeof end>
          aria-label={translate("End")}
          className="flex-1"
          value={end}
          options={[
            { value: "never", label: translate("Without end") },
            { value: "count", label: translate("So many times") },
            { value: "until", label: translate("Until a day") },
          ]}
          onChange={(next) =>
            onChange({
              ...rule,
              count: next === "count" ? TIMES_AT_FIRST : undefined,
              until: next === "until" ? new Date(new Date().getFullYear() + 1, 0, 1) : undefined,
            })
          }
        />
        {count !== undefined && (
          <NumberField
            aria-label={translate("Times")}
            min={1}
            max={MOST}
            value={count}
            onChange={(next) => onChange({ ...rule, count: next })}
          />
        )}
      </div>
      {until && (
        <DateField
          aria-label={translate("Last day")}
          value={toDayText(until)}
          onChange={(day) => onChange({ ...rule, until: parseDayText(day) })}
        />
      )}
    </div>
  );
}

/** Such as "Every 2 weeks", and "Every week". */
export function repeatWords({ interval, unit }: RecurrenceRule): string {
  // Intl takes its units in the singular; the plural, as in "weeks", comes from the format and the
  // number.
  const units = { DAILY: "day", WEEKLY: "week", MONTHLY: "month", YEARLY: "year" } as const;
  const format = new Intl.NumberFormat(getInterfaceLocale(), {
    style: "unit",
    unit: units[unit],
    unitDisplay: "long",
  });
  // For 1 the English parts are "1", a space and "week", and only the unit is kept, which leaves
  // "week". For 2 all parts stay and join to "2 weeks".
  const parts = format.formatToParts(interval).filter(({ type }) => interval > 1 || type === "unit");
  return translate("Every {{time}}", { time: parts.map(({ value }) => value).join("") });
}

function daysOfWeek() {
  const format = (weekday: "long" | "narrow") => new Intl.DateTimeFormat(getInterfaceLocale(), { weekday }).format;
  const [long, narrow] = [format("long"), format("narrow")];
  return Array.from({ length: 7 }, (_, place) => {
    // Counts from Sunday as 0 and wraps round: if the week starts on 1, the places 0 to 6 give 1,
    // 2, 3, 4, 5, 6, 0.
    const day = (firstDayOfWeek() + place) % 7;
    // The first of February 2026 is a Sunday.
    const date = new Date(2026, 1, 1 + day);
    // The same number picks the date and is stored in the rule, so name and value cannot drift
    // apart: day 1 is the second of February, a Monday.
    return { day, name: long(date), shortName: narrow(date) };
  });
}
