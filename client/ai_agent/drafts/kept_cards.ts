import {
  getIndexedDBKeysWithPrefix,
  getIndexedDBKeyValue,
  removeIndexedDBKeyValue,
  setIndexedDBKeyValue,
} from "#client/storage/local_store/device_key_value_store.ts";
import type { AgentCard } from "./agent_card.ts";

/*
 * Cards stay on this device, with what became of them. The backend never sees them, so a draft that nobody has saved yet would
 * else be gone with the page.
 */

const keyOf = (sessionId: string | undefined, toolCallId: string) => `agentTool:${sessionId}:${toolCallId}`;

/** All windows share it. */
export const lockOfCard = keyOf;

export async function keepCard(sessionId: string | undefined, toolCallId: string, card: AgentCard): Promise<void> {
  await setIndexedDBKeyValue(keyOf(sessionId, toolCallId), card);
}

export function readCard(sessionId: string | undefined, toolCallId: string): Promise<AgentCard | null> {
  return getIndexedDBKeyValue<AgentCard>(keyOf(sessionId, toolCallId));
}

/** By the calls that they answer. */
export async function keptCards(sessionId: string): Promise<ReadonlyMap<string, AgentCard>> {
  const prefix = keyOf(sessionId, "");
  const keys = await getIndexedDBKeysWithPrefix(prefix);
  const cards = new Map<string, AgentCard>();
  for (const key of keys) {
    const card = await getIndexedDBKeyValue<AgentCard>(key);
    if (card) cards.set(key.slice(prefix.length), card);
  }
  return cards;
}

export async function forgetCards(sessionId: string): Promise<void> {
  await Promise.all((await getIndexedDBKeysWithPrefix(keyOf(sessionId, ""))).map(removeIndexedDBKeyValue));
}
