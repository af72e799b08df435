/*
 * Draws the answer of an outline card line by line: as a blank, as a cover or as text, by the
 * state that the card gives for each line. A set card whose lines are all still blank can be drawn
 * as one blank with their number instead. Lines of the card can have others below them, for which
 * the drawing calls itself; further children of a note are added as details that are only read. A
 * press on a line is passed to the card, which holds the marks, and the state is then read from
 * there again.
 */
import type { ReactElement, ReactNode } from "react";
import { isConcealedZib } from "#client/editor/note_views/note_texts.ts";
import { PrivateZibPlaceholder } from "#client/editor/note_views/zib_text_view.tsx";
import { listMarkerPrefix } from "#client/model/rich_text/list_markers.ts";
import { listItemDepth, listItemPositions } from "#client/model/zib/list_items.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import type { AnswerLine } from "../card/answer_lines.ts";
import { lineHintOf, plainLine } from "../card/card_text.ts";
import type { OutlineQueueCard } from "../card/outline_queue_card.ts";
import { SetCard } from "../card/set_card.ts";
import { StaticBullet } from "./card_context.tsx";
import { CardText } from "./card_text_view.tsx";
import { FillInTheBlank, HiddenCloze } from "./fill_in_the_blank.tsx";

const { DEPRECATED_REPRESENTS_POWERUP_PROPERTY } = ZibFieldKeys;

interface AnswerLinesProps {
  card: OutlineQueueCard;
  /** That of the card as a whole. */
  hint?: string;
  isRedesigned: boolean;
}

/** The lines that the card asks for. Hidden ones leave a blank each, so that their number is known and nothing jumps. */
export function AnswerLines({ card, hint, isRedesigned }: AnswerLinesProps): ReactElement {
  // One blank for all has no room for the hint of a single line, so one such hint is enough to
  // draw the lines separately, and so is one line that is no longer asked. Three asked lines
  // without hints become a blank with the number 3, provided that the card has a hint or the
  // design is the new one.
  const { isOneBlank, remark } = useReactive(
    () => ({
      isOneBlank:
        card instanceof SetCard && card.lines.every((line) => card.stateOf(line) === "asked" && !lineHintOf(line.zib)),
      remark: card instanceof SetCard ? remarkOnMarks(card) : undefined,
    }),
    [card],
    "answerLines",
  );
  return (
    <>
      {isOneBlank && (isRedesigned || hint) ? (
        <div className="queue-text">
          <FillInTheBlank
            hint={hint}
            numListItemsRemaining={card.lines.length}
            showRecallBulletsBadge={isRedesigned}
            dontScrollInfoView
          />
        </div>
      ) : (
        <AskedLines card={card} lines={card.lines} hint={hint} isRedesigned={isRedesigned} />
      )}
      {remark !== undefined && <p className="mt-3 -mb-2 min-h-[18px] text-sm zq-clr-content-tertiary">{remark}</p>}
    </>
  );
}

/**
 * Undefined leaves the paragraph out. An empty string keeps it with its minimum height, so that
 * the card does not jump once there is something to say.
 */
function remarkOnMarks(card: SetCard): string | undefined {
  if (card.askedLines.length < 2) return undefined;
  if (!card.canMarkLines) return "";
  // Comes before the check of pressedHardOnce, so that without marks the invitation is shown
  // whatever was pressed.
  if (card.numMarkedLines === 0) return translate("Click the lines that you had forgotten: they come back sooner.");
  if (card.pressedHardOnce) return translate("The marked lines count as hard. Now grade the others.");
  return translate("The marked lines count as forgotten. Now grade the others.");
}

function AskedLines({ lines, ...props }: AnswerLinesProps & { lines: readonly AnswerLine[] }): ReactElement {
  // Counted among the lines of one level. A line that gets no position is drawn with a bullet.
  const positions = listItemPositions(lines.map(({ zib }) => zib));
  return (
    <ul>
      {lines.map((line) => (
        <AskedLine key={line.zib._id} line={line} position={positions.get(line.zib._id)} {...props} />
      ))}
    </ul>
  );
}

