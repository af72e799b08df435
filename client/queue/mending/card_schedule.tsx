/*
 * Draws the practice record of one card: what its scheduler currently holds, and below it a table
 * of the practices. CardSchedulerData cuts the history at the last reset and works out schedules
 * for single forgotten lines of a list card. It then draws a summary and a table for each line,
 * and last for the card as a whole. The summary picks its figures by the type of the scheduler.
 * The table leaves the arithmetic to repetitionRows and turns the rows it gets into words.
 */
import type { ReactElement, ReactNode } from "react";
import type { Card } from "#client/cards/card/card_object.ts";
import { getFsrsDifficulty, getFsrsStability } from "#client/cards/scheduling/fsrs_scheduler.ts";
import { formatIntervalDuration } from "#client/cards/scheduling/interval_text.ts";
import { isLineAskedAgain, MAIN_CANDIDATE, multiLineHistories } from "#client/cards/scheduling/multi_line.ts";
import { multiLineCandidates } from "#client/cards/scheduling/next_date.ts";
import { cardEase } from "#client/cards/scheduling/phase_scheduler.ts";
import { FullZibViewerWithStub } from "#client/editor/note_views/zib_text_view.tsx";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { type SchedulerConfig, SchedulerType } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { Table } from "#client/ui/display/table.tsx";
import {
  extraWords,
  formatDateWithRelative,
  formatPracticeDelay,
  ratingName,
  repetitionRows,
  responseTimeWords,
} from "./repetition_rows.ts";

interface CardScheduleProps {
  card: Card;
  zib: ZibObject;
  scheduler: SchedulerConfig;
  /** Its answer is several lines, and those that were forgotten have schedules of their own. */
  isListCard: boolean;
}

/** Every practice of a card, and what the scheduler made of it. */
export function CardSchedulerData({ card, zib, scheduler, isListCard }: CardScheduleProps): ReactElement {
  // The summaries and the schedules of single lines count from the last reset on. The main table
  // further down gets the whole card.history instead, so practices from before a reset stay
  // visible there.
  const run = historySinceLastReset(card.history);
  // The first of these histories is taken as that of the main card. The summary below reads it
  // with a non-null assertion, so multiLineHistories has to give at least one entry even for an
  // empty run.
  const [main] = multiLineHistories(run);
  // Cards that aren't lists skip this work and get an empty array. No line blocks and no "Main
  // Card:" heading are drawn for them then, just one summary and one table.
  const candidates = isListCard
    ? multiLineCandidates({ scheduler, history: run, fallbackTime: zib.lastDocUpdatedTime() })
    : [];
  // The main candidate is taken out because the card gets its own summary and table at the end.
  // Left in, it would be drawn twice, and its id would be passed to the viewer as if it were a
  // note.
  const lines = candidates.filter(({ zibId }) => zibId !== MAIN_CANDIDATE);
  // The main table needs these ids so that repetitionRows can tell which lines belong to the card.
  // The tables of single lines pass an empty array.
  const lineIds = lines.map(({ zibId }) => zibId);
  return (
    <div className="mt-3 flex flex-col gap-3">
      {lines.map((line) => (
        <div key={line.zibId} className="flex flex-col gap-1">
          <FullZibViewerWithStub zibId={line.zibId} knowledgeBaseId={zib.owner} singleLine />
          <div>
            {translate("Next Date:")}{" "}
            {isLineAskedAgain(line.history)
              ? formatDateWithRelative(line.result.nextDate)
              : translate("Not triggered.")}
          </div>
          <SchedulerStateSummary scheduler={scheduler} history={line.history} />
          <RepetitionHistoryTable history={line.history} lineIds={[]} />
        </div>
      ))}
      {lines.length > 0 && <div className="font-semibold">{translate("Main Card:")}</div>}
      <SchedulerStateSummary scheduler={scheduler} history={main!.history} />
      <RepetitionHistoryTable card={card} history={card.history} lineIds={lineIds} />
    </div>
  );
}

interface SummaryProps {
  scheduler: SchedulerConfig;
  history: readonly RepetitionInteraction[];
}

