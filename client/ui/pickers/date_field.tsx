import { parseDate } from "chrono-node";
import { type ReactElement, useState } from "react";
import { dayOfTitle, dayTitle } from "#client/model/daily/day_title.ts";
import { addDays, parseDayText, startOfDay, toDayText } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getDateFormat } from "#client/settings/date_format.ts";
import { IconButton } from "../controls/button.tsx";
import { useReactive } from "../hooks/use_reactive.ts";
import { CalendarAltIcon } from "../icons/icons.ts";
import { Popup } from "../popups/popup.tsx";
import { LazyDatePicker } from "./lazy_pickers.tsx";
import { ReadField } from "./read_field.tsx";

export interface DateFieldProps {
  label?: string;
  "aria-label"?: string;
  "data-test"?: string;
  /** "YYYY-MM-DD", or nothing. */
  value: string;
  onChange(day: string): void;
  /** An emptied field has no day. Otherwise the former one comes back. */
  mayBeEmpty?: boolean;
  /** False where a calendar stands beside the field already. */
  hasPicker?: boolean;
  error?: string;
  className?: string;
}

/** A day as the settings write it. It is typed in words, or picked behind the button. */
export function DateField({ value, onChange, mayBeEmpty, hasPicker = true, ...field }: DateFieldProps): ReactElement {
  const format = useReactive(getDateFormat, [], "DateField");
  const [anchor, setAnchor] = useState<Element>();
  const day = parseDayText(value);
  return (
    <>
      <ReadField
        {...field}
        placeholder={translate("Date")}
        value={day ? dayTitle(day, format) : ""}
        onRead={(text) => {
          const found = findDay(text, format, day);
          if (found) onChange(toDayText(found));
          else if (mayBeEmpty && !text.trim()) onChange("");
        }}
        endContent={
          hasPicker && (
            <IconButton
              size="small"
              icon={CalendarAltIcon}
              label={translate("Choose a day")}
              className="-me-1.5"
              onClick={({ currentTarget }) => setAnchor(anchor ? undefined : currentTarget)}
            />
          )
        }
      />
      {anchor && (
        <Popup anchor={anchor} placement="bottom-end" className="p-3" onClose={() => setAnchor(undefined)}>
          <LazyDatePicker
            value={day}
            onChange={(picked) => {
              setAnchor(undefined);
              onChange(toDayText(picked));
            }}
          />
        </Popup>
      )}
    </>
  );
}

/** "next friday" follows the day that the field has; "tomorrow" is tomorrow. */
export function findDay(text: string, format: string, before?: Date): Date | undefined {
  const today = startOfDay(new Date(currentTimeMs()));
  const found = dayOfTitle(text.trim(), format) ?? parseDayText(text) ?? dayNear(today, text.trim().toLowerCase());
  return found ?? parseDate(text, before ?? today) ?? undefined;
}

function dayNear(today: Date, name: string): Date | undefined {
  const words = [getInterfaceLocale(), "en"].map((each) => new Intl.RelativeTimeFormat(each, { numeric: "auto" }));
  const distance = [-1, 0, 1].find((days) => words.some((format) => format.format(days, "day").toLowerCase() === name));
  return distance === undefined ? undefined : addDays(today, distance);
}
