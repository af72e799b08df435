/*
 * Collects the flashcards of the lines that a command found, asks in a popup for a next day and an
 * ease, and writes them into each card by hand. `editSrsData` gathers the cards and passes a
 * writer that goes through the lookup, so `openSrsDataEditor` need not know how the write is run.
 * The form only turns its fields into a schedule; `save` closes the popup, then runs the write and
 * tells the outcome in a toast.
 */
import dayjs from "dayjs";
import { type FormEvent, type ReactElement, useState } from "react";
import { type ScheduleByHand, scheduleByHand } from "#client/cards/card/card_history.ts";
import type { Card } from "#client/cards/card/card_object.ts";
import { getStartOfDay } from "#client/cards/learning_days.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** In percent. The schedulers keep it between these. */
const [LOWEST_EASE, HIGHEST_EASE] = [130, 250];

/** Lets the user say when the cards of a line come next. Selected lines count with all that stands below them. */
export async function editSrsData(lookup: CommandLookup): Promise<void> {
  await lookup.settle();
  const { zibs, hasSelectedLines } = lookup;
  // Without a selection nothing below is added, and only the cards of the found lines themselves
  // count.
  const below = hasSelectedLines ? await Promise.all(zibs.map((zib) => zib.allDescendantsAsync())) : [];
  const cards = (
    await Promise.all([...zibs, ...below.flat()].map((zib) => zib.getCards({ ignorePausing: true })))
  ).flat();
  if (cards.length === 0) {
    toast.info(translate("There are no flashcards here."));
    return;
  }
  openSrsDataEditor(cards, (write) => lookup.write("editSrsData", write));
}

/** `runWrite` gets what the user has decided, and says in which step it is written. */
export function openSrsDataEditor(
  cards: readonly Card[],
  runWrite: (write: () => Promise<void>) => Promise<void>,
): void {
  const save = async (schedule: ScheduleByHand) => {
    await closePopup(true);
    // Turns true only after the last card. If the third of five cards throws, or `runWrite`
    // returns without having called `write`, it stays false and the error toast appears.
    let isWritten = false;
    const write = async () => {
      // The dialog may have been open for a while, so the card is looked up again; the collected
      // one serves when that finds nothing.
      for (const card of cards) await scheduleByHand(card.refind() ?? card, schedule);
      isWritten = true;
    };
    // An outline reports the failure of a write by itself.
    await runWrite(write).catch((error) => captureException(error));
    if (isWritten) toast.info(translate("The schedule is changed."));
    else toast.error(translate("The schedule could not be changed."));
  };
  setPopupContent(<SrsDataEditor cards={cards} onSave={save} />, {
    title: translate("Change the schedule"),
    size: "sm",
  });
}

function SrsDataEditor(props: { cards: readonly Card[]; onSave(schedule: ScheduleByHand): void }): ReactElement {
  const { cards, onSave } = props;
  // Kept as state without a setter, so that later renders still compare with the day the form
  // opened with.
  const [dayBefore] = useState(() => sharedDayOf(cards));
  const [day, setDay] = useState(dayBefore);
  const [ease, setEase] = useState("");
  // An emptied date counts as no change, so a next day cannot be removed here.
  const hasNewDay = day !== "" && day !== dayBefore;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!hasNewDay && !ease) return void closePopup(true);
    // `undefined` marks what the user left alone. With a day that starts at hour 4, the chosen day
    // becomes 04:00 local time on it, in milliseconds; an ease of "180" becomes 1.8.
    onSave({
      nextDate: hasNewDay ? dayjs(day).hour(getNextDayStartsAtHour()).valueOf() : undefined,
      ease: ease ? Number(ease) / 100 : undefined,
    });
  };
  return (
    <form className="flex flex-col gap-4 text-ui" onSubmit={submit}>
      <p className="zq-clr-content-secondary">
        {cards.length === 1
          ? translate("For 1 flashcard. Its past answers are kept.")
          : translate("For {{count, number}} flashcards. Their past answers are kept.", { count: cards.length })}
      </p>
      <DateField label={translate("Next practice")} value={day} onChange={setDay} mayBeEmpty />
      <TextField
        type="number"
        min={LOWEST_EASE}
        max={HIGHEST_EASE}
        label={translate("Ease in percent")}
        placeholder={translate("As it is")}
        hint={translate("From {{lowest}} to {{highest}}. The higher, the longer the pauses after the next answers.", {
          lowest: LOWEST_EASE,
          highest: HIGHEST_EASE,
        })}
        value={ease}
        onChange={setEase}
      />
      <Button type="submit" kind="primary" className="self-end" shortcut="Enter">
        {translate("Save")}
      </Button>
    </form>
  );
}

/** As a date field writes it. Empty when the cards come on different days. */
function sharedDayOf(cards: readonly Card[]): string {
  const dayOf = ({ nextTime }: Card) => dayjs(getStartOfDay(nextTime)).format("YYYY-MM-DD");
  const days = new Set(cards.map(dayOf));
  return days.size === 1 ? [...days][0] : "";
}
