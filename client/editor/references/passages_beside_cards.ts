import { service } from "#libs/shared/service.ts";

/** For references to marked words on a card: who practises reads them in their source, and stays with the card. */
// Filled in client/start/feature_places/card_places.ts
export const passagesBesideCards = service<{
  /** Answers false for other notes. */
  show?(zibId: string): Promise<boolean>;
}>("passagesBesideCards", {});
