/*
 * Defines the columns of the card table: their headings, widths, sorting and cells. Each column
 * carries a render function that gets a row already read, and often a sort rule, so the table
 * needs no knowledge of single columns. isColumnShown decides from the user's choice and the width
 * of the pane which of them appear, and gridOf turns those into a CSS grid template. Texts and
 * counts that are both shown and sorted by come from shared helpers, which keeps the order in line
 * with what the cells say.
 */
import type { ReactNode } from "react";
import type { Card } from "#client/cards/card/card_object.ts";
import { formatIntervalDuration } from "#client/cards/scheduling/interval_text.ts";
import { contextOf } from "#client/editor/note_views/note_texts.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { countGradedRepetitions } from "#client/records/card_rules.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { CardOrder } from "#client/storage/tinygraph/queries/card_list.ts";
import { Env } from "#libs/shared/env.ts";
import { askedFaceOf } from "../../practice/card/asked_face.ts";
import { subjectOf } from "../../practice/card/card_hierarchy.ts";
import { plainLine, type QuestionPart } from "../../practice/card/card_text.ts";
import { cardTypeName, dueWords, momentFromToday, priorityName } from "../../schedules/card_words.ts";
import { AnswerCell, answerOf, EaseCell, QuestionCell } from "./card_cells.tsx";
import type { CardValue } from "./card_list.ts";

/** What a row has of its card once it was read. */
export interface ReadCard {
  card: Card;
  zib: ZibObject;
  priority: DeckActiveStatus;
  isOneLine: boolean;
}

export interface CardTableColumn {
  /** Stored in people's settings. */
  key: string;
  /**
   * Already translated when the columns are built.
   */
  heading: string;
  /** In pixels, at least. */
  width: number;
  /** Its part of the room that is left. These columns hold texts of notes. */
  grows?: number;
  /**
   * Shown even if the user's choice doesn't contain it.
   */
  isRequired?: true;
  /** "wide": only where the pane has room. */
  isShownAtFirst?: boolean | "wide";
  isNumber?: true;
  /**
   * Either a named order or a function that works out the value from the card and its note. A
   * column without it offers no order of its own.
   */
  sortsBy?: CardOrder | CardValue;
  /** Reactive. */
  render(row: ReadCard): ReactNode;
}

/** The keys of the columns that somebody has chosen. Empty for those that are shown at first. */
export const cardTableSelectedColumns = createSetting<readonly string[]>({
  key: "cardTableSelectedColumns",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
  validateFn: Array.isArray,
});

/**
 * The owner is needed to turn the text into a string within the right knowledge base. Missing text
 * gives an empty string.
 */
const textOf = (text: RichText | null | undefined, { owner }: ZibObject) =>
  RichTextStore.toString(text ?? [], { knowledgeBaseId: owner }).trim();
/** A column or a property alone doesn't say what is asked: "comer · English". */
function frontOf({ cardType }: Card, zib: ZibObject): readonly QuestionPart[] {
  // For a backward card no subject is put in front of the question. An empty or missing subject
  // leaves the question as it is, without a stray " · ".
  const { question } = askedFaceOf({ cardType, q: zib }, { withPrivateLines: true });
  const subject = cardType === BACKWARD_CARD_TYPE ? undefined : subjectOf(zib);
  return subject?.length ? [{ kind: "text", text: [...plainLine(subject), " · "] }, ...question] : question;
}

const reviewsOf = (card: Card) => countGradedRepetitions(card).filtered;
/**
 * Counts over the whole history, including practices from before a reset.
 */
const lapsesOf = (card: Card) => card.history.filter(({ score }) => score === RepetitionScore.AGAIN).length;

/**
 * Built anew on each call, so headings follow the current language and widths follow the phone
 * mode of that moment.
 */
