/*
 * Edits the days of a date condition, either as one or two fixed points or as a period around
 * today. Each point is a single string to the selector, a calendar day or a word such as
 * "yesterday", and is split into two separate fields when stored. Calendar days travel as
 * "YYYY-MM-DD" text and become Date objects only for display and for the calendar. A matcher of
 * IsRelativeToToday switches to the period editor, which uses other fields of the same expression.
 */
import { type ReactElement, useRef, useState } from "react";
import {
  type DateCondition,
  DateMatcherType,
  RelativeDateModifier,
  RelativeDatePeriod,
  RelativeDateWord,
  type SearchQueryExpression,
} from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { dateWords } from "#client/ui/display/time_words.ts";
import { CalendarAltIcon } from "#client/ui/icons/icons.ts";
import { DayPopup } from "#client/ui/pickers/day_popup.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { ChoiceField, valueBox } from "./sentence_parts.tsx";

type DateExpression = Extract<SearchQueryExpression, { refType: "Date" }>;

interface DateEditorProps {
  expression: DateExpression;
  setExpression(next: SearchQueryExpression): void;
}

/** The days of a date condition. */
export function QueryNodeDateExpression(props: DateEditorProps): ReactElement {
  const { expression, setExpression } = props;
  // The period has its own fields, so none of the day selectors below apply to it.
  if (expression.matcherType === DateMatcherType.IsRelativeToToday) return <RelativeDateQuerySelector {...props} />;
  // Only "between" shows the second day, which is stored in the two optional fields. Where both a
  // word and a date are present, the word wins in either selector.
  const isBetween = expression.matcherType === DateMatcherType.IsBetween;
  return (
    <>
      <DateQuerySelector
        day={expression.dateRelativeMatcher ?? expression.date}
        choose={(day) => setExpression({ ...expression, ...fieldsOfDay(day, "date", "dateRelativeMatcher") })}
      />
      {isBetween && (
        <>
          <span className="zq-clr-content-secondary">{translate("and")}</span>
          <DateQuerySelector
            day={expression.optionalDateRelativeMatcher ?? expression.optionalDate}
            choose={(day) =>
              setExpression({ ...expression, ...fieldsOfDay(day, "optionalDate", "optionalDateRelativeMatcher") })
            }
          />
        </>
      )}
    </>
  );
}

/**
 * Returns both fields of a point, one of them explicitly undefined. Spread over the expression,
 * that clears the earlier choice: picking "2024-03-05" after "yesterday" sets date and wipes
 * dateRelativeMatcher. Leaving the key out would keep the old word, which takes precedence on
 * display.
 */
function fieldsOfDay(day: string, date: keyof DateCondition, word: keyof DateCondition): Partial<DateCondition> {
  const isWord = (Object.values(RelativeDateWord) as string[]).includes(day);
  return { [date]: isWord ? undefined : day, [word]: isWord ? day : undefined };
}

/**
 * Typed as a full Record, so a new RelativeDateWord without a label fails the type check. The menu
 * lists its entries from here too.
 */
const nameOfWord = (): Record<RelativeDateWord, string> => ({
  [RelativeDateWord.Today]: translate("Today"),
  [RelativeDateWord.Yesterday]: translate("Yesterday"),
  [RelativeDateWord.Tomorrow]: translate("Tomorrow"),
  [RelativeDateWord.OneWeekAgo]: translate("One week ago"),
  [RelativeDateWord.OneWeekFromNow]: translate("One week from now"),
  [RelativeDateWord.OneMonthAgo]: translate("One month ago"),
  [RelativeDateWord.OneMonthFromNow]: translate("One month from now"),
});

