/** What a package holds, whichever of its forms it has. Times and ids are Anki's own. */

/** A failure that the person can do something about. */
export class AnkiImportError extends Error {
  constructor(readonly userMessage: string) {
    super(userMessage);
    this.name = "AnkiImportError";
  }
}

export interface AnkiDeck {
  id: string;
  /** The names of the decks around it and its own, joined by "::". */
  name: string;
  cardCount: number;
  options?: AnkiDeckOptions;
}

/** Steps in minutes, intervals in days. What a package doesn't say is 0 or empty. */
export interface AnkiDeckOptions {
  name: string;
  learnSteps: number[];
  relearnSteps: number[];
  graduatingIntervalGood: number;
  graduatingIntervalEasy: number;
  initialEase: number;
  easyMultiplier: number;
  lapseMultiplier: number;
  intervalMultiplier: number;
  maximumReviewInterval: number;
  desiredRetention: number;
  /** The newest list of weights that it has. */
  fsrsParams: number[];
}

export interface AnkiNoteType {
  id: string;
  name: string;
  isClozeModel: boolean;
  fieldNames: string[];
  /** Those that only number the notes, or say how often a word is used: they are no answers. */
  countingFields?: string[];
  /** In the order of the cards. */
  templateData: { front: string; back: string }[];
}

/** Notes without tags are listed under the empty name. */
export interface AnkiTag {
  name: string;
  noteCount: number;
  cardCount: number;
}

export interface AnkiNote {
  id: number;
  guid: string;
  noteTypeId: string;
  tags: string[];
  fieldValues: string[];
  cards: AnkiCard[];
}

export interface AnkiCard {
  id: number;
  deckId: string;
  /** Which template, or which cloze less one. */
  ord: number;
  isSuspended: boolean;
  /** Nothing for a card that is new. */
  dueTime?: number;
  /** In days. */
  interval: number;
  reviews: AnkiReview[];
}

export interface AnkiReview {
  time: number;
  /** 1 to 4: Again, Hard, Good, Easy. */
  ease: number;
  responseTime: number;
  isCram: boolean;
}

/** How many cards stand in one deck and have the same tags. So the dialog can count what is chosen. */
export interface CardGroup {
  deckId: string;
  /** Of their notes. */
  tags: string[];
  cardCount: number;
  /** Those that were practised. */
  withHistory: number;
}

export interface AnkiPackageSummary {
  decks: AnkiDeck[];
  tags: AnkiTag[];
  noteTypes: AnkiNoteType[];
  groups: CardGroup[];
  noteCount: number;
  /** The cards are scheduled by FSRS. */
  usesFsrs: boolean;
}
