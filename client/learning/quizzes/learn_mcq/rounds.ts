import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";

export interface ChoiceCard {
  id: string;
  answerText: string;
}

const CARDS_OF_A_ROUND = 5;
const OTHER_ANSWERS = 3;
const FEWEST_ANSWERS = 3;

/** As even as can be: the last round is no single card. */
export function roundsOf<Card>(cards: readonly Card[]): Card[][] {
  const count = Math.ceil(cards.length / CARDS_OF_A_ROUND);
  return Array.from({ length: count }, (_, n) =>
    cards.slice(Math.round((n * cards.length) / count), Math.round(((n + 1) * cards.length) / count)),
  );
}

export interface PlaceInRounds<Card> {
  round: number;
  /** Those of the round that were not yet right. */
  left: readonly Card[];
}

/** For the next visit. */
export const placeToText = ({ left, round }: PlaceInRounds<{ id: string }>): string =>
  [round, ...left.map(({ id }) => id)].join(" ");

/** The beginning where nothing was kept, or the rounds are others by now. */
export function placeFromText<Card extends { id: string }>(
  text: string,
  rounds: readonly (readonly Card[])[],
): PlaceInRounds<Card> {
  const [round, ...ids] = text.split(" ");
  const cards = text ? rounds[Number(round)] : undefined;
  const left = ids.flatMap((id) => cards?.find((card) => card.id === id) ?? []);
  return cards && left.length === ids.length ? { round: Number(round), left } : { round: 0, left: rounds[0]! };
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