export function cardTableColumns(): readonly CardTableColumn[] {
  // It has room for a question and its answer.
  const { isPhone } = Env.mobile.mode;
  return [
    {
      key: "front_of_the_card",
      heading: translate("Front of the Card"),
      width: isPhone ? 140 : 170,
      grows: 5,
      isRequired: true,
      isShownAtFirst: true,
      // Sorts by the same text the cell shows, subject included. The pieces of all parts are
      // joined before they become a string.
      sortsBy: (card, zib) =>
        textOf(
          frontOf(card, zib).flatMap(({ text }) => text),
          zib,
        ),
      render: ({ card, zib, isOneLine }) => (
        <QuestionCell
          parts={frontOf(card, zib)}
          isOneLine={isOneLine}
          className="font-medium text-md zq-clr-content-primary"
        />
      ),
    },
    {
      key: "back_of_the_card",
      heading: translate("Back of the Card"),
      width: isPhone ? 110 : 140,
      grows: 4,
      isShownAtFirst: true,
      render: ({ card, zib, isOneLine }) => (
        <AnswerCell text={answerOf(card, zib)} isOneLine={isOneLine} className="text-md zq-clr-content-secondary" />
      ),
    },
    {
      key: "ancestors",
      heading: translate("Ancestors"),
      width: 120,
      grows: 2,
      // Each ancestor is read with its own owner. Those without text are dropped, so no two
      // separators stand side by side.
      render: ({ zib }) =>
        contextOf(zib)
          .map((each) => textOf(each.key, each))
          .filter(Boolean)
          .join(" › "),
    },
    {
      key: "due",
      heading: translate("Due"),
      width: 84,
      isShownAtFirst: !isPhone,
      sortsBy: "due",
      // A late card is told apart by colour; the words come from dueWords in both cases.
      render({ card, zib }) {
        const { text, isLate } = dueWords(card, zib);
        return isLate ? <span className="zq-clr-content-danger">{text}</span> : text;
      },
    },
    {
      key: "card_type",
      heading: translate("Card Type"),
      width: 82,
      isShownAtFirst: "wide",
      sortsBy: ({ cardType }, zib) => cardTypeName(cardType, zib),
      render: ({ card, zib }) => cardTypeName(card.cardType, zib),
    },
    {
      key: "priority",
      heading: translate("Priority"),
      width: 128,
      isShownAtFirst: !isPhone,
      sortsBy: "priority",
      render: ({ priority }) => priorityName(priority),
    },
    {
      key: "created_on",
      heading: translate("Created On"),
      width: 104,
      sortsBy: "createdOn",
      render: ({ card }) => momentFromToday(card.createdAt),
    },
    {
      key: "last_practiced",
      heading: translate("Last Practiced"),
      width: 112,
      sortsBy: "lastPracticed",
      // The empty text for a card without a practice is replaced by "Never".
      render: ({ card }) => momentFromToday(card.lastRepetitionTime) || translate("Never"),
    },
    {
      key: "interval",
      heading: translate("Interval"),
      width: 88,
      sortsBy: "interval",
      // The interval is the time from the last practice to the next one, whether or not that is
      // past: practised on day 3 and due on day 10 gives seven days. Without a practice there is
      // nothing to measure from, and the cell stays empty.
      render: ({ card }) =>
        card.lastRepetitionTime ? formatIntervalDuration(card.nextTime - card.lastRepetitionTime) : "",
    },
    {
      key: "wrong_in_row",
      heading: translate("Wrong in Row"),
      width: 104,
      isNumber: true,
      // Cards that have no such count are sorted as 0, the same as they are shown.
      sortsBy: (card) => card.timesWrongInRow ?? 0,
      render: ({ card }) => card.timesWrongInRow ?? 0,
    },
    {
      key: "ease",
      heading: translate("Ease"),
      width: 64,
      isNumber: true,
      render: ({ card, zib }) => <EaseCell card={card} zib={zib} />,
    },
    {
      key: "lapses",
      heading: translate("Lapses"),
      width: 72,
      isNumber: true,
      sortsBy: lapsesOf,
      render: ({ card }) => lapsesOf(card),
    },
    {
      key: "tag",
      heading: translate("Tag"),
      width: 96,
      grows: 1,
      render: ({ zib }) => <Tags zib={zib} />,
    },
    {
      key: "reviews",
      heading: translate("Reviews"),
      width: 72,
      isShownAtFirst: "wide",
      isNumber: true,
      sortsBy: reviewsOf,
      render: ({ card }) => reviewsOf(card),
    },
  ];
}

/**
 * Pixels for the box in front, and below for the menu behind. Both go into the template and into
 * the minimum width, which have to agree.
 */
const BOX = 36;
const MENU = 28;

/** Room for a box before the columns and for a menu behind them. */
export function gridOf(columns: readonly CardTableColumn[]): { columns: string; minWidth: number } {
  // A growing column gets its width as a minimum and a share of the free room: width 170 and grows
  // 5 give "minmax(170px, 5fr)". Others are fixed, such as "84px". With just these two columns the
  // minimum width is 36 + 28 + 170 + 84 = 318. The order of the columns is kept, so cells have to
  // be drawn in the same order.
  const widths = columns.map(({ width, grows }) => (grows ? `minmax(${width}px, ${grows}fr)` : `${width}px`));
  return {
    columns: [`${BOX}px`, ...widths, `${MENU}px`].join(" "),
    minWidth: columns.reduce((sum, { width }) => sum + width, BOX + MENU),
  };
}

export function isColumnShown(
  { key, isRequired, isShownAtFirst }: CardTableColumn,
  chosen: readonly string[],
  isNarrow: boolean,
): boolean {
  // "wide" depends on the pane; any other value is taken as yes or no, and a missing one as no.
  const isUsual = isShownAtFirst === "wide" ? !isNarrow : !!isShownAtFirst;
  // As soon as one key is chosen, the choice replaces the usual set entirely and the width of the
  // pane no longer matters. With "tag" alone chosen, the tag column and the required front column
  // appear, and "due" doesn't.
  return !!isRequired || (chosen.length > 0 ? chosen.includes(key) : isUsual);
}

function Tags({ zib }: { zib: ZibObject }): ReactNode {
  // Powerups are type parents too, but aren't listed as tags. They are removed before the commas
  // are placed, so the list doesn't begin with one.
  const tags = zib.typeParentZibAsyncReactive().filter((tag) => !tag.isPowerup());
  return tags.map((tag, index) => (
    <span key={tag._id}>
      {index > 0 && ", "}
      <button type="button" className="underline" onClick={() => tag.goToZibInSidebarOrFallbackToPopup()}>
        {textOf(tag.key, tag)}
      </button>
    </span>
  ));
}
