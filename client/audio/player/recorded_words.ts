/** What was said in one go. */
export interface TranscriptTurn {
  /** Milliseconds since the epoch. */
  unixTimestampOfStartOfTurn: number;
  transcript?: string;
  turn_order?: number;
  end_of_turn?: boolean;
  /** `start` counts milliseconds from the beginning of the recording. */
  words: readonly { start: number; text?: string }[];
}

/** The written words of one file. The steps go from what was said to what is worth reading. */
export interface FileWords {
  outlineWithTimestampsStep1: string;
  outlineWithTimestampsStep2: string;
  outlineWithTimestampsStep3: string;
  paragraphs: string;
  /** What was heard live while there was a connection. The server has not listened to the file yet. */
  isPartial?: boolean;
}

/** Of a recording, in the order of its files. */
export interface RecordedWords {
  files: readonly FileWords[];
  turns: readonly TranscriptTurn[];
}
