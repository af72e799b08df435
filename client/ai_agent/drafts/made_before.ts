import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { derivedId } from "#client/storage/ids/document_id.ts";
import type { AgentCard } from "./agent_card.ts";

/*
 * An application can end between the writing of a card and the mark that it is saved. So what a press makes has ids that were chosen
 * with the card: the next press finds it there, and makes nothing a second time. All of a write is kept, or nothing.
 */

async function chosenIds({ newZibId }: AgentCard, count: number): Promise<string[]> {
  if (!newZibId) return [];
  const others = Array.from({ length: count - 1 }, (_, i) => derivedId(`${newZibId} ${i + 1}`));
  return [newZibId, ...(await Promise.all(others))];
}

export async function madeBefore(card: AgentCard, count = 1): Promise<ZibObject[]> {
  return getZibCollection(card.knowledgeBaseId).findManyAsync(await chosenIds(card, count));
}

/** For what a press makes now. None when something of an earlier press went to the trash, which keeps its ids. */
export async function idsForNew(card: AgentCard, count = 1): Promise<string[]> {
  const ids = await chosenIds(card, count);
  const collection = getZibCollection(card.knowledgeBaseId);
  const wereRemoved = await Promise.all(ids.map((id) => collection.wasRemoved(id)));
  return wereRemoved.includes(true) ? [] : ids;
}
