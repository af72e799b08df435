import { useEffect, useState } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { addNewDayListener } from "#client/model/daily/day_clock.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

export interface CardCounts {
  all: number;
  due: number;
}

/** Cards come and go in bursts, while somebody writes or practises. */
const RECOUNT_DELAY_MS = 1000;
const NO_CARDS: CardCounts = { all: 0, due: 0 };

/** The cards that a document holds. */
export function useCardCounts(zib: ZibObject | undefined): CardCounts {
  const [counted, setCounted] = useState<{ zib: ZibObject; counts: CardCounts }>();
  useEffect(() => {
    if (!zib) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    const count = async () => {
      const [all, due] = await Promise.all([zib.allCramItemsCount({ onlyDueCards: false }), zib.allCramItemsCount()]);
      // Of a document that was made this moment the worker knows nothing yet.
      if (!isOver) setCounted({ zib, counts: { all: all ?? 0, due: due ?? 0 } });
    };
    const countSoon = () => {
      // Behind the last one: the worker must know of it.
      clearTimeout(timer);
      timer = setTimeout(count, RECOUNT_DELAY_MS);
    };
    const stopListening = Cards(zib.owner).ReactiveStore.changes.addListener(countSoon);
    // Cards come and go with the notes that hold them, and stay as they are.
    const stopHearingOfMoves = getZibCollection(zib.owner).ReactiveStore.changes.addListener(({ paths }) => {
      if (paths?.includes(ZibFieldKeys.PARENT)) countSoon();
    });
    const stopHearingOfDays = addNewDayListener(() => void count());
    void count();
    return () => {
      isOver = true;
      clearTimeout(timer);
      stopListening();
      stopHearingOfMoves();
      stopHearingOfDays();
    };
  }, [zib]);
  return counted && counted.zib === zib ? counted.counts : NO_CARDS;
}

/** How many of those that are due the day asks for: an exam has its share of the day's goal. Nothing until that is known. */
export function useCountForToday(zib: ZibObject, due: number): number | undefined {
  const isExam = useReactive(() => !!(zib.reactOnUpdates() ?? zib).getExamDate(), [zib], "isExam");
  // The first screen doesn't wait for the rules of goals.
  const goals = useAsync(async () => (isExam ? import("./goal/queue_goal.ts") : undefined), [isExam]);
  return useReactive(
    () => {
      const queue = { knowledgeBaseId: zib.owner, numberOfCards: due, subQueueId: zib._id };
      return isExam ? goals?.getQueueGoalDisplay(queue).displayCount : due;
    },
    [zib, due, isExam, goals],
    "countForToday",
  );
}
