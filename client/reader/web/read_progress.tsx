/*
 * Keeps two separate records of reading. The scroll position, as a percentage, serves to open the
 * article where it was left, and is written some time after scrolling stops or when the view
 * closes. The ranges that stood on screen long enough make up the number and the bar, and are
 * looked at once a second. Both are written outside the undo history.
 */
import { type ReactElement, useEffect, useReducer, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { ReadParts } from "./read_parts.ts";

const { Link } = BuiltInPowerupCode;
const { LastReadDate, ReadPercent, ReadRanges } = PowerupSlotCodes.Link;
const WRITE_AFTER_MS = 1500;

interface ReadProgressProps {
  source: ZibObject;
  scroller: HTMLElement;
}

/** How much of the article was read. It opens where it was left, and a press on the number leads back to the beginning. */
export function ReadProgress({ source, scroller }: ReadProgressProps): ReactElement | null {
  // `see()` changes this object in place, which React doesn't notice, so `rerender` has to follow.
  // A new object is set only by a reset.
  const [parts, setParts] = useState(() => new ReadParts(storedRanges(source)));
  const [, rerender] = useReducer((times: number) => times + 1, 0);
  useEffect(() => {
    const stored = source.getPowerupPropertyNumber(Link, ReadPercent) ?? 0;
    scrollToPercentage(scroller, stored);
    void write(source, LastReadDate, String(currentTimeMs()));
    let written = stored;
    let now = stored;
    const hasMoved = () => now !== written;
    const writeNow = async () => {
      if (!hasMoved()) return;
      // Set before the wait, so that a second call during the write, from the timer or on closing,
      // doesn't write the same position again.
      written = now;
      await write(source, ReadPercent, String(now));
    };
    const timer = new NamedTimer("article-read-percent", () => void writeNow(), WRITE_AFTER_MS);
    const forgetWork = unwrittenWork.add({ has: hasMoved, write: writeNow });
    const onScroll = () => {
      now = percentageOf(scroller);
      timer.startOrRestart();
    };
    // Takes the position that the scroller has really reached, which may differ from the stored
    // one: a text that needs no scrolling gives 0. A difference is written like any other move.
    onScroll();
    scroller.addEventListener("scroll", onScroll, { passive: true });
    // The timer is cancelled, so a position still waiting for it is written right away.
    return () => {
      scroller.removeEventListener("scroll", onScroll);
      timer.cancel();
      forgetWork();
      void writeNow();
    };
  }, [source, scroller]);
  useEffect(() => {
    // From now on, how far one has scrolled says no more what was read.
    if (!source.getPowerupProperty(Link, ReadRanges)) void write(source, ReadRanges, JSON.stringify(parts.ranges));
    // Seconds count only while the page is visible and has the focus; an article left open behind
    // another window isn't read.
    const watch = setInterval(() => {
      if (document.hidden || !document.hasFocus()) return;
      // These are shares of the whole height, not of the scrollable way as in `percentageOf`. With
      // 1000 of 5000 pixels visible and 500 scrolled, 0.1 to 0.3 is seen, while the position is 13
      // percent.
      const { scrollTop, clientHeight, scrollHeight } = scroller;
      // True only in the second in which some part becomes read, so a resting page is neither
      // drawn nor written again and again.
      if (!parts.see(scrollTop / scrollHeight, (scrollTop + clientHeight) / scrollHeight)) return;
      rerender();
      void write(source, ReadRanges, JSON.stringify(parts.ranges));
    }, 1000);
    return () => clearInterval(watch);
  }, [source, scroller, parts]);
  const { percentage } = parts;
  // The effects above run all the same, so the bar appears as soon as something is read.
  if (percentage === 0) return null;
  const reset = () => {
    setParts(new ReadParts(undefined));
    // Not an empty text: `storedRanges` would take that for a missing record and count everything
    // up to the scroll position as read again. "[]" is a record of nothing read.
    void write(source, ReadRanges, "[]");
  };
  return (
    <div className="flex h-7 shrink-0 items-center gap-3 border-t px-4 text-sm zq-clr-content-secondary">
      <button
        type="button"
        title={translate("Back to the beginning")}
        className="hover:zq-clr-content-primary"
        onClick={() => scrollToPercentage(scroller, 0)}
      >
        {translate("{{percentage, number}}% read", { percentage })}
      </button>
      <div aria-hidden className="relative h-1 flex-1 overflow-hidden rounded-full zq-clr-background-tertiary">
        {parts.ranges.map(([from, to]) => (
          <i
            key={from}
            className="absolute inset-y-0 bg-(--content-accent)"
            style={{ left: `${100 * from}%`, width: `${100 * (to - from)}%` }}
          />
        ))}
      </div>
      <button type="button" className="hover:zq-clr-content-primary" onClick={reset}>
        {translate("Reset")}
      </button>
    </div>
  );
}

/** An earlier version has only noted how far somebody had come. */
function storedRanges(source: ZibObject): string {
  const percentage = source.getPowerupPropertyNumber(Link, ReadPercent) ?? 0;
  return source.getPowerupProperty(Link, ReadRanges) || JSON.stringify([[0, percentage / 100]]);
}

function scrollToPercentage(scroller: HTMLElement, percentage: number): void {
  // The reverse of `percentageOf`: 50 percent of a text of 5000 pixels in a view of 1000 scrolls
  // to 2000.
  const share = Math.min(1, Math.max(0, percentage / 100));
  scroller.scrollTop = share * (scroller.scrollHeight - scroller.clientHeight);
}

function percentageOf({ scrollTop, scrollHeight, clientHeight }: HTMLElement): number {
  // A text that fits into the view has no way to scroll, and the division would be by zero.
  return scrollHeight > clientHeight ? Math.round((100 * scrollTop) / (scrollHeight - clientHeight)) : 0;
}

/** Reading is no edit that could be taken back. */
function write(source: ZibObject, slot: string, value: string): Promise<void> {
  return writeGuarantee("readProgress", { pauseUndoRedo: true }, () =>
    source.setPowerupProperty(Link, slot, [value], { storeInHistory: false }),
  );
}
