import type { ReactElement } from "react";
import { previewAnswers } from "#client/cards/answer_cards.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { type CardItem, isCardItem, type QueueItem } from "../../queue_items.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import { openPractices } from "../open_practices.ts";

const SHOWN_CARDS = 50;

/** What the queue on screen holds, and what comes next. For people who look into how it chooses. */
export function QueueDebugger(): ReactElement | null {
  const queue = useReactive(() => openPractices.get().at(-1)?.queue, [], "openPractice");
  return queue ? <OpenQueueDebugger queue={queue} /> : null;
}

function OpenQueueDebugger({ queue }: { queue: QueueController }): ReactElement {
  const { count, items } = useReactive(
    () => {
      const items = [queue.currentCard, ...queue.chain.head.peekNextCards(SHOWN_CARDS)];
      return { count: queue.numDone.get(), items: items.filter((item) => item !== undefined) };
    },
    [queue],
    "queueDebugger",
  );
  const { buried, clusterer, withholding } = queue.chain;
  const held = [
    [translate("Buried cards"), buried?.withheldCards.length],
    [translate("cards (total)"), clusterer?.numRemainingCards()],
    ...withholding.filter((link) => link !== buried).map(({ name, withheldCards }) => [name, withheldCards.length]),
  ];
  return (
    <div className="flex min-w-[200px] flex-col gap-3 overflow-auto p-4 text-ui">
      <h2 className="font-semibold text-base">{translate("Queue Debugger")}</h2>
      <p>{translate("Cards Practiced: {{count, number}}", { count })}</p>
      <dl className="grid w-max grid-cols-[auto_auto] gap-x-4">
        {held
          .filter(([, number]) => number !== undefined)
          .map(([name, number]) => (
            <div key={name} className="contents">
              <dt className="zq-clr-content-tertiary">{name}</dt>
              <dd>{number}</dd>
            </div>
          ))}
      </dl>
      <Button className="self-start" onClick={() => console.log("Current queue card", queue.currentCard)}>
        {translate("Log card")}
      </Button>
      <h3 className="font-semibold">{translate("Next Cards ({{count, number}})", { count: items.length - 1 })}</h3>
      <p className="text-sm zq-clr-content-tertiary">{translate("First row is the current card")}</p>
      <QueueDebugCardTable items={items} />
    </div>
  );
}

function QueueDebugCardTable({ items }: { items: readonly QueueItem[] }): ReactElement {
  const headers = [
    translate("Item Index"),
    translate("Item Type"),
    translate("Reference"),
    translate("Rating Intervals"),
  ];
  return (
    <Table>
      <Table.Header>
        <Table.Row>
          {headers.map((name) => (
            <Table.HeaderCell key={name}>{name}</Table.HeaderCell>
          ))}
        </Table.Row>
      </Table.Header>
      <Table.Body>
        {items.map((item, i) => (
          <Table.Row key={isCardItem(item) ? item.cardId : item.QueueType}>
            <Table.Cell>{i}</Table.Cell>
            <Table.Cell>{isCardItem(item) ? item.cardType : item.QueueType}</Table.Cell>
            {isCardItem(item) && <CardCells item={item} />}
          </Table.Row>
        ))}
      </Table.Body>
    </Table>
  );
}

function CardCells({ item }: { item: CardItem }): ReactElement {
  const { card, name } = useReactive(
    () => ({ card: item.card.refind() ?? item.card, name: item.q.getKeyAsStringAsyncReactive() }),
    [item],
    "debuggedCard",
  );
  const intervals = useAsync(async () => {
    const previews = await previewAnswers({ card, q: item.q }).catch(() => ({}));
    return Object.values<{ interval: string }>(previews).map(({ interval }) => interval);
  }, [card, item]);
  return (
    <>
      <Table.Cell>
        <button
          type="button"
          className="max-w-[200px] truncate zq-clr-content-accent"
          onClick={() => void item.q.goToZibInPopup()}
        >
          {name}
        </button>
      </Table.Cell>
      <Table.Cell>{intervals?.join(", ")}</Table.Cell>
    </>
  );
}
