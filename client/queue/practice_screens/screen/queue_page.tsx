/*
 * Chooses what a visit to the practice page mounts, and when that is a new session. QueuePage
 * fills in the knowledge base, makes a key from the props that define the session, and passes them
 * on directly, through SubQueue or through FilteredQueue. All three ways end in QueueMain, which
 * keeps the props it was mounted with, so only another key brings other cards.
 */
import { type ReactElement, useEffect, useState } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { getFilteredCardIds } from "../../filtered_queue.ts";
import { examProgress } from "../../needs.ts";
import { QueueMain, type QueueMainProps } from "./queue_main.tsx";

export interface QueuePageProps extends Omit<QueueMainProps, "knowledgeBaseId"> {
  /**
   * Without it the current knowledge base is used and followed: when that changes, the key changes
   * too and a new session begins.
   */
  knowledgeBaseId?: string;
  /** Practises the cards that were chosen elsewhere and left for this page. */
  filtered?: boolean;
}

/** Everything that is due, one deck, or a chosen list. */
export function QueuePage({ filtered, knowledgeBaseId, ...given }: QueuePageProps): ReactElement {
  const owner = useReactive(() => knowledgeBaseId ?? currentKnowledgeBaseId(), [knowledgeBaseId], "owner");
  const props = { ...given, knowledgeBaseId: owner };
  // Visit stays out of the key. It reaches the mounted QueueMain as a prop and lets the same
  // session go on.
  const { subQueueId, visit: _, ...identity } = props;
  // Without a sub queue this gives, for example, [null,{"knowledgeBaseId":"a"}]. Functions within
  // the props leave no trace in it, so a new callback alone does not restart practice.
  const key = JSON.stringify([subQueueId, identity]);
  if (subQueueId) return <SubQueue key={key} {...props} subQueueId={subQueueId} />;
  // Each visit may bring other cards.
  return filtered ? <FilteredQueue key={key + props.visit} {...props} /> : <QueueMain key={key} {...props} />;
}

function FilteredQueue(props: QueueMainProps): ReactElement {
  // Read once on mount, so the list stays the same during a session. The next visit changes the
  // key and reads it again.
  const [cardIds] = useState(getFilteredCardIds);
  return <QueueMain {...props} cardIds={cardIds} />;
}

function SubQueue(props: QueueMainProps & { subQueueId: string }): ReactElement {
  const { knowledgeBaseId, subQueueId } = props;
  const zibs = getZibCollection(knowledgeBaseId);
  // Becomes true when the lookup has ended, also if it found nothing. Whether the folder is there
  // is for the reactive read below to say.
  const isLookedUp = useAsync(() => zibs.findOneAsync(subQueueId).then(() => true), [subQueueId, zibs]);
  const exists = useReactive(() => !!zibs.findOne(subQueueId), [subQueueId, zibs], "subQueueZib");
  useEffect(() => examProgress().checkIfBehindOnExams(), []);
  // Asked before the lookup, so a folder that is already at hand shows at once. Only an ended
  // lookup without a folder leads to the message; until then the page stays blank.
  if (exists) return <QueueMain {...props} />;
  if (!isLookedUp) return <div className="h-full zq-clr-background-secondary" />;
  return (
    <EmptyState
      className="pt-[20vh]!"
      title={translate("This folder does not exist.")}
      action={<Button onClick={() => pages().open("Notes", {})}>{translate("Return to notes table")}</Button>}
    />
  );
}
