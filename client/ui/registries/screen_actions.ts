import { KeyedRegistry, useKeyedRegistration } from "./keyed_registry.ts";

/** What the tutor of a study session can do on a screen in place of the student. */
export interface ScreenAction {
  id: string;
  /** For the model, as all texts here. */
  label: string;
  /** What its text says, or the only texts that it knows. Without it it takes none. */
  input?: string | readonly string[];
  run(input: string): void;
}

export interface ScreenWithActions {
  title: string;
  /** What is chosen there now. */
  details: string;
  actions: readonly ScreenAction[];
}

const screens = new KeyedRegistry<ScreenWithActions>();

export const useStudySessionScreenActions = (id: string, screen: ScreenWithActions): void =>
  useKeyedRegistration(screens, id, screen);

export const screensWithActions = (): readonly ScreenWithActions[] => screens.values();
