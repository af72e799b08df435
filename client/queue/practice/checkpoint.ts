import { createContext } from "react";

/** Through it keys and plugins reach the slide on screen. */
export interface CheckpointHandle {
  onContinueLearning(): void;
  onStopLearning(): void;
  /** False while a key that is pressed was meant for what came before. */
  canRunShortcut(): boolean;
  escapeStopsLearning: boolean;
}

export interface CheckpointRef {
  current?: CheckpointHandle;
}

export const CheckpointRefContext = createContext<CheckpointRef>({});