/** A day of the calendar, or one that goes with the days: "yesterday". */
function DateQuerySelector({ day, choose }: { day?: string; choose(day: string): void }): ReactElement {
  const [isPicking, setPicking] = useState(false);
  // Anchor for the calendar. The popup is drawn only after a click in the menu, by which time the
  // button is mounted and the ref is set.
  const box = useRef<HTMLButtonElement>(null);
  const names = nameOfWord();
  // Undefined for a word as well as for no day, so the calendar then opens without a selected
  // value.
  const date = day ? toDate(day) : undefined;
  // Tries the words first, in lower case, and then the calendar form. Text that is neither gives
  // an empty string, and the button falls back to "Choose a day".
  const text = day && (names[day.toLowerCase() as RelativeDateWord] ?? (date ? dateWords(date) : ""));
  // The words are chosen straight from the menu, while the last entry only opens the calendar and
  // changes nothing in the condition yet.
  const options: MenuEntry[] = [
    ...Object.entries(names).map(([word, label]) => ({ label, isSelected: word === day, action: () => choose(word) })),
    "divider",
    { label: translate("Pick a day…"), artwork: CalendarAltIcon, action: () => setPicking(true) },
  ];
  return (
    <>
      <Menu options={options}>
        <button
          ref={box}
          type="button"
          className={`${valueBox} hover:zq-clr-background-secondary`}
          data-test="Query Date"
        >
          <span className={`truncate ${text ? "" : "zq-clr-content-tertiary"}`}>
            {text || translate("Choose a day")}
          </span>
        </button>
      </Menu>
      {isPicking && (
        <DayPopup
          anchor={box.current}
          onClose={() => setPicking(false)}
          value={date}
          onChange={(picked) => {
            // Closes the calendar on the first pick and hands the day on as text, the form that
            // fieldsOfDay expects.
            setPicking(false);
            choose(toText(picked));
          }}
        />
      )}
    </>
  );
}

/** "YYYY-MM-DD" as the day here: `new Date` would read it as one in London. */
function toDate(text: string): Date | undefined {
  // Text in any other form gives an empty match and so undefined. Months count from 0 in Date:
  // "2024-03-05" becomes new Date(2024, 2, 5), midnight local time.
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text) ?? [];
  return year ? new Date(Number(year), Number(month) - 1, Number(day)) : undefined;
}

/**
 * Reverses toDate with the local getters, so a day comes back as the same text. March is month 2,
 * gets 1 added and is padded to "03". toISOString would convert to UTC and could land on the
 * neighbouring day.
 */
function toText(day: Date): string {
  const twoDigits = (number: number) => String(number).padStart(2, "0");
  return `${day.getFullYear()}-${twoDigits(day.getMonth() + 1)}-${twoDigits(day.getDate())}`;
}

/** "this week", "the past 7 days". */
function RelativeDateQuerySelector({ expression, setExpression }: DateEditorProps): ReactElement {
  // The defaults are for display only: a condition without these fields reads "this day" and stays
  // unchanged until something is chosen.
  const { relativeDateModifier = "this", relativeDatePeriod = "day", relativePeriodOffset } = expression;
  const modifiers = {
    [RelativeDateModifier.This]: translate("this"),
    [RelativeDateModifier.Past]: translate("the past"),
    [RelativeDateModifier.Next]: translate("the next"),
  };
  const periods = {
    [RelativeDatePeriod.Day]: translate("day"),
    [RelativeDatePeriod.Week]: translate("week"),
    [RelativeDatePeriod.Month]: translate("month"),
    [RelativeDatePeriod.Year]: translate("year"),
  };
  // "This" needs no number, so the count field is hidden. In that field an empty text, a 0 or
  // anything that does not begin with a number is stored as undefined, and the field then shows
  // blank.
  const isThis = relativeDateModifier === RelativeDateModifier.This;
  return (
    <>
      <ChoiceField
        text={modifiers[relativeDateModifier]}
        options={Object.entries(modifiers).map(([value, label]) => ({
          label,
          isSelected: value === relativeDateModifier,
          // Changing to "this" removes the count. Changing to another modifier keeps the count, or
          // starts at 1: "this week" becomes "the past" with 1, and "the past" 7 becomes "the
          // next" 7.
          action: () =>
            setExpression({
              ...expression,
              relativeDateModifier: value as RelativeDateModifier,
              relativePeriodOffset: value === RelativeDateModifier.This ? undefined : (relativePeriodOffset ?? 1),
            }),
        }))}
      />
      {!isThis && (
        <TextField
          className="w-14"
          inputMode="numeric"
          aria-label={translate("How many")}
          value={String(relativePeriodOffset ?? "")}
          onChange={(text) =>
            setExpression({ ...expression, relativePeriodOffset: Number.parseInt(text, 10) || undefined })
          }
        />
      )}
      <ChoiceField
        text={periods[relativeDatePeriod]}
        options={Object.entries(periods).map(([value, label]) => ({
          label,
          isSelected: value === relativeDatePeriod,
          // Changes the unit alone; the modifier and the count stay as they are.
          action: () => setExpression({ ...expression, relativeDatePeriod: value as RelativeDatePeriod }),
        }))}
      />
    </>
  );
}
