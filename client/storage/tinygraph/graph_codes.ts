/**
 * Codes that the graph, its stored snapshots and its queries share. Snapshots hold them: never change or reuse one.
 */

/** What one Zib is to another. Each reverse type reads the links of its forward types from their other end. */
export const LinkType = {
  /** Reverse of `PARENT`, in no order. */
  CHILDREN: 1,
  TAG: 2,
  /** Reverse of `TAG`. */
  TAGGED_WITH_THIS: 3,
  KEY_REFERENCE: 4,
  /** Reverse of `KEY_REFERENCE`. */
  BACK_KEY_REFERENCE: 5,
  /** A reference element in the value. */
  VALUE_REFERENCE: 6,
  /** Reverse of `VALUE_REFERENCE` and `VALUE_TEXT_LINK`. */
  BACK_VALUE_REFERENCE: 7,
  /** A portal's item. Its datum is the number of the item's order key. */
  PORTAL_ITEM: 8,
  /** Reverse of `PORTAL_ITEM`. */
  PORTALS_WITH_THIS: 9,
  /** The sources of a Zib, in order. */
  SOURCE: 10,
  /** Named by the value of any powerup slot, sources included. */
  SLOT_REFERENCE: 11,
  /** How a portal shows a Zib: see `PortalEntry`. */
  PORTAL_ENTRY: 12,
  /** The template item that a Zib was made from. */
  TEMPLATE_SOURCE: 13,
  /** A Zib that was merged into this one. */
  MERGED: 14,
  PARENT: 23,
  /** A formatted text in the value that links to a Zib. */
  VALUE_TEXT_LINK: 35,
} as const;
export type LinkType = (typeof LinkType)[keyof typeof LinkType];

/** The forward link types that a reverse type reads. */
export const forwardLinkTypes: Readonly<Record<number, readonly number[] | undefined>> = {
  [LinkType.CHILDREN]: [LinkType.PARENT],
  [LinkType.TAGGED_WITH_THIS]: [LinkType.TAG],
  [LinkType.BACK_KEY_REFERENCE]: [LinkType.KEY_REFERENCE],
  [LinkType.BACK_VALUE_REFERENCE]: [LinkType.VALUE_REFERENCE, LinkType.VALUE_TEXT_LINK],
  [LinkType.PORTALS_WITH_THIS]: [LinkType.PORTAL_ITEM],
};

/** The datum of a `PORTAL_ENTRY`: whether the Zib is expanded in the portal, and its `PortalHiddenState` there. */
export const PortalEntry = {
  EXPANDED: 1,
  STATE_SHIFT: 1,
} as const;

export const CardFlag = {
  ACTIVE: 1,
  /** No successful answer since the history began or was reset. */
  NEW: 2,
  /** Active, and can be practised offline. */
  WORKS_OFFLINE: 4,
  NOT_YET_LEARNED: 8,
  /** The Zib still makes this card. One that is wanted but not active is paused. */
  WANTED: 16,
} as const;

/** The stored mastery level of a card. Whether it is stale by now depends on the time and is not stored. */
export const masteryLevels = ["", "New", "Acquiring", "Growing", "Solidifying", "Retaining", "Stale", "NotYetLearned"];

/** The status that applies to a Zib through the decks that hold it; a greater one goes before a smaller one. */
export const DeckActiveStatus = {
  NoPriority: 0,
  OnlyInPaused: 1,
  InMaintaining: 2,
  InAnyActive: 3,
  InAnyExam: 4,
} as const;
export type DeckActiveStatus = (typeof DeckActiveStatus)[keyof typeof DeckActiveStatus];