function AskedLine(props: AnswerLinesProps & { line: AnswerLine; position?: number }): ReactElement {
  const { card, hint, isRedesigned, line, position } = props;
  const { zib } = line;
  const { canMark, ownHint, state, text } = useReactive(
    () => {
      // Ties the row to changes of its note, so that its text and hint are those of now. If this
      // gives nothing, the note at hand is used.
      const current = zib.reactOnUpdates() ?? zib;
      // Lines are compared by identity, so the card has to give out the same objects in lines and
      // askedLines. A line that is drawn but not asked cannot be marked.
      return {
        canMark: card instanceof SetCard && card.canMarkLines && card.askedLines.includes(line),
        ownHint: lineHintOf(current),
        state: card.stateOf(line),
        text: plainLine(current.key, current.value),
      };
    },
    [card, line],
    "askedLine",
  );
  // The hint of the whole card appears once, at the first asked line, and only if that line has no
  // hint of its own.
  const isFirst = line === card.askedLines[0];
  // Returns before anything below the line is drawn, as its children could give the answer away.
  if (state === "asked" || state === "covered") {
    return (
      <li>
        <Row zib={zib} position={position}>
          <div className="queue-text">
            {state === "covered" ? (
              <HiddenCloze />
            ) : (
              <FillInTheBlank
                hint={ownHint ?? (isFirst ? hint : undefined)}
                numListItemsRemaining={0}
                showBeautifulListCardRecallPlaceholder={isRedesigned}
                dontScrollInfoView={isFirst || card instanceof SetCard}
              />
            )}
          </div>
        </Row>
      </li>
    );
  }
  // Made once, since it stands either inside the button or alone.
  const row = (
    <Row zib={zib} position={position}>
      <CardText zib={zib} text={text} className={`is-${state}`} />
    </Row>
  );
  // React would write a false data attribute as "false", and a selector for its presence would
  // still match; undefined leaves it out. The second check of the class below is for the type
  // checker, which cannot infer it from canMark.
  return (
    <li data-is-answer={state === "answered" || undefined}>
      {canMark && card instanceof SetCard ? (
        <button
          type="button"
          aria-pressed={state !== "answered"}
          className="group -mx-2 flex w-[calc(100%+16px)] items-start rounded-sm px-2 text-start hover:zq-clr-background-tertiary"
          onClick={() => card.toggleWrongSubId(zib._id)}
        >
          {row}
          <span className="mt-0.5 grid h-(--zq-line-height) place-items-center" aria-hidden>
            <CloseIcon size={16} className={markLooks[state]} />
          </span>
        </button>
      ) : (
        row
      )}
      <div className="ms-6">
        {line.below.length > 0 && <AskedLines {...props} lines={line.below} hint={undefined} />}
        <LinesBelow zib={zib} isShown={isNoCardItem} />
      </div>
    </li>
  );
}

/**
 * Kept outside the component so that it stays the same function between renders: LinesBelow has it
 * among the dependencies of its reactive read.
 */
const isNoCardItem = (line: ZibObject) => !line.getIsCardItem();

/**
 * By the state of a line. The states asked and covered are absent because AskedLine returns before
 * it gets here. An invisible icon still takes its room, so the text keeps its width.
 */
const markLooks = {
  forgotten: "zq-clr-content-danger",
  hard: "zq-clr-content-warning",
  answered: "text-transparent group-hover:zq-clr-content-tertiary",
  shown: "invisible",
};

interface LinesBelowProps {
  zib: ZibObject;
  /** Among its own children. Below those all are. Reactive. */
  isShown?(line: ZibObject): boolean;
  className?: string;
}

/** Lines that are only read. */
export function LinesBelow({ className = "queue-details", isShown, zib }: LinesBelowProps): ReactElement | null {
  // Children that give nothing on update, empty ones and those with the deprecated field are
  // dropped. The texts are read in here too, so that an edit draws the list again.
  const lines = useReactive(
    () =>
      zib
        .childrenZibAsyncReactive()
        .flatMap((child) => child.reactOnUpdates() ?? [])
        .filter(
          (line) => !line.isTextEmpty() && !line[DEPRECATED_REPRESENTS_POWERUP_PROPERTY] && (isShown?.(line) ?? true),
        )
        .map((line) => {
          // Below a card that is private itself all is shown.
          const isConcealed = isConcealedZib(line) && !isConcealedZib(zib);
          return { line, isConcealed, text: plainLine(line.key, line.value) };
        }),
    [isShown, zib],
    "linesBelow",
  );
  // Ends the recursion at notes without children to show, and leaves no empty list behind.
  if (lines.length === 0) return null;
  // Counted after the filter, so a line that is left out takes no number.
  const positions = listItemPositions(lines.map(({ line }) => line));
  return (
    <ul className={className}>
      {lines.map(({ isConcealed, line, text }) => (
        <li key={line._id}>
          <Row zib={line} position={positions.get(line._id)}>
            {isConcealed ? <PrivateZibPlaceholder /> : <CardText zib={line} text={text} />}
          </Row>
          {!isConcealed && <LinesBelow zib={line} className="queue-details ms-6" />}
        </li>
      ))}
    </ul>
  );
}

interface RowProps {
  zib: ZibObject;
  /**
   * Without it, or with 0, a bullet is drawn.
   */
  position?: number;
  children: ReactNode;
}

/** A line with its bullet or number. */
export function Row({ children, position, zib }: RowProps): ReactElement {
  // The min-w-0 lets the text shrink and wrap within the row; a flex item would otherwise be no
  // narrower than its longest word.
  return (
    <div className="flex min-w-0 flex-1 py-0.5">
      <span className="flex h-(--zq-line-height) min-w-6 shrink-0 items-center pe-1 zq-clr-content-tertiary">
        {position ? (
          <span className="text-md tabular-nums">{listMarkerPrefix(position, listItemDepth(zib))}</span>
        ) : (
          <StaticBullet />
        )}
      </span>
      <div className="min-w-0 flex-1">{children}</div>
    </div>
  );
}
