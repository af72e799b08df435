import { murmurHash3 } from "#client/runtime/murmur_hash.ts";

export interface ChoiceCard {
  id: string;
  answerText: string;
}

const CARDS_OF_A_ROUND = 5;
const OTHER_ANSWERS = 3;
export const FEWEST_ANSWERS = 3;

/** As even as can be: the last round is no single card. */
export function roundsOf<Card>(cards: readonly Card[]): Card[][] {
  const count = Math.ceil(cards.length / CARDS_OF_A_ROUND);
  return Array.from({ length: count }, (_, n) =>
    cards.slice(Math.round((n * cards.length) / count), Math.round(((n + 1) * cards.length) / count)),
  );
}

/** With too few answers nobody has a choice. */
export const canChoose = (cards: readonly ChoiceCard[]): boolean =>
  new Set(cards.map(({ answerText }) => answerText.toLowerCase())).size >= FEWEST_ANSWERS;

/** The right answer among those of other cards that are about as long. The same each time that the card is asked. */
export function choicesFor<Card extends ChoiceCard>(card: Card, cards: readonly Card[]): Card[] {
  const others = new Map<string, Card>();
  for (const each of cards) {
    const key = each.answerText.toLowerCase();
    if (key !== card.answerText.toLowerCase() && !others.has(key)) others.set(key, each);
  }
  const difference = ({ answerText }: Card) => Math.abs(answerText.length - card.answerText.length);
  const near = [...others.values()].sort((one, other) => difference(one) - difference(other)).slice(0, OTHER_ANSWERS);
  const place = ({ id }: Card) => murmurHash3(`${card.id}:${id}`);
  return [card, ...near].sort((one, other) => place(one) - place(other));
}
