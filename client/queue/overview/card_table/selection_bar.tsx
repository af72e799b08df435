/*
 * Offers the actions for selected cards in a floating toolbar: practise them, switch them on or
 * off, or drop the selection. The selection belongs to the caller and arrives as card numbers; the
 * graph answers from those whether each card is enabled. Switching writes first and clears the
 * selection afterwards, whereas practising leaves the selection as it is. Both practice controls
 * end in the same function, which finds a deck, asks the practice gate and opens a queue of string
 * ids.
 */
import { type ReactElement, useMemo } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { getTinyGraph, getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import type { CardTableFilter } from "#client/settings/fast_session.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { ChevronUpIcon, CloseIcon, DisableFlashcardIcon, LayersIcon, SquareCheckIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { practiceGate } from "../../document_practice.ts";
import { practiceAllMenuOptions } from "../../practice_kinds.tsx";
import { disableSelectedCards, enableSelectedCards } from "../../schedules/card_switching.ts";

interface SelectionBarProps {
  knowledgeBaseId: string;
  /** By number. */
  selected: ReadonlySet<number>;
  filter: CardTableFilter;
  clearSelection(): void;
}

/** What can be done with the selected cards. It lies over the table, so that no row moves. */
export function SelectionBar({ knowledgeBaseId, selected, filter, clearSelection }: SelectionBarProps): ReactElement {
  // Depends on the identity of the set, so a new selection has to come as a new Set; one changed
  // in place would leave this array as it was.
  const cards = useMemo(() => [...selected], [selected]);
  const graph = getTinyGraph(knowledgeBaseId);
  // Both tests can be true at once. With one enabled and one disabled card selected, the bar
  // offers Disable as well as Enable, and either is applied to the whole selection.
  const isAnyEnabled = cards.some((card) => graph.isCardEnabled(card));
  const isAnyDisabled = cards.some((card) => !graph.isCardEnabled(card));
  // Enabling and disabling differ only in the function passed in, which must take the knowledge
  // base and the card numbers.
  const change = async (write: typeof disableSelectedCards) => {
    try {
      await write(knowledgeBaseId, cards);
      // Reached only when the write succeeded. After a failure the cards stay selected, so the
      // same action can be tried again.
      clearSelection();
    } catch (error) {
      captureException(error);
      toast.error(translate("The cards could not be changed."));
    }
  };
  const text = translate("{{count, number}} cards", { count: cards.length });
  return (
    <div className="@container pointer-events-none absolute inset-x-0 bottom-6 z-20 flex justify-center">
      <div
        role="toolbar"
        aria-label={translate("Selected cards")}
        className="pointer-events-auto flex flex-wrap items-center justify-center gap-1 whitespace-nowrap rounded-md border p-1.5 ps-3.5 zq-clr-background-elevated [box-shadow:var(--shadow-high)]"
      >
        <span className="pe-2.5 font-medium text-ui">{cards.length === 1 ? translate("1 card") : text}</span>
        <Button
          kind="primary"
          startEnhancer={LayersIcon}
          onClick={() => void practiseCards(knowledgeBaseId, cards, filter).catch(captureException)}
        >
          {translate("Practice")}
        </Button>
        <Menu
          placement="top"
          options={() =>
            [false, true].flatMap((inOrder) =>
              practiceAllMenuOptions({
                inOrder,
                onlySelectedCards: true,
                // The chosen way replaces the default of practiseCards. The menu lists the options
                // without order first, then those in order.
                start: (way) => void practiseCards(knowledgeBaseId, cards, filter, way).catch(captureException),
              }),
            )
          }
        >
          <IconButton icon={ChevronUpIcon} label={translate("Practice in another way")} />
        </Menu>
        {isAnyEnabled && (
          <Button kind="quiet" startEnhancer={DisableFlashcardIcon} onClick={() => change(disableSelectedCards)}>
            {translate("Disable")}
          </Button>
        )}
        {isAnyDisabled && (
          <Button kind="quiet" startEnhancer={SquareCheckIcon} onClick={() => change(enableSelectedCards)}>
            {translate("Enable")}
          </Button>
        )}
        <IconButton icon={CloseIcon} label={translate("Clear selection")} onClick={clearSelection} />
      </div>
    </div>
  );
}

/**
 * Opens a practice queue of exactly these cards. The default way applies only when the last
 * argument is left out altogether, as the main button does: not in order, and recorded.
 */
async function practiseCards(
  knowledgeBaseId: string,
  cards: readonly number[],
  { documents }: CardTableFilter,
  { inOrder, isRecorded } = { inOrder: false, isRecorded: true },
): Promise<void> {
  const first = await Cards(knowledgeBaseId).findOneFromNumberIdAsync(cards[0]);
  // A filter on exactly one document names the deck. With none or several, the note of the first
  // selected card stands for the whole selection.
  const deckId = documents.length === 1 ? documents[0] : first?.zibId;
  const deck = deckId && (await getZibCollection(knowledgeBaseId).findOneAsync(deckId));
  if (!deck) {
    toast.error(translate("No deck found"));
    return;
  }
  // Has to come before the queue is opened, since a refusal ends the attempt here.
  if (!(await practiceGate(deck)).allow) return;
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const ids = await graph.cardIdToNumberIdMapper.getPresentStringIdsAsync(cards, "card table");
  // The queue works with string ids, and numbers that have none are left out. The default way
  // becomes all: true, ordered: false, noSRS: false.
  openFilteredQueue(
    ids.filter((id) => id !== undefined),
    knowledgeBaseId,
    { all: !inOrder, ordered: inOrder, noSRS: !isRecorded },
  );
  void recordUsage("OpenedFilteredQueue");
}
