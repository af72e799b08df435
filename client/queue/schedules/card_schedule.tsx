/*
 * Draws what a scheduler has made of a card's practices: its state now, and a table with a row for
 * each practice. For a list card the practices since the last reset are split into those of the
 * main card and those of single lines, and each part gets a summary and a table of its own. The
 * main table receives the whole history together with the main card's share, and from the
 * difference it tells which rows to dim. The queue's current card is the one piece of shared
 * state: while it is the card shown here, the table ends with a row for the practice in progress.
 */
import { Fragment, type ReactElement, type ReactNode } from "react";
import type { Card } from "#client/cards/card/card_object.ts";
import { getFsrsDifficulty, getFsrsStability } from "#client/cards/scheduling/fsrs_scheduler.ts";
import { formatIntervalDuration } from "#client/cards/scheduling/interval_text.ts";
import { isLineAskedAgain, MAIN_CANDIDATE, multiLineHistories } from "#client/cards/scheduling/multi_line.ts";
import { multiLineCandidates } from "#client/cards/scheduling/next_date.ts";
import { cardEase, getPhaseState, SchedulerPhase } from "#client/cards/scheduling/phase_scheduler.ts";
import { FullZibViewerWithStub } from "#client/editor/note_views/zib_text_view.tsx";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RepetitionInteraction, SubCardScore } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { type SchedulerConfig, SchedulerType } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ReactiveCurrentQueueCard } from "../practice/controller/queue_controller.ts";
import { isCardItem } from "../queue_items.ts";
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
  // The state of the schedules and the lines are worked out from this run alone. The table at the
  // bottom still gets `card.history`, with what came before a reset.
  const run = historySinceLastReset(card.history);
  // The first entry is taken as the main card's. `main!` further down relies on there being one,
  // also when the run is empty.
  const [main] = multiLineHistories(run);
  // Other cards have no candidates. `lines` and `lineIds` are then empty too, which turns off the
  // dimming in the main table.
  const candidates = isListCard
    ? multiLineCandidates({ scheduler, history: run, fallbackTime: zib.lastDocUpdatedTime() })
    : [];
  // The main card is among the candidates, but has its own section below the lines.
  const lines = candidates.filter(({ zibId }) => zibId !== MAIN_CANDIDATE);
  const lineIds = lines.map(({ zibId }) => zibId);
  // A line shows its next date only while its recent answers call for it, and otherwise a note on
  // what triggers it. The tables of lines get neither a card nor line ids, so they have no row in
  // progress and dim nothing. The main card's table gets both.
  return (
    <div className="mt-3 flex flex-col gap-3">
      {isListCard && <div className="font-semibold">{translate("Sub Card Info:")}</div>}
      {lines.map((line) => (
        <div key={line.zibId} className="flex flex-col gap-1">
          <FullZibViewerWithStub zibId={line.zibId} knowledgeBaseId={zib.owner} singleLine />
          <div>
            {translate("Next Date:")}{" "}
            {isLineAskedAgain(line.history) ? (
              formatDateWithRelative(line.result.nextDate)
            ) : (
              <Tooltip
                label={translate(
                  'Sub-cards are only triggered if you pressed "Forgot" or "Partially Recalled" on them in the last {{numResponses, number}} responses',
                  { numResponses: 2 },
                )}
              >
                <span>{translate("Not triggered.")}</span>
              </Tooltip>
            )}
          </div>
          <SchedulerStateSummary scheduler={scheduler} history={line.history} />
          <RepetitionHistoryTable owner={zib.owner} history={line.history} lineIds={[]} />
        </div>
      ))}
      {isListCard && (
        <>
          {lines.length === 0 && <div>{translate("Never checked off a sub-item")}</div>}
          <div className="font-semibold">{translate("Main Card:")}</div>
        </>
      )}
      <CardDetails card={card} />
      <SchedulerStateSummary scheduler={scheduler} history={main!.history} />
      <RepetitionHistoryTable
        owner={zib.owner}
        card={card}
        history={card.history}
        lineIds={lineIds}
        ofMainCard={main!.history}
      />
    </div>
  );
}

/** Reactive. Whether a queue has the card on screen. */
export function isBeingPractised(cardId: string): boolean {
  // The item can be missing or a slide that waits for something. Neither has a `cardId`, so both
  // give false.
  const item = ReactiveCurrentQueueCard.get();
  return isCardItem(item) && item.cardId === cardId;
}

