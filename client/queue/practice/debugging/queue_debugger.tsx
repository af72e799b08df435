/*
 * Draws a panel about the queue of the last open practice: how many cards are done, how many are
 * held back, the cluster of the current card and the cards to come. The counts and items are read
 * from the queue's controller and its chain of providers. The same table of cards serves for the
 * queue and for the cards of a cluster, and each of its rows loads its own note, cluster parent
 * and intervals. These arrive later than the row, so their cells can be empty at first.
 */
import { type ReactElement, useState } from "react";
import { previewAnswers } from "#client/cards/answer_cards.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { type CardItem, isCardItem, type QueueItem } from "../../queue_items.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import { openPractices } from "../open_practices.ts";
import type { ClustererCardProvider, SourceCluster } from "../providers/clusterer.ts";

/**
 * How many cards are asked for ahead. The current one comes on top of them in the table.
 */
const SHOWN_CARDS = 50;

/** What the queue on screen holds, and what comes next. For people who look into how it chooses. */
export function QueueDebugger(): ReactElement | null {
  // The last entry is the one looked at. With no practice open there is none, and the panel draws
  // nothing.
  const queue = useReactive(() => openPractices.get().at(-1)?.queue, [], "openPractice");
  return queue ? <OpenQueueDebugger queue={queue} /> : null;
}

function OpenQueueDebugger({ queue }: { queue: QueueController }): ReactElement {
  const { count, current, items } = useReactive(
    () => {
      const { currentCard } = queue;
      // The current card goes first, because the table is introduced with the words that its first
      // row is the current card.
      const items = [currentCard, ...queue.chain.head.peekNextCards(SHOWN_CARDS)];
      // The queue also holds items that are not cards. Those have neither a card id nor a cluster,
      // so the panel says None and leaves the cluster out.
      const current = isCardItem(currentCard) ? currentCard : undefined;
      return { count: queue.numDone.get(), current, items: items.filter((item) => item !== undefined) };
    },
    [queue],
    "queueDebugger",
  );
  const { buried, clusterer, withholding } = queue.chain;
  // Undefined without a current card as well as without a clusterer in the chain.
  const cluster = current && clusterer?.sourceClusterOf(current);
  // Pairs of a label and a number. A provider that is absent from the chain gives undefined, and
  // its pair is filtered out below, while a 0 stays visible. The buried cards have a label of
  // their own here, so their link is skipped among the withholding ones, or it would be listed
  // twice.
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
      <p>
        {translate("Card ID")}: <code>{current?.cardId ?? translate("None")}</code>
      </p>
      {cluster && (
        <>
          <h3 className="font-semibold">{translate("Current Cluster")}</h3>
          <ClusterRow cluster={cluster} item={current} clusterer={clusterer} />
        </>
      )}
      <h3 className="font-semibold">{translate("Next Cards ({{count, number}})", { count: items.length - 1 })}</h3>
      <p className="text-sm zq-clr-content-tertiary">{translate("First row is the current card")}</p>
      <QueueDebugCardTable items={items} clusterer={clusterer} />
    </div>
  );
}

interface ClusterRowProps {
  cluster: SourceCluster;
  /** One of its cards. */
  item: CardItem;
  /**
   * Handed on to the table of its cards, which looks up the source cluster of each with it.
   */
  clusterer?: ClustererCardProvider;
}

/** A press on its header shows the cards. */
function ClusterRow({ cluster, clusterer, item }: ClusterRowProps): ReactElement {
  // Stays as it is when the next card brings another cluster, since the element has no key. It is
  // lost once a card without a cluster comes between.
  const [isOpen, setIsOpen] = useState(false);
  // The same test as in ClusterParent, which falls back to the note of the item when there is no
  // id.
  const kind = cluster.id === undefined ? "extra" : "c";
  const headers = [
    translate("Cluster Parent"),
    translate("Type"),
    translate("Cluster Type"),
    translate("How this Cluster was Chosen"),
  ];
  return (
    <>
      <Table>
        <Table.Header>
          <Table.Row>
            {headers.map((name) => (
              <Table.HeaderCell key={name} noPadding>
                <button
                  type="button"
                  aria-expanded={isOpen}
                  className="w-full px-3 py-2.5 text-start"
                  onClick={() => setIsOpen(!isOpen)}
                >
                  {name}
                </button>
              </Table.HeaderCell>
            ))}
          </Table.Row>
        </Table.Header>
        <Table.Body>
          <Table.Row>
            <Table.Cell>
              <ClusterParent cluster={cluster} item={item} />
            </Table.Cell>
            <Table.Cell>{kind}</Table.Cell>
            <Table.Cell>{kind}</Table.Cell>
            <Table.Cell>{cluster.how}</Table.Cell>
          </Table.Row>
        </Table.Body>
      </Table>
      {isOpen && <QueueDebugCardTable items={cluster.cards} clusterer={clusterer} hideIndex />}
    </>
  );
}

