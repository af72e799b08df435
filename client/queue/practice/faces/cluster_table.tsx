/*
 * Draws a cluster as a table in which one cell is asked, and keeps long tables cheap to step
 * through. ClusterTable reads header, widths and visible rows from the root, cuts out a window of
 * rows around the asked one and prepares the props of each cell. Cell is memoised, and cellContent
 * turns its props into text, lines and flags. The props are therefore plain strings, booleans and
 * stable objects: a new array or object in them would redraw every cell with each card. The cell
 * marked with `data-being-tested` is what the table scrolls to.
 */
import { type CSSProperties, memo, type ReactElement, useEffect, useMemo, useRef, useState } from "react";
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import { fieldTypeOf, isSimpleTable } from "#client/model/tables/table_data.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TableIcon } from "#client/ui/icons/icons.ts";
import type { CardCluster, ClusterTable as Table } from "../../queue_items.ts";
import { answerLinesOf } from "../card/answer_lines.ts";
import { plainLine, type QuestionPart } from "../card/card_text.ts";
import { clusterCell, isDrawnInCluster } from "../card/cluster_text.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { CardText } from "./card_text_view.tsx";
import { AskedAnswer, ClusterLine, lookOfAnswered } from "./cluster_lines.tsx";

/**
 * In pixels. The first two apply where no width is stored, and the last one caps any width: a
 * stored 400 becomes 256, while a column of a simple table without one gets 120.
 */
const WIDTH = { simple: 120, tag: 225, widest: 256 };
/** Around the asked one. They change only when it comes to the last of them, so the others keep their places. */
const ROWS_AT_ONCE = 60;
/**
 * The window moves by 20 rows, so that it overlaps the former one by 40.
 */
const STEP = ROWS_AT_ONCE / 3;

interface ClusterTableProps {
  /** The one that is asked now. */
  card: SpacedRepetitionBase;
  cluster: CardCluster;
  table: Table;
}

