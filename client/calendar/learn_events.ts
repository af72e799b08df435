/*
 * Turns the learning schedule of an exam into calendar items, each naming the documents whose
 * cards are planned for that day. The schedule is computed first, then all its documents are
 * fetched in one query, and the days are built from a map without further waiting.
 */
import { computeLearningProjectStatus } from "#client/cards/learning_plan/pace.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import type { CalendarItem } from "./calendar_items.ts";

const NAMED = 2;

/** One for each day on which the plan of an exam has something to learn. */
export async function buildLearnCalendarEvents(project: ZibObject): Promise<CalendarItem[]> {
  const status = await computeLearningProjectStatus(project);
  if (!status) return [];
  const days = status.scheduleInfo.dailySchedule;
  // A document with cards on several days is asked for once.
  const ids = new Set(days.flatMap(({ cards }) => cards.map(({ documentZibId }) => documentZibId)));
  const documents = await getZibCollection(project.owner).findManyAsync([...ids]);
  const documentById = new Map(documents.map((document) => [document._id, document]));
  return days.flatMap(({ cards, date }) => {
    // Documents that share a title merge here, so the "more" count is one of titles, not of
    // documents.
    const documentTitles = [
      ...new Set(cards.map(({ documentZibId }) => titleOrUntitled(documentById.get(documentZibId)))),
    ];
    if (documentTitles.length === 0) return [];
    const day = toDayText(date);
    const title = titleOfLearnDay(documentTitles);
    return [{ id: `learn ${project._id} ${day}`, kind: "learn" as const, title, day, zib: project, documentTitles }];
  });
}

function titleOfLearnDay(documentTitles: readonly string[]): string {
  const documents = documentTitles.slice(0, NAMED).join(", ");
  // Five titles give two names and a count of 3. With one or two titles it is -1 or 0, and the
  // text without a count is used.
  const count = documentTitles.length - NAMED;
  return count > 0
    ? translate("Learn {{documents}} + {{count, number}} more", { documents, count })
    : translate("Learn {{documents}}", { documents });
}
