/*
 * Draws one row of the card table and the menu of actions on its card. The row is given the number
 * of a card, reads the card and then its note reactively, and lets the columns turn both into
 * cells. Until they are there it stands with empty cells and an empty menu. The selection belongs
 * to the table: a click reports the number through `onSelect`, and the outcome comes back as
 * `isSelected`.
 */
import { type MouseEvent, memo, type ReactElement } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { cardTypesInZibThatShouldExist } from "#client/cards/card_set/card_types.ts";
import { isConcealedZib } from "#client/editor/note_views/note_texts.ts";
import { getTinyGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import type { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { tagChooser } from "../../needs.ts";
import type { CardTableColumn, ReadCard } from "./card_columns.tsx";

interface CardRowProps {
  knowledgeBaseId: string;
  /** By number. */
  cardNumber: number;
  columns: readonly CardTableColumn[];
  isOneLine: boolean;
  isSelected: boolean;
  /**
   * With `toRange` the cards from the last one clicked up to this one are added; without it this
   * one is toggled.
   */
  onSelect(cardNumber: number, toRange: boolean): void;
}

/**
 * Hidden by opacity alone, so the controls keep their place and can still get the focus, which
 * then shows them.
 */
const whenInUse = "opacity-0 group-focus-within:opacity-100 group-hover:opacity-100";

/** Its card and note are read when it comes into view. */
export const CardRow = memo(function CardRow(props: CardRowProps): ReactElement {
  const { cardNumber, columns, isOneLine, isSelected, knowledgeBaseId, onSelect } = props;
  const shown = useReactive(
    () => {
      const card = Cards(knowledgeBaseId).findOneFromNumberIdAsyncReactive(cardNumber);
      const zib = card && getZibCollection(knowledgeBaseId).findOneAsyncReactive(card.zibId)?.reactOnUpdates();
      // Card and note count only together. With one of them missing the row still stands and can
      // be selected, since that takes no more than its number.
      if (!card || !zib) return undefined;
      // Statuses are looked up by the number of the note. A note without a number, or without an
      // entry there, counts as 0.
      const priority = (getTinyGraph(knowledgeBaseId).getAllDeckStatuses()[zib[X_NUMBER_ID] ?? 0] ??
        0) as DeckActiveStatus;
      const row: ReadCard = { card, zib, priority, isOneLine };
      const isPrivate = isConcealedZib(zib);
      // For a concealed note the columns that grow aren't even rendered, and the first cell says
      // "Private" below. The other columns still show their values.
      const cells = columns.map((column) => (isPrivate && column.grows ? "" : column.render(row)));
      return { card, zib, cells, isPrivate, isEnabled: zib.isCardTypeEnabledAndZibEnabled(card.cardType) };
    },
    [cardNumber, columns, isOneLine, knowledgeBaseId],
    "CardRow",
  );
  // A click on a control belongs to that control, and one that ends the marking of text chooses no
  // row. That is why the row stops the default of a mouse press with shift: the browser would mark
  // text up to there, and the click would be ignored here.
  const select = (event: MouseEvent) => {
    const isOnControl = (event.target as Element).closest("button, a, label");
    if (!isOnControl && !getSelection()?.toString()) onSelect(cardNumber, event.shiftKey);
  };
  // Runs in the capture phase, before the checkbox hears of the click. With shift the click has to
  // end here, or the card would be toggled as well as the range added. Without shift it passes on
  // to the checkbox.
  const selectRange = (event: MouseEvent) => {
    if (!event.shiftKey) return;
    event.preventDefault();
    event.stopPropagation();
    onSelect(cardNumber, true);
  };
  const options = () => (shown ? rowMenu(shown) : []);
  return (
    <tr
      aria-selected={isSelected}
      data-test="Card Row"
      className={`group grid border-b py-[11px] text-sm leading-5 [grid-template-columns:var(--card-columns)] ${isSelected ? "zq-clr-background-accent" : "hover:zq-clr-background-secondary"}`}
      onClick={select}
      onDoubleClick={() => shown && void shown.zib.goToZib()}
      onContextMenu={(event) => showContextMenu(event, options())}
      onMouseDown={(event) => event.shiftKey && event.preventDefault()}
    >
      <td
        className={`flex h-5 items-center justify-center ${isSelected ? "" : whenInUse}`}
        onClickCapture={selectRange}
      >
        <Checkbox aria-label={translate("Select")} checked={isSelected} onChange={() => onSelect(cardNumber, false)} />
      </td>
      {columns.map((column, index) => (
        <td
          key={column.key}
          className={`min-w-0 pe-4 zq-clr-content-secondary ${shown?.isEnabled === false ? "opacity-65" : ""} ${column.isNumber ? "text-end tabular-nums" : ""} ${isOneLine ? "truncate" : "break-words"}`}
        >
          {shown?.cells[index]}
          {shown?.isPrivate && index === 0 && translate("Private")}
        </td>
      ))}
      <td className={`-my-0.5 h-5 ${whenInUse}`}>
        <Menu options={options} placement="bottom-end">
          <IconButton size="small" icon={SidebarMoreIcon} label={translate("More")} />
        </Menu>
      </td>
    </tr>
  );
});

/** What can be done with one card. */
function rowMenu({ card, zib }: Pick<ReadCard, "card" | "zib">): MenuEntry[] {
  const isEnabled = zib.isCardTypeEnabledAndZibEnabled(card.cardType);
  const canBeEnabled = cardTypesInZibThatShouldExist(zib).includes(card.cardType);
  return [
    {
      label: translate("Enable Card"),
      isSelected: isEnabled,
      isSwitch: true,
      disabled: !canBeEnabled,
      runActionIfDisabled: true,
      // Runs for a disabled entry too, so that a press tells why the card can't be switched
      // instead of doing nothing.
      action() {
        if (canBeEnabled) void zib.setEnableCardType(card.cardType, !isEnabled);
        else toast.info(whyNotNeeded(card.cardType, zib.getAllCardIdsIgnorePauseAndEditLater().length));
      },
    },
    "divider",
    { label: translate("Add a tag…"), action: () => tagChooser().showSetTagPopup([zib._id]) },
    { label: translate("Show in its document"), action: () => void zib.goToZib() },
    { label: translate("Information"), action: () => zib.viewZibMetadata() },
  ];
}

/**
 * `f` and `b` are the two directions of a note; any other type is taken for a cloze card. Only the
 * text for those uses `cardCount`.
 */
function whyNotNeeded(cardType: string, cardCount: number): string {
  if (cardType === "f" || cardType === "b") {
    return translate(
      "This bullet no longer has a back-side, so its {{cardName}} card is no longer needed. Other cloze cards from this bullet will still be enabled.",
      { cardName: cardType === "f" ? translate("Forward") : translate("Backward") },
    );
  }
  return translate(
    "This card is no longer needed. It's for a cloze that used to exist on this bullet, but doesn't any more. The other {{cardCount, number}} cards for this bullet are still present.",
    { cardCount },
  );
}
