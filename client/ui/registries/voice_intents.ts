import { KeyedRegistry, useKeyedRegistration } from "./keyed_registry.ts";

/** Something that the application does itself when somebody says it, in place of the tutor. */
export interface VoiceIntent {
  id: string;
  /** For the model, so that it leaves that alone. */
  description: string;
  examples: readonly string[];
  /** Whether these words mean it. */
  textMatch(utterance: string): boolean;
  /** The summary tells the model what has happened. */
  run(): { summary: string };
}

const intents = new KeyedRegistry<readonly VoiceIntent[]>();

/** In a view component: for as long as it is shown. Two views with one key do not replace each other's. */
export function useVoiceIntents(key: string, own: readonly VoiceIntent[], isEnabled = true): void {
  useKeyedRegistration(intents, key, own, isEnabled);
}

/** All of them, in the order in which their views came. */
export const getRegisteredVoiceIntents = (): VoiceIntent[] => intents.values();
