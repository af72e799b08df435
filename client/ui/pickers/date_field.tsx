import { type ReactElement, useState } from "react";
import { dayOfTitle, dayTitle } from "#client/model/daily/day_title.ts";
import { parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { type DayReading, readDay } from "#client/model/todos/read_day.ts";
import { readPhrase } from "#client/model/todos/read_phrase.ts";
import { translate } from "#client/runtime/translate.ts";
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
  /** Shown where there is no day. */
  words?: string;
  /** Takes words that are no day. Without it, the former day comes back. */
  onWords?(words: string): void;
  /** An emptied field has no day. Otherwise the former one comes back. */
  mayBeEmpty?: boolean;
  /** Which day a name without a year stands for. The coming one, unless this says otherwise. */
  meant?: DayReading["meant"];
  /** "YYYY-MM-DD". Days are counted from there, not from today. */
  after?: string;
  /** False where a calendar stands beside the field already. Letters that are typed there come into the field. */
  hasPicker?: boolean;
  /** What the user has begun with. */
  typed?: string;
  error?: string;
  className?: string;
}

/** A day as the settings write it. It is typed in words, or picked behind the button. */
export function DateField(props: DateFieldProps): ReactElement {
  const {
    value,
    onChange,
    words = "",
    onWords,
    mayBeEmpty,
    meant = "coming",
    after,
    hasPicker = true,
    ...field
  } = props;
  const format = useReactive(getDateFormat, [], "DateField");
  const [anchor, setAnchor] = useState<Element>();
  const day = parseDayText(value);
  return (
    <>
      <ReadField
        {...field}
        data-day-field={!hasPicker || undefined}
        placeholder={translate("Date")}
        value={day ? dayTitle(day, format) : words}
        onRead={(text) => {
          const today = parseDayText(after) ?? new Date(currentTimeMs());
          // "May 1756" and "05/1756" are months: no day is made of them where they may stay.
          const isMonth = onWords && /^(?:\D+|\d\d?\/)\d{4}$|^\d{4}[\s,]+\p{L}+$/u.test(text.trim());
          const found = isMonth ? undefined : findDay(text, { meant, today, format, shown: day });
          if (found) onChange(toDayText(found));
          else if (onWords) onWords(text.trim());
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

/** Nothing for other words. */
export function findDay(text: string, reading: DayReading): Date | undefined {
  return dayOfTitle(text.trim(), reading.format) ?? readDay(text, reading) ?? readPhrase(text, reading);
}