/** What its cards are about. One that is related to no other stands for itself. */
function ClusterParent({ cluster: { id }, item }: Pick<ClusterRowProps, "cluster" | "item">): ReactElement | null {
  const { q } = item;
  // Both ways give a list, so that one line below can take its first entry. The id is a number id,
  // looked up among the notes of the owner of the asked note.
  const found = useAsync(
    async () => (id === undefined ? [q] : getZibCollection(q.owner).findManyFromNumberIdsAsync([id])),
    [id, q],
  );
  // Empty while the note is being looked up, and also when it is not found.
  return found?.[0] ? <NoteLink zib={found[0]} /> : null;
}

function NoteLink({ zib }: { zib: ZibObject }): ReactElement {
  // Reactive, so that the button follows a change of the name while the panel is open.
  const name = useReactive(() => zib.getKeyAsStringAsyncReactive(), [zib], "debuggedNote");
  return (
    <button
      type="button"
      className="max-w-[200px] truncate zq-clr-content-accent"
      onClick={() => void zib.goToZibInPopup()}
    >
      {name}
    </button>
  );
}

interface CardTableProps {
  items: readonly QueueItem[];
  /**
   * Without it the column for the source cluster stays empty.
   */
  clusterer?: ClustererCardProvider;
  /**
   * Leaves out the heading and the cell together, so that the columns still line up. The cards of
   * a cluster use it, as their index there says nothing about their place in the queue.
   */
  hideIndex?: boolean;
}

function QueueDebugCardTable({ clusterer, hideIndex, items }: CardTableProps): ReactElement {
  // Six headings, or five without the index. CardCells fills the last four in this order, so a new
  // column has to be added in both places. An item that is not a card fills only the index and its
  // type.
  const headers = [
    ...(hideIndex ? [] : [translate("Item Index")]),
    translate("Item Type"),
    translate("Reference"),
    translate("Source Cluster"),
    translate("Rating Intervals"),
    translate("Back Mode Rating Intervals"),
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
            {!hideIndex && <Table.Cell>{i}</Table.Cell>}
            <Table.Cell>{isCardItem(item) ? item.cardType : item.QueueType}</Table.Cell>
            {isCardItem(item) && <CardCells item={item} cluster={clusterer?.sourceClusterOf(item)} />}
          </Table.Row>
        ))}
      </Table.Body>
    </Table>
  );
}

function CardCells({ cluster, item }: { cluster?: SourceCluster; item: CardItem }): ReactElement {
  // Looked up again, so that the intervals start from the card as it is now. If nothing is found,
  // the one that the item holds is used.
  const card = useReactive(() => item.card.refind() ?? item.card, [item], "debuggedCard");
  const intervals = useAsync(async () => {
    // Works out the interval of each possible answer, either on top of the last one or, with
    // replaceLast, in its stead.
    const intervalsWith = async (replaceLast: boolean) => {
      // A failure becomes an empty object and so an empty cell. Left alone, it would make
      // Promise.all reject and take the other column with it.
      const previews = await previewAnswers({ card, q: item.q }, { replaceLast }).catch(() => ({}));
      return Object.values<{ interval: string }>(previews).map(({ interval }) => interval);
    };
    // The order counts: the first list goes under Rating Intervals, the second under Back Mode
    // Rating Intervals.
    return Promise.all([intervalsWith(false), intervalsWith(true)]);
  }, [card, item]);
  return (
    <>
      <Table.Cell>
        <NoteLink zib={item.q} />
      </Table.Cell>
      <Table.Cell>{cluster && <ClusterParent cluster={cluster} item={item} />}</Table.Cell>
      <Table.Cell>{intervals?.[0].join(", ")}</Table.Cell>
      <Table.Cell>{intervals?.[1].join(", ")}</Table.Cell>
    </>
  );
}
