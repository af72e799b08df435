import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";

/** A piece of what the user looks at, for the model of the tutor chat. */
export interface AIAgentContext {
  type: string;
  /** As the model reads it. Ids of notes stand in it as `idTag` writes them. */
  text: string;
  /** The document that it shows. */
  documentId?: string;
  /** For the user, where that says more than the type: what is on a card. */
  title?: string;
  isFolder?: boolean;
  isHandwritten?: boolean;
}

type Capture = () => AIAgentContext | null | Promise<AIAgentContext | null>;
const providersById = new ReactiveMap<string, { capture: Capture; priority: number }>("agentContexts");

/** One that does not answer must not hold up the message. */
const LONGEST_WAIT_MS = 3000;

/**
 * For views that know what they show. They are asked when a message is sent, so `capture` reads the present state. What stands
 * below a private note is never given. Higher priorities come first.
 */
export function registerAIAgentContextProvider(id: string, capture: Capture, priority: number): void {
  providersById.set(id, { capture, priority });
}

export function unregisterAIAgentContextProvider(id: string): void {
  providersById.delete(id);
}

/** Reactive: others than before mean that the user sees something else. */
export const registeredContextIds = (): readonly string[] => providersById.keys();

export async function captureRegisteredContexts(): Promise<AIAgentContext[]> {
  const providers = providersById
    .entries()
    .sort(([idA, a], [idB, b]) => b.priority - a.priority || idA.localeCompare(idB));
  const captured = await Promise.all(
    providers.map(async ([id, { capture }]) => {
      try {
        return await orAfter(LONGEST_WAIT_MS, capture(), () => null);
      } catch (error) {
        console.error("[AIAgentContext] Failed to capture provider context", id, error);
        return null;
      }
    }),
  );
  return captured.filter((context) => context !== null);
}
