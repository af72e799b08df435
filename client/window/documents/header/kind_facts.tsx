/*
 * Draws the facts that only some kinds of note have: a button for the day of a daily document, and
 * for a web source a link to its address and a button that opens it here. All values come from one
 * reactive read of the note, and a missing one leaves its part out.
 */
import type { ReactElement } from "react";
import { DayPageButton } from "#client/calendar/day_page_button.tsx";
import { dayOfDailyDocument } from "#client/model/daily/daily_documents.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { addressOfWebSource, openInReaderFromNowOn } from "#client/reader/web/web_source.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { OpenIcon } from "#client/ui/icons/icons.ts";
import { openDocument } from "../open_document.ts";

/**
 * The same classes as the button of Fact, repeated because a link and DayPageButton need them,
 * too.
 */
const factLook = "flex min-w-0 items-center gap-1.5 rounded-xs transition-colors hover:zq-clr-content-primary";

/** What only pages of days and saved web pages have: the way to another day, or to the web. */
export function KindFacts({ zib, openNote }: { zib: ZibObject; openNote?(zibId: string): void }): ReactElement {
  const open = (note: ZibObject) => (openNote ? openNote(note._id) : openDocument(note));
  const { address, day, isBelowSite } = useReactive(
    () => ({
      address: addressOfWebSource(zib),
      day: parseDayText(dayOfDailyDocument(zib)),
      // The place above names it.
      isBelowSite: zib.parentZib()?.hasPowerup(BuiltInPowerupCode.Website),
    }),
    [zib],
    "KindFacts",
  );
  return (
    <>
      {day && <DayPageButton day={day} className={factLook} open={open} />}
      {address && URL.canParse(address) && (
        <>
          <a href={address} title={address} target="_blank" rel="noopener noreferrer" className={factLook}>
            <OpenIcon size={14} />
            {isBelowSite ? translate("Open in the browser") : new URL(address).hostname.replace(/^www\./, "")}
          </a>
          <button
            type="button"
            className={factLook}
            onClick={async () => {
              // Awaited, so the note opens after this has finished, and not at all if it fails.
              await openInReaderFromNowOn(zib);
              open(zib);
            }}
          >
            {translate("Read here")}
          </button>
        </>
      )}
    </>
  );
}
