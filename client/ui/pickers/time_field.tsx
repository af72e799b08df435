import type { ReactElement } from "react";
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { IconButton } from "../controls/button.tsx";
import { ClockIcon } from "../icons/icons.ts";
import { Menu } from "../popups/menu.tsx";
import { ReadField } from "./read_field.tsx";

export interface TimeFieldProps {
  label?: string;
  "aria-label"?: string;
  /** "HH:MM", or nothing. */
  value: string;
  onChange(time: string): void;
  /** "HH:MM". Later times are meant: after 14:00, "3" is 15:00. */
  after?: string;
  disabled?: boolean;
  error?: string;
  className?: string;
}

/** A time of the day, as people write it. It is typed, or picked behind the button. An emptied field has none. */
export function TimeField({ value, onChange, after, ...field }: TimeFieldProps): ReactElement {
  const times = halfHours().filter((time) => !after || time > after);
  const options = () =>
    times.map((time) => ({ label: formatWallTime(time), isSelected: time === value, action: () => onChange(time) }));
  return (
    <ReadField
      {...field}
      placeholder={translate("Time")}
      value={value && formatWallTime(value)}
      onRead={(text) => {
        const time = text.trim() ? readTime(text, after) : "";
        if (time !== undefined) onChange(time);
      }}
      endContent={
        <Menu options={options} placement="bottom-end">
          <IconButton
            size="small"
            icon={ClockIcon}
            label={translate("Choose a time")}
            className="-me-1.5"
            disabled={field.disabled || times.length === 0}
          />
        </Menu>
      }
    />
  );
}

const MORNING = 7;

/** The night comes last. */
const halfHours = () =>
  Array.from({ length: 48 }, (_, index) => wallTime((MORNING + Math.floor(index / 2)) % 24, 30 * (index % 2)));

const wallTime = (hour: number, minute: number) =>
  `${String(hour).padStart(2, "0")}:${String(minute).padStart(2, "0")}`;

/** "9", "9:30", "930", "3 pm", "15h30", and what the field itself shows. */
export function readTime(text: string, after?: string): string | undefined {
  const [, typedHour, typedMinute = "0"] = /^\D*(\d{1,2}?)(?:\D{0,3}(\d\d))?\D*$/.exec(withPlainDigits(text)) ?? [];
  const [hour, minute] = [Number(typedHour), Number(typedMinute)];
  if (!typedHour || hour > 23 || minute > 59) return undefined;
  const half = halfOfDay(text);
  const time = wallTime(half ? (hour % 12) + (half === "afternoon" ? 12 : 0) : hour, minute);
  const isLaterMeant = !half && after && time <= after && hour < 12;
  return isLaterMeant ? wallTime(hour + 12, minute) : time;
}

function withPlainDigits(text: string): string {
  const digits = new Intl.NumberFormat(getInterfaceLocale(), { useGrouping: false }).format(9876543210);
  return text.replace(/\p{Nd}/gu, (digit) => (digits.includes(digit) ? String(9 - digits.indexOf(digit)) : digit));
}

function halfOfDay(text: string): "morning" | "afternoon" | undefined {
  const lettersOf = (words: string) => words.toLowerCase().replace(/[^\p{L}\p{M}]/gu, "");
  const nameAt = (hour: number) => {
    const format = new Intl.DateTimeFormat(getInterfaceLocale(), { hour: "numeric", hour12: true });
    const name = format.formatToParts(new Date(2000, 0, 1, hour)).find(({ type }) => type === "dayPeriod");
    return lettersOf(name?.value ?? "");
  };
  const typed = lettersOf(text);
  if (!typed) return undefined;
  if (["am", "a", nameAt(9)].includes(typed)) return "morning";
  return ["pm", "p", nameAt(15)].includes(typed) ? "afternoon" : undefined;
}
