import { type ReactElement, useEffect, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { NamedTimer } from "#client/runtime/named_timer.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/unwritten_work.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

const { Link } = BuiltInPowerupCode;
const { LastReadDate, ReadPercent } = PowerupSlotCodes.Link;
const WRITE_AFTER_MS = 1500;

interface ReadProgressProps {
  source: ZibObject;
  scroller: HTMLElement;
}

/** How far the article was read. It opens there again, and a press on the number leads back to the beginning. */
export function ReadProgress({ source, scroller }: ReadProgressProps): ReactElement | null {
  const [percentage, setPercentage] = useState(0);
  useEffect(() => {
    const stored = source.getPowerupPropertyNumber(Link, ReadPercent) ?? 0;
    scrollToPercentage(scroller, stored);
    void write(source, LastReadDate, currentTimeMs());
    let written = stored;
    let now = stored;
    const hasMoved = () => now !== written;
    const writeNow = async () => {
      if (!hasMoved()) return;
      written = now;
      await write(source, ReadPercent, now);
    };
    const timer = new NamedTimer("article-read-percent", () => void writeNow(), WRITE_AFTER_MS);
    const forgetWork = unwrittenWork.add({ has: hasMoved, write: writeNow });
    const onScroll = () => {
      now = percentageOf(scroller);
      setPercentage(now);
      timer.startOrRestart();
    };
    onScroll();
    scroller.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      scroller.removeEventListener("scroll", onScroll);
      timer.cancel();
      forgetWork();
      void writeNow();
    };
  }, [source, scroller]);
  if (percentage === 0) return null;
  return (
    <button
      type="button"
      title={translate("Back to the beginning")}
      className="absolute bottom-3 left-3 rounded-sm px-2 py-1 text-sm shadow-10 zq-clr-background-elevated zq-clr-content-secondary hover:zq-clr-content-primary"
      onClick={() => scrollToPercentage(scroller, 0)}
    >
      {translate("{{percentage, number}} % read", { percentage })}
    </button>
  );
}

function scrollToPercentage(scroller: HTMLElement, percentage: number): void {
  const share = Math.min(1, Math.max(0, percentage / 100));
  scroller.scrollTop = share * (scroller.scrollHeight - scroller.clientHeight);
}

function percentageOf({ scrollTop, scrollHeight, clientHeight }: HTMLElement): number {
  return scrollHeight > clientHeight ? Math.round((100 * scrollTop) / (scrollHeight - clientHeight)) : 0;
}

/** Reading is no edit that could be taken back. */
function write(source: ZibObject, slot: string, value: number): Promise<void> {
  return writeGuarantee("readProgress", { pauseUndoRedo: true }, () =>
    source.setPowerupProperty(Link, slot, [String(value)], { storeInHistory: false }),
  );
}
