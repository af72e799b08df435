import type { CardItem } from "../../queue_items.ts";
import { AddToFrontCardProvider } from "./add_to_front.ts";
import { BuriedCardProvider, type BuryRules } from "./buried.ts";
import type { CardProvider } from "./card_provider.ts";
import { ClustererCardProvider } from "./clusterer.ts";
import { GradingButtonsChoiceCardProvider, SignUpCardProvider } from "./injected_slides.ts";
import { MoveToEndCardProvider } from "./move_to_end.ts";
import { WithholdingCardProvider } from "./withholding.ts";

/** A link whose rule is not given is left out. */
export interface ChainRules {
  /** Where the cards wait, and in which order. */
  leaf: CardProvider;
  bury?: BuryRules;
  /** Private, while the user does not want private notes on screen. */
  isHiddenAsPrivate?(item: CardItem): boolean;
  /** It needs the network, and there is none. */
  isUnreachable?(item: CardItem): boolean;
  isTimeToAskForGradingButtons?(): boolean;
  isWithoutAccount?(): boolean;
}

export interface ProviderChain {
  /** The first link: it serves every pop and peek. */
  head: AddToFrontCardProvider;
  moveToEnd: MoveToEndCardProvider;
  withholding: readonly WithholdingCardProvider[];
  buried?: BuriedCardProvider;
  clusterer?: ClustererCardProvider;
}

export function buildProviderChain(rules: ChainRules): ProviderChain {
  const { bury, isHiddenAsPrivate, isTimeToAskForGradingButtons, isUnreachable, isWithoutAccount, leaf } = rules;
  const moveToEnd = new MoveToEndCardProvider(leaf);
  const withholding: WithholdingCardProvider[] = [];
  const last = () => withholding.at(-1) ?? moveToEnd;
  if (isUnreachable) withholding.push(new WithholdingCardProvider("offline", "OfflineCards", last(), isUnreachable));
  if (isHiddenAsPrivate) {
    withholding.push(new WithholdingCardProvider("private", "PrivateCards", last(), isHiddenAsPrivate));
  }
  const buried = bury && new BuriedCardProvider(last(), bury);
  if (buried) withholding.push(buried);
  let cards: CardProvider = last();
  if (isTimeToAskForGradingButtons) cards = new GradingButtonsChoiceCardProvider(cards, isTimeToAskForGradingButtons);
  if (isWithoutAccount) cards = new SignUpCardProvider(cards, isWithoutAccount);
  const clusterer = leaf instanceof ClustererCardProvider ? leaf : undefined;
  return { head: new AddToFrontCardProvider(cards), moveToEnd, withholding, buried, clusterer };
}
