import { type KeyboardEvent, type ReactElement, useRef, useState } from "react";
import { today } from "#client/model/daily/daily_documents.ts";
import { parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { translate } from "#client/runtime/translate.ts";
import type { PopupAnchor } from "../popups/placement.ts";
import { Popup } from "../popups/popup.tsx";
import { DateField } from "./date_field.tsx";
import { DatePicker } from "./date_picker.tsx";

interface DayPopupProps {
  anchor: PopupAnchor;
  value?: Date;
  /** What stands there in place of a day, such as "c. 1450". It has the caret: in the calendar, Enter would take today for it. */
  words?: string;
  /** What the user has begun with. Otherwise the calendar has the keys, until a letter comes. */
  typed?: string;
  /** Closes it, too. */
  onChange(day: Date): void;
  /** Where words may stay that are no day, or nothing. Closes it, too. */
  onWords?(words: string): void;
  onClose(): void;
  /** Tab leads on from the field. */
  onTab?(direction: 1 | -1): void;
  /** So does Enter, behind words. */
  onEnter?(): void;
}

/** A day that is typed in words or picked from a calendar. Words count also when somebody goes on elsewhere; only Escape gives them up. */
export function DayPopup(props: DayPopupProps): ReactElement {
  const { anchor, value, typed, onChange, onWords, onClose, onTab, onEnter } = props;
  const content = useRef<HTMLDivElement>(null);
  const [words, setWords] = useState(props.words);
  const [day, setDay] = useState(value);
  /** A field may be left for the calendar beside it: what was typed counts only in the end. */
  const typedWords = useRef<string>(undefined);
  const typedDay = useRef<Date>(undefined);
  const isOver = useRef(false);
  const isGivenUp = useRef(false);
  /** A field that is left may choose, and is left by what closes it. */
  const end = (tell: () => void) => {
    if (isOver.current) return;
    isOver.current = true;
    tell();
  };
  const choose = (day: Date) => end(() => onChange(day));
  const leave = () => {
    const field = document.activeElement;
    if (!isGivenUp.current && field instanceof HTMLElement && content.current?.contains(field)) field.blur();
    if (typedDay.current && !isGivenUp.current) {
      choose(typedDay.current);
      return;
    }
    const { current: kept } = typedWords;
    // Who has begun with a letter, and deleted it, wants to change nothing.
    const isMeant = kept || (kept === "" && !typed && (value || props.words));
    end(() => (isMeant && onWords && !isGivenUp.current ? onWords(kept) : onClose()));
  };
  const takeDay = (next: Date) => {
    // Enter has read the field of a filter.
    if (content.current?.contains(document.activeElement)) {
      choose(next);
      return;
    }
    typedDay.current = next;
    typedWords.current = undefined;
    setDay(next);
    setWords(undefined);
  };
  const takeWords = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.nativeEvent.isComposing || !onWords) return;
    if (!(event.target instanceof HTMLInputElement)) return;
    event.preventDefault();
    event.stopPropagation();
    const isFilled = event.target.value.trim() !== "";
    leave();
    if (isFilled) onEnter?.();
  };
  return (
    <Popup
      anchor={anchor}
      onClose={leave}
      aria-label={translate("Date")}
      onKeyDown={(event) => {
        // The key closes this popup further out. Closed here already, it would close the one below as well.
        if (event.key === "Escape" && !event.nativeEvent.isComposing) isGivenUp.current = true;
        if (event.key !== "Tab" || !onTab || !(event.target instanceof HTMLInputElement)) return;
        event.preventDefault();
        leave();
        onTab(event.shiftKey ? -1 : 1);
      }}
    >
      <div ref={content} onKeyDownCapture={takeWords} className="flex flex-col gap-2 p-2">
        <DateField
          aria-label={translate("Date")}
          value={day && words === undefined ? toDayText(day) : ""}
          words={words}
          after={toDayText(today())}
          typed={typed}
          data-autofocus={typed || words ? true : undefined}
          onChange={(next) => takeDay(parseDayText(next)!)}
          onWords={
            onWords &&
            ((next) => {
              typedWords.current = next;
              typedDay.current = undefined;
              setWords(next);
            })
          }
          meant="near"
          hasPicker={false}
        />
        <DatePicker value={day} today={today()} onChange={choose} />
      </div>
    </Popup>
  );
}