/** When it counts as forgotten, and how far it has come. */
function CardDetails({ card }: { card: Card }): ReactElement {
  // The first match wins, so a card that is not yet learned is not also called new. The last case
  // has one entry only: `help` is then undefined, and the word is drawn without a tooltip.
  const [learned, help] = card.notYetLearned
    ? [
        translate("Not Yet Learned"),
        translate(
          "You imported this card but haven't yet gone through the associated learning materials. It won't appear in your queue until you do.",
        ),
      ]
    : card.isNew()
      ? [
          translate("New"),
          translate(
            "You added this card to your knowledge base and have not practiced it yet. It is waiting in your queue for its first practice.",
          ),
        ]
      : [translate("Review")];
  const learnedWithHelp = help ? (
    <Tooltip label={help}>
      <span>{learned}</span>
    </Tooltip>
  ) : (
    learned
  );
  // A new card has no practice from which a stale date could follow, so its `staleTime` is not
  // read.
  const facts: [name: string, value: ReactNode][] = [
    [
      translate("Date at which becomes stale"),
      card.isNew() ? translate("Never") : formatDateWithRelative(card.staleTime),
    ],
    [translate("Stale"), card.isStale() ? translate("Yes") : translate("No")],
    [translate("Has been learned"), learnedWithHelp],
  ];
  return (
    <dl className="grid w-max grid-cols-[auto_auto] gap-x-4 gap-y-1">
      {facts.map(([name, value]) => (
        <Fragment key={name}>
          <dt className="zq-clr-content-tertiary">{name}</dt>
          <dd>{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}

interface SummaryProps {
  scheduler: SchedulerConfig;
  /**
   * The practices of one schedule since the last reset: those of the main card, or those of a
   * single line.
   */
  history: readonly RepetitionInteraction[];
}

/**
 * A function and not a constant, so that the words are translated when they are drawn and not when
 * the module loads. The `Record` type makes a phase without a name a type error.
 */
const phaseNames = (): Record<SchedulerPhase, string> => ({
  [SchedulerPhase.Learning]: translate("Learning"),
  [SchedulerPhase.Exponential]: translate("Exponential"),
  [SchedulerPhase.Relearning]: translate("Relearning"),
});

/**
 * What is shown depends on the kind of scheduler: stability and difficulty for FSRS, ease and
 * phase for SM2, nothing for others.
 */
function SchedulerStateSummary({ scheduler, history }: SummaryProps): ReactNode {
  const figure = (name: string, value: string | number) => (
    <span>
      <b>{name}</b>: {value}
    </span>
  );
  // FSRS has no figures before the first practice. With an empty history it goes on to the check
  // below, which returns nothing for it.
  if (scheduler.schedulerType === SchedulerType.FSRS && history.length > 0) {
    return (
      <div className="flex gap-4">
        {figure(translate("Stability"), getFsrsStability(history, scheduler))}
        {figure(translate("Difficulty"), getFsrsDifficulty(history, scheduler))}
      </div>
    );
  }
  if (scheduler.schedulerType !== SchedulerType.SM2) return null;
  // The ease is a factor and is shown as a rounded percentage: 2.5 becomes 250%. Unlike the
  // figures above, these are shown for an empty history too.
  return (
    <div className="flex gap-4">
      {figure(translate("Ease"), `${Math.round(100 * cardEase(history, scheduler))}%`)}
      {figure(translate("Phase"), phaseNames()[getPhaseState(history, scheduler).phase])}
    </div>
  );
}

/** The card is on screen right now, and not answered. */
function ExplanationOfNext({ text }: { text: string }): ReactElement {
  // The asterisks mark the words to stress and cut the sentence in three: "Explanation for ", "the
  // next" and " repetition:". A translation has to keep both. Without them the whole sentence
  // lands in `before`, and React draws nothing for the two undefined parts.
  const [before, emphasized, after] = translate("Explanation for *the next* repetition:").split("*");
  // The explanation stands in the cell as well as in the tooltip. Only here do its line breaks
  // show, through `whitespace-pre-line`.
  const label = (
    <span>
      {before}
      <em>{emphasized}</em>
      {after}
      <span className="block whitespace-pre-line">{text}</span>
    </span>
  );
  return (
    <Tooltip label={label}>
      <span className="block text-sm zq-clr-content-secondary">{text}</span>
    </Tooltip>
  );
}

function PracticeInProgress({ nextTime }: { nextTime: number }): ReactElement {
  // Read once, so that the length of the delay and its direction come from the same moment. A
  // target 1000 ms ahead gives a delay of 1000 that is early, one 1000 ms ago gives 1000 that is
  // not.
  const now = currentTimeMs();
  // Seven cells, in the order of the table's headings. Rating, next interval and extra info stay
  // empty, because they depend on an answer that is not there yet.
  return (
    <tr>
      <Table.Cell />
      <Table.Cell>
        <i>{translate("In Progress")}</i>
      </Table.Cell>
      <Table.Cell>{formatDateWithRelative(nextTime)}</Table.Cell>
      <Table.Cell>{translate("now")}</Table.Cell>
      <Table.Cell>{formatPracticeDelay({ delay: Math.abs(nextTime - now), isEarly: nextTime > now })}</Table.Cell>
      <Table.Cell />
      <Table.Cell />
    </tr>
  );
}

function LineScores({ owner, scores }: { owner: string; scores: readonly SubCardScore[] }): ReactElement {
  const lines = useReactive(
    () =>
      scores.map(({ score, zibId }) => {
        // Looked up inside the reactive function, so that the list can follow its lines while it
        // is shown.
        const line = getZibCollection(owner).findOneAsyncReactive(zibId);
        return { zibId, text: `${titleOrUntitled(line)}: ${ratingName(score)}` };
      }),
    [owner, scores],
    "lineScores",
  );
  return (
    <ul>
      {lines.map(({ text, zibId }) => (
        <li key={zibId}>{text}</li>
      ))}
    </ul>
  );
}

interface HistoryProps {
  owner: string;
  /** Its next time follows from the newest entry. The schedule of a single line has none. */
  card?: Card;
  history: readonly RepetitionInteraction[];
  /**
   * The lines that have schedules of their own. When there are none, no row is dimmed.
   */
  lineIds: readonly string[];
  /** Those practices that the whole card was asked in. */
  ofMainCard?: readonly RepetitionInteraction[];
}

function RepetitionHistoryTable({ card, history, lineIds, ofMainCard, owner }: HistoryProps): ReactElement {
  // The table of a single line has no card, and so gets false without asking the queue.
  const isOnScreen = useReactive(() => !!card && isBeingPractised(card._id), [card], "isBeingPractised");
  // Practices are matched by their date, not as objects. With a history dated 10, 20 and 30 and a
  // main card asked on 10 and 30, the row of 20 is left out. It needs both line ids and
  // `ofMainCard`, so the tables of lines and of plain cards leave out nothing.
  const isLeftOut = ({ date }: RepetitionInteraction) =>
    lineIds.length > 0 && !!ofMainCard && !ofMainCard.some((entry) => entry.date === date);
  // For a single line there is no card, and so no next date to pass on.
  const rows = repetitionRows(history, { nextDate: card?.nextTime, card, lineIds });
  // Their order has to match the cells of the rows below and those of `PracticeInProgress`. `as
  // const` keeps the entries as pairs, so that name and help are both known to be there.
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
  // `subCardScores!` rests on `checkedLines` being set for that row. The next interval is compared
  // with undefined, so that one of 0 is still written out. The row in progress comes after all
  // finished ones and needs a card, which tables of single lines do not have.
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
            <tr key={index} className={isLeftOut(row.entry) ? "opacity-60" : ""}>
              <Table.Cell>
                {ratingName(row.entry.score)}
                {row.checkedLines && (
                  <Tooltip label={<LineScores owner={owner} scores={row.entry.subCardScores!} />}>
                    <div className="w-max zq-clr-content-tertiary">{translate("Checked sub-items")}</div>
                  </Tooltip>
                )}
                {isLeftOut(row.entry) && (
                  <Tooltip
                    label={translate(
                      "This repetition only re-tested some sub-items, so it does not count toward the main card’s schedule. It counts toward the schedules of the checked sub-items shown above.",
                    )}
                  >
                    <span className="zq-clr-content-tertiary">{translate("Not counted for main card")}</span>
                  </Tooltip>
                )}
              </Table.Cell>
              <Table.Cell>{responseTimeWords(row.entry.responseTime)}</Table.Cell>
              <Table.Cell>{row.target ? formatDateWithRelative(row.target) : "-"}</Table.Cell>
              <Table.Cell>{formatDateWithRelative(row.entry.date) || "-"}</Table.Cell>
              <Table.Cell>{formatPracticeDelay(row)}</Table.Cell>
              <Table.Cell>
                {row.nextInterval !== undefined && formatIntervalDuration(row.nextInterval)}
                {row.isEarly && (
                  <Tooltip
                    label={translate(
                      "You practiced this card before its ideal target time. Per spaced-repetition principles, the card's interval will be increased less than it otherwise would have been on this repetition, since the shorter gap provides weaker evidence that you'll remember the card over a longer period of time.",
                    )}
                  >
                    <span className="ms-1 zq-clr-content-tertiary">{translate("Early")}</span>
                  </Tooltip>
                )}
              </Table.Cell>
              <Table.Cell>
                <div className="max-w-72 whitespace-normal">
                  {extraWords(row).join(" · ")}
                  {row.explanation?.text && <ExplanationOfNext text={row.explanation.text} />}
                </div>
              </Table.Cell>
            </tr>
          ))}
          {card && isOnScreen && <PracticeInProgress nextTime={card.nextTime} />}
        </tbody>
      </Table>
    </div>
  );
}
