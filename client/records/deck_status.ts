/** How much the user wants to practise a deck now. The texts are stored in the deck's status slot. */
export const DeckStatus = {
  UpcomingExam: "Exam",
  Active: "Active",
  Maintaining: "Maintaining",
  Paused: "Paused",
  /** Never stored: no deck at all. */
  NoPriority: "No Priority",
} as const;
export type DeckStatus = (typeof DeckStatus)[keyof typeof DeckStatus];
