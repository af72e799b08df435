import type { ReactElement } from "react";
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import { readTime, wallTime } from "#client/model/todos/read_time.ts";
import { translate } from "#client/runtime/translate.ts";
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
  /** "HH:MM". Later times are meant: after 14:00, "3" is 15:00. Those of the night may be on the next day. */
  after?: string;
  disabled?: boolean;
  hint?: string;
  className?: string;
}

/** A time of the day, as people write it. It is typed, or picked behind the button. An emptied field has none. */
export function TimeField({ value, onChange, after, ...field }: TimeFieldProps): ReactElement {
  const times = halfHours().filter((time) => !after || time > after || time < wallTime(MORNING, 0));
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