/**
 * There are three outcomes. FSRS with at least one practice shows stability and difficulty, SM2
 * shows the ease even for an empty history, and everything else shows nothing.
 */
function SchedulerStateSummary({ scheduler, history }: SummaryProps): ReactNode {
  const figure = (name: string, value: string | number) => (
    <span>
      <b>{name}</b>: {value}
    </span>
  );
  // An empty history fails this test although the type is FSRS. It then falls through to the next
  // check, which returns null, so the FSRS functions are never called here without a practice.
  if (scheduler.schedulerType === SchedulerType.FSRS && history.length > 0) {
    return (
      <div className="flex gap-4">
        {figure(translate("Stability"), getFsrsStability(history, scheduler))}
        {figure(translate("Difficulty"), getFsrsDifficulty(history, scheduler))}
      </div>
    );
  }
  if (scheduler.schedulerType !== SchedulerType.SM2) return null;
  // The ease is a factor and is shown as a percentage: 2.5 becomes 250%, and 1.304 is rounded to
  // 130%.
  return <div>{figure(translate("Ease"), `${Math.round(100 * cardEase(history, scheduler))}%`)}</div>;
}

interface HistoryProps {
  /** Its next time follows from the newest entry. The schedule of a single line has none. */
  card?: Card;
  history: readonly RepetitionInteraction[];
  lineIds: readonly string[];
}

function RepetitionHistoryTable({ card, history, lineIds }: HistoryProps): ReactElement {
  // Without a card nextDate is undefined, as happens for single lines. Their next date stands
  // above the table instead, drawn by CardSchedulerData.
  const rows = repetitionRows(history, { nextDate: card?.nextTime, card, lineIds });
  // Each entry pairs a heading with its tooltip. The order has to match the cells in the body
  // below, since nothing else ties them together, and the names have to differ because they serve
  // as React keys.
  const headings = [
    [
      translate("Rating"),
      translate("The difficulty rating selected at this review (Early, Forgot, Hard, Good, or Solid)."),
    ],
    [
      translate("Response Time"),
      translate("How long you spent practicing the card, on both the front and back sides."),
    ],
    [translate("Target Date"), translate("The date the card would ideally have been practiced.")],
    [translate("Practice Date"), translate("The date the card was actually practiced.")],
    [translate("Delay"), translate("How much later or earlier the Practice Date was than the Target Date.")],
    [
      translate("Next Interval"),
      translate(
        "The number of days after the Practice Date when the card would ideally be reviewed next, based on the results of this repetition.",
      ),
    ],
    [
      translate("Extra Info"),
      translate(
        "Other changes to the schedule added by exam scheduling, plugins, or imports from other spaced-repetition apps.",
      ),
    ],
  ] as const;
  return (
    <div className="overflow-x-auto">
      <Table className="text-sm">
        <thead>
          <tr>
            {headings.map(([name, help]) => (
              <Table.HeaderCell key={name}>
                <Tooltip label={help}>
                  <span>{name}</span>
                </Tooltip>
              </Table.HeaderCell>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the first practice, the second …
            <tr key={index}>
              <Table.Cell>
                {ratingName(row.entry.score)}
                {row.checkedLines && <div className="zq-clr-content-tertiary">{translate("Checked sub-items")}</div>}
              </Table.Cell>
              <Table.Cell>{responseTimeWords(row.entry.responseTime)}</Table.Cell>
              <Table.Cell>{row.target ? formatDateWithRelative(row.target) : "-"}</Table.Cell>
              <Table.Cell>{formatDateWithRelative(row.entry.date) || "-"}</Table.Cell>
              <Table.Cell>{formatPracticeDelay(row)}</Table.Cell>
              <Table.Cell>
                {row.nextInterval !== undefined && formatIntervalDuration(row.nextInterval)}
                {row.isEarly && ` (${translate("Early")})`}
              </Table.Cell>
              <Table.Cell>
                <div className="max-w-72 whitespace-normal">{extraWords(row).join(" · ")}</div>
              </Table.Cell>
            </tr>
          ))}
        </tbody>
      </Table>
    </div>
  );
}
