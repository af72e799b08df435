/*
 * The calendar for narrow screens: a header row with the controls, and a week of day buttons above
 * the agenda of the chosen day. Neither part stores anything. The chosen day, today and the month
 * switch come from the parent as props, and each press only reports what was asked for, so nothing
 * changes on screen until the parent passes new props. Days travel as text and are compared as
 * text.
 */
import type { ReactElement } from "react";
import { parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { ChevronLeftIcon, ChevronRightIcon, PlusIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import type { GridProps } from "./calendar_view.tsx";
import { DayAgenda } from "./day_agenda.tsx";
import { openDayPage } from "./day_page_button.tsx";

/**
 * `day` must be text that `parseDayText` can read, since the menu's option for the page of a day
 * uses the result without checking it.
 */
interface PhoneHeaderProps {
  /**
   * Ready to show: it is printed as it comes, and read out when it changes because the heading is
   * a live region.
   */
  month: string;
  /** "YYYY-MM-DD", the chosen one. */
  day: string;
  /**
   * In the same form as `day`. The Today button hands it to `onShowDay` unchanged.
   */
  today: string;
  isMonthShown: boolean;
  onShowMonth(isShown: boolean): void;
  onShowDay(day: string): void;
  /**
   * -1 for earlier, 1 for later. How far one step goes is up to the parent.
   */
  onTurn(by: 1 | -1): void;
  /**
   * Gets the chosen day, not today.
   */
  onCreate(day: string): void;
}

/** All in one row. */
export function PhoneHeader({ day, isMonthShown, month, today, ...on }: PhoneHeaderProps): ReactElement {
  // The `!` marks let these sizes win over those of the button components, so that the buttons
  // fill the height of the row.
  const button = "h-11! w-9!";
  return (
    <div className="flex h-11 items-center">
      <h2 aria-live="polite" className="min-w-0 flex-1 truncate font-semibold text-base">
        {month}
      </h2>
      <IconButton
        className={button}
        icon={ChevronLeftIcon}
        label={translate("Earlier")}
        onClick={() => on.onTurn(-1)}
      />
      <IconButton className={button} icon={ChevronRightIcon} label={translate("Later")} onClick={() => on.onTurn(1)} />
      <Button kind="quiet" className="h-11! px-2!" onClick={() => on.onShowDay(today)}>
        {translate("Today")}
      </Button>
      <IconButton className={button} icon={PlusIcon} label={translate("New event")} onClick={() => on.onCreate(day)} />
      <Menu
        placement="bottom-end"
        options={[
          {
            label: translate("Month"),
            isSwitch: true,
            isSelected: isMonthShown,
            // Asks for the opposite of what is shown now. The switch itself flips only when the
            // prop comes back changed.
            action: () => on.onShowMonth(!isMonthShown),
          },
          { label: translate("Page of a day"), action: () => void openDayPage(parseDayText(day)!) },
        ]}
      >
        <IconButton className={button} icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    </div>
  );
}

/**
 * `items` may cover more than the chosen day, as the dots need those of the whole week. The agenda
 * filters its own.
 */
interface PhoneWeekProps extends Pick<GridProps, "days" | "items" | "today"> {
  /** The chosen one. */
  day: string;
  onShowDay(day: string): void;
}

/** Seven days to choose from, and what is on the chosen one. */
export function PhoneWeek({ day, days, items, onShowDay, today }: PhoneWeekProps): ReactElement {
  const language = getInterfaceLocale();
  const weekday = new Intl.DateTimeFormat(language, { weekday: "short" });
  // Read out in place of the button's content, which has only a short weekday, a number and a dot
  // without text.
  const wholeDay = new Intl.DateTimeFormat(language, { dateStyle: "full" });
  // If the chosen day has no items, a line of text takes the place of the agenda.
  const onDay = items.filter((item) => item.day === day);
  return (
    <>
      <div className="grid grid-cols-7 border-b pb-2">
        {days.map((each) => {
          const text = toDayText(each);
          // Only colors the dot. Its element is there on empty days too, so the numbers of all
          // seven days stay at one height.
          const hasItems = items.some((item) => item.day === text);
          return (
            <button
              key={text}
              type="button"
              aria-label={wholeDay.format(each)}
              aria-pressed={text === day}
              className={`flex h-11 flex-col items-center justify-center rounded-sm text-ui leading-4 ${text === today ? "font-semibold zq-clr-content-accent" : ""} ${text === day ? "zq-clr-background-tertiary" : ""}`}
              onClick={() => onShowDay(text)}
            >
              <span className={`text-xs leading-4 ${text === today ? "" : "zq-clr-content-tertiary"}`}>
                {weekday.format(each)}
              </span>
              {each.getDate()}
              <span className={`size-1 rounded-full ${hasItems ? "bg-current" : ""}`} />
            </button>
          );
        })}
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto py-2">
        {onDay.length > 0 ? (
          <DayAgenda items={onDay} isLarge />
        ) : (
          <p className="py-3 text-ui zq-clr-content-tertiary">{translate("Nothing on this day")}</p>
        )}
      </div>
    </>
  );
}