/** A table of which one cell is asked. Those that come later are covered, the others stand there. */
export function ClusterTable({ card, cluster, table }: ClusterTableProps): ReactElement {
  const { root } = cluster;
  const [isWhole, setIsWhole] = useState(false);
  // Needed here just to run the scrolling again after the reveal; the cells read the state for
  // themselves.
  const isRevealed = useReactive(() => card.revealedAnswer, [card], "isClusterTableRevealed");
  // Apart from the card: a long table is not looked through for each of them.
  const { header, name, rows, widths } = useReactive(
    () => {
      const current = root.reactOnUpdates() ?? root;
      const isSimple = isSimpleTable(current);
      const usual = isSimple ? WIDTH.simple : WIDTH.tag;
      // The rows are kept as indexes into `table.rows`, with gaps where a row may not be seen. A
      // simple table has a header only if its setting asks for one, and shows no name above.
      return {
        header:
          isSimple && !current[ZibFieldKeys.SIMPLE_TABLE_SHOW_HEADER_ROW]
            ? []
            : table.columns.map((column) => headerOf(column, table, isSimple)),
        name: isSimple ? [] : plainLine(current.key),
        rows: table.rows.flatMap(({ row }, i) => (isSeen(row) ? i : [])),
        widths: table.columns.map(({ _id }) =>
          Math.min(current[ZibFieldKeys.TABLE_WIDTH]?.[_id]?.w ?? usual, WIDTH.widest),
        ),
      };
    },
    [root, table],
    "clusterTable",
  );
  const scroller = useRef<HTMLDivElement>(null);
  const shownCell = useRef<Element>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each cell, and again with its answer
  useEffect(() => {
    const cell = scroller.current!.querySelector("[data-being-tested]");
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    // The first cell is jumped to, and so is the same cell when its answer makes it larger. Moving
    // on to another cell glides, unless the user prefers reduced motion.
    const isAnother = shownCell.current !== undefined && shownCell.current !== cell;
    const behavior = isAnother && !isCalm ? "smooth" : "instant";
    cell?.scrollIntoView({ block: "nearest", inline: "start", behavior });
    shownCell.current = cell ?? undefined;
  }, [card, isRevealed, isWhole]);

  // A quick test that spares most of a large table the search through all cards of the cluster.
  const askedZibIds = useMemo(() => new Set(cluster.cards.map(({ q }) => q._id)), [cluster]);
  // Holds the items themselves, so the lookups below have to use the objects from `cluster.cards`.
  const later = new Set(cluster.cards.slice(cluster.cards.findIndex(({ cardId }) => cardId === card.item.cardId) + 1));
  // Stays the same object when the table redraws for a reveal or for the full view, so those do
  // not redraw the cells through their props.
  const asked = useMemo(() => ({ card, cluster, table }), [card, cluster, table]);
  // Reads `askedRow`, which is declared further down, so it must not be called before that line.
  const cellProps = (row: number, column: ZibObject): CellProps => {
    const { cells, row: rowZib } = table.rows[row]!;
    const isName = column === table.tag;
    // The name and the definition column show the note of the row itself. Other columns have a
    // note of their own for each row, or none if the cell is empty.
    const isOfRow = isName || fieldTypeOf(column, table.tag) === FieldType.DEFINITION;
    const zib = isOfRow ? rowZib : cells.get(column._id);
    // Name and definition share one note. Its cards are counted for the definition, and the name
    // stays free of covers and looks.
    const cards = !isName && zib && askedZibIds.has(zib._id) ? cluster.cards.filter(({ q }) => q._id === zib._id) : [];
    // The whole asked row gets `asked`, because its other cells may have to be covered until the
    // reveal. Elsewhere it goes to cells with lines in them, since those lines are drawn by
    // ClusterLine, which needs the card.
    return {
      zib,
      isName,
      column,
      laterCards: cards.flatMap((each) => (later.has(each) ? each.cardType : [])).join(),
      look: cards.length > 0 ? lookOfAnswered(cluster, card, zib!) : "",
      asked: row === askedRow || (!isOfRow && zib?.hasChildren()) ? asked : undefined,
    };
  };
  // Falls back to the first row if the asked note is in no cell.
  const askedRow = table.cellByZibId.get(card.item.q._id)?.row ?? 0;
  // Counts positions among the visible rows, not indexes of the table. The asked position 47 gives
  // 40 - 20 = 20, so positions 20 to 79 are drawn; that holds up to 59, and 60 moves the start to
  // 40. Near the top, or if the row is not visible, the result would be negative and becomes 0.
  const first = Math.max(0, Math.floor(rows.indexOf(askedRow) / STEP) * STEP - STEP);
  const drawn = isWhole ? rows : rows.slice(first, first + ROWS_AT_ONCE);
  const total = widths.reduce((sum, width) => sum + width, 0);
  return (
    <>
      {name.length > 0 && <CardText zib={root} text={name} className="mt-3" />}
      <div ref={scroller} className="queue-table mt-3">
        <table style={{ width: total, "--first-column": `${widths[0]}px` } as CSSProperties}>
          <colgroup>
            {table.columns.map(({ _id }, i) => (
              <col key={_id} style={{ width: widths[i] }} />
            ))}
          </colgroup>
          {header.length > 0 && (
            <thead>
              <tr>
                {table.columns.map((column, i) => (
                  <th key={column._id} scope="col">
                    <CardText zib={column} text={header[i]!} />
                  </th>
                ))}
              </tr>
            </thead>
          )}
          <tbody>
            {drawn.map((row) => (
              <tr key={table.rows[row]!.row._id}>
                {table.columns.map((column) => (
                  <Cell key={column._id} {...cellProps(row, column)} />
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {drawn.length < rows.length && (
        <div className="mt-3" data-queue-prevents-tap-reveal>
          <Button kind="quiet" size="small" startEnhancer={TableIcon} onClick={() => setIsWhole(true)}>
            {translate("View Full Table")}
          </Button>
        </div>
      )}
    </>
  );
}

/** Over the names of the rows a simple table has what the user wrote there. */
function headerOf(column: ZibObject, { tag }: Table, isSimple: boolean): RichText {
  const current = column.reactOnUpdates() ?? column;
  if (column !== tag || isSimple) return plainLine(current.key);
  const { UsedAsTag } = BuiltInPowerupCode;
  // Falls back to "Name" if the property is missing, but not if it is there and empty.
  return (
    current.getPowerupPropertyAsRichText(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName) ?? [translate("Name")]
  );
}

/** Reactive. */
const isSeen = (zib: ZibObject) =>
  zib.reactOnUpdates() !== undefined &&
  (FastSession.shouldDisplayPrivateZib.get() || !zib.getHasAncestorWithPrivatePowerup());

interface CellProps {
  /** Nothing for an empty cell. */
  zib: ZibObject | undefined;
  /** Shows the name of its row. */
  isName: boolean;
  /** By their types, with commas. */
  laterCards: string;
  look: string;
  /** Only where the cell shows something of it: the others stay as they are from card to card. */
  asked?: ClusterTableProps;
  column: ZibObject;
}

/**
 * Redraws when one of its props is another value, or when something that cellContent has read
 * changes.
 */
const Cell = memo(function Cell(props: CellProps): ReactElement {
  const { asked, look, zib } = props;
  // The values serve as the dependencies, so cellProps has to give every key each time, even as
  // undefined: the list must keep its length and order.
  const { below, isAsked, isBeingTested, isRevealed, text } = useReactive(
    () => cellContent(props),
    Object.values(props),
    "clusterCell",
  );
  return (
    <td data-being-tested={isBeingTested || undefined}>
      {zib && text.length > 0 && <CardText zib={zib} text={text} revealed={isRevealed} className={look} />}
      {asked && isAsked && <AskedAnswer card={asked.card} isRevealed={isRevealed} />}
      {asked && below.map((line) => <ClusterLine key={line._id} {...asked} zib={line} />)}
    </td>
  );
});

interface CellContent {
  text: readonly QuestionPart[];
  /** The lines in it, but those that it is asked for. */
  below: readonly ZibObject[];
  /** By itself: not for a line in it. */
  isAsked: boolean;
  /**
   * Also true when a line inside the cell is asked, so that the table scrolls to the cell in that
   * case too.
   */
  isBeingTested: boolean;
  isRevealed: boolean;
}

/**
 * Shared by many cells, so neither of these two objects may be changed.
 */
const nothing: CellContent = { text: [], below: [], isAsked: false, isBeingTested: false, isRevealed: false };
/**
 * Its one part keeps the text from being empty, so the cell still draws the cover.
 */
const covered: CellContent = { ...nothing, text: [{ kind: "hiddenCloze", text: [] }] };

/** Reactive. */
function cellContent({ asked, column, isName, laterCards, zib }: CellProps): CellContent {
  const current = zib?.reactOnUpdates();
  if (!zib || !current || !isSeen(zib)) return nothing;
  if (isName) return { ...nothing, text: [{ kind: "text", text: plainLine(current.key) }] };
  const { cardType, q } = asked?.card.item ?? {};
  // Without `asked` the chain ends before its argument is evaluated, so the missing `q` is not
  // touched.
  const tested = asked?.table.cellByZibId.get(q!._id);
  // Compares the entries themselves: a line inside the cell must lead to the same entry object as
  // the cell. The check for undefined keeps two missing entries from counting as equal.
  const isBeingTested = tested !== undefined && tested === asked?.table.cellByZibId.get(zib._id);
  const isAsked = isBeingTested && q!._id === zib._id;
  const isRevealed = !!asked?.card.revealedAnswer;
  // One that was taken out of practice is not asked any more.
  const practised = laterCards ? cardTypesInZib(current, { ignorePausing: true }) : [];
  // An empty string splits into one empty type, which the filter drops.
  const later = laterCards.split(",").filter((type) => practised.includes(type));
  const isOfRow = !zib.getSlotThisRepresentsId();
  const answerLines = isOfRow ? [] : answerLinesOf(zib);
  // The lines in this cell are the answer of a later forward card, so the whole cell is covered
  // and not just its text.
  if (answerLines.length > 0 && !isAsked && later.includes(FORWARD_CARD_TYPE)) return covered;
  // If the asked column has this one among its extra slots for the back, the cell is covered along
  // with the answer and appears with the reveal.
  const isForBack = tested && !isBeingTested && !isRevealed && isShownWithAnswer(asked!.table, tested.columnId, column);
  if (isForBack) return covered;
  // If a line in the cell is asked, the cell's own text gets no blank.
  const type = isAsked ? cardType : undefined;
  const lines =
    isOfRow || !asked ? [] : zib.childrenZibAsyncReactive().filter((line) => isDrawnInCluster(line) && isSeen(line));
  // For a forward card the answer lines are taken out of `below`, because AskedAnswer draws them
  // in the same cell. The remaining lines stay under it.
  return {
    text: clusterCell(current, {
      ...{ asked: type, step: isAsked ? asked?.card.testedType : undefined, later },
      isAnswerBelow: answerLines.length > 0,
    }),
    below: type === FORWARD_CARD_TYPE ? lines.filter((line) => !line.getIsCardItem()) : lines,
    isAsked,
    isBeingTested,
    isRevealed,
  };
}

/** The column that is asked wants to have it on the back of its cards. Reactive. */
function isShownWithAnswer({ columns }: Table, askedColumnId: string, column: ZibObject): boolean {
  const asked = columns.find(({ _id }) => _id === askedColumnId);
  return !!asked?.getExtraSlotsOnCardAsyncReactive("back").some(({ _id }) => _id === column._id);
}
