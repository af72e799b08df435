/*
 * A button with a date picker that leads to the daily document of the picked day. With a className
 * it is drawn as a plain button in that look, otherwise as the usual one.
 */
import type { ReactElement } from "react";
import { getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CalendarAltIcon } from "#client/ui/icons/icons.ts";
import { LazyDatePicker } from "#client/ui/pickers/lazy_pickers.tsx";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { calendarTools } from "./needs.ts";

interface DayPageButtonProps {
  day?: Date;
  className?: string;
  /** In place of the focused pane. */
  open?(zib: ZibObject): void;
}

/** Leads to the page of any day, which is made if it was missing. */
export function DayPageButton({ day, className, open }: DayPageButtonProps): ReactElement {
  return (
    <PopupWithTrigger
      className="p-3"
      aria-label={translate("Open the page of a day")}
      renderContent={({ close }) => (
        <LazyDatePicker
          value={day}
          onChange={(picked) => {
            // Closes at once and does not wait for the page, which may have to be made first.
            close();
            void openDayPage(picked, open);
          }}
        />
      )}
    >
      {className ? (
        <button type="button" className={className}>
          <CalendarAltIcon size={14} />
          {translate("Another day")}
        </button>
      ) : (
        <Button startEnhancer={CalendarAltIcon}>{translate("Page of a day")}</Button>
      )}
    </PopupWithTrigger>
  );
}

/**
 * The default is worked out at each call that passes undefined, as the button does without an
 * `open` of its own, so calendarTools is not asked when the module loads.
 */
export async function openDayPage(day: Date, open = calendarTools().open): Promise<void> {
  const zib = await getOrCreateDailyDocument(day);
  // Without a document nothing opens.
  if (zib) open(zib);
}
