/** What is practised, and how. Without a deck or a list of cards, everything that is due. */
export interface QueueProps {
  knowledgeBaseId: string;
  /** Any note with what belongs to it. */
  subQueueId?: string;
  cardIds?: readonly string[];
  /** The exam that they are learnt for. */
  examId?: string;
  /** Also what is not due. */
  subQueueAllMode?: boolean;
  /** In the order of the notes. */
  showInOrder?: boolean;
  /** There is nothing to practise, and nothing has come after a second look. */
  onNoCardsToStart?(): void;
  /** Answers change nothing. */
  noSRS?: boolean;
  /** It stands in a document, which the user reads or writes: no pauses, and no keys before a click on it. */
  embedded?: {
    /** Somebody else's: the notes stay as they are. */
    readOnly: boolean;
    /** Also what is not due, in the same place. */
    practiseAll(): void;
  };
  /** Somebody has shared the notes. They are in memory alone, and the account keeps how well the reader knows the cards. */
  article?: { id: string; title: string };
}

/** The notes can't be changed here. */
export const isReadOnlyQueue = ({ article, embedded }: QueueProps): boolean => !!article || !!embedded?.readOnly;

export const isGlobalQueue = ({ cardIds, subQueueId }: QueueProps): boolean => !subQueueId && !cardIds;
