/*
 * Draws a branch of notes as nested lines, one of which is asked. ClusterLine calls itself for the
 * lines below it, and lineIn decides for each what text, look and lines it gets. The order of
 * `cluster.cards` drives this: cards before the asked one lend their line a look by their score,
 * and those after it keep their answers covered. The asked line also gets its slots and its answer
 * area. ClusterTable uses ClusterLine, AskedAnswer and lookOfAnswered for its cells.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import { isConcealedZib } from "#client/editor/note_views/note_texts.ts";
import { listItemPositions } from "#client/model/zib/list_items.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { getQueueContentMode } from "../../display_mode.ts";
import type { CardCluster } from "../../queue_items.ts";
import { answerLinesOf } from "../card/answer_lines.ts";
import { hiddenAncestorOf } from "../card/card_hierarchy.ts";
import { plainLine } from "../card/card_text.ts";
import { clusterLine, isAskedForItself, isDrawnInCluster } from "../card/cluster_text.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { Row } from "./answer_lines_view.tsx";
import { Answer } from "./card_answer.tsx";
import { CardText } from "./card_text_view.tsx";
import { ExtraSlots } from "./extra_slots.tsx";
import { HiddenCloze } from "./fill_in_the_blank.tsx";
import { TypedAnswerResult } from "./typed_answer_result.tsx";

interface ClusterLinesProps {
  /** The one that is asked now. */
  card: SpacedRepetitionBase;
  /**
   * Its cards have to be in the order in which they are asked, and `card` has to be one of them.
   */
  cluster: CardCluster;
}

/** A whole branch of which one line is asked. What comes later is covered, the rest stands there with its answers. */
export function ClusterLines(props: ClusterLinesProps): ReactElement {
  return (
    <div className="queue-cluster mt-3">
      <ClusterLine {...props} zib={props.cluster.root} />
    </div>
  );
}

/** With those below it. */
export function ClusterLine({ card, cluster, zib }: ClusterLinesProps & { zib: ZibObject }): ReactElement {
  const { below, hasBlank, isAsked, look, text } = useReactive(
    () => lineIn(cluster, card, zib),
    [card, cluster, zib],
    "clusterLine",
  );
  // Lines without a blank stop at `hasBlank` and do not read the card, so a reveal does not redraw
  // them.
  const isRevealed = useReactive(() => hasBlank && card.revealedAnswer, [card, hasBlank], "isClusterLineRevealed");
  const element = useRef<HTMLDivElement>(null);
  // Depends on `isAsked` alone: neither the reveal nor a second card of the same line scrolls
  // again.
  useEffect(() => {
    if (isAsked) element.current!.scrollIntoView({ block: "nearest" });
  }, [isAsked]);
  // Counted over the lines that are drawn. A covered answer is still among them, so the numbers of
  // a list do not shift when it is uncovered.
  const positions = listItemPositions(below);
  return (
    <>
      <div
        ref={element}
        data-being-tested={isAsked || undefined}
        className={isAsked ? "queue-cluster-asked" : undefined}
      >
        <CardText zib={zib} text={text} revealed={isRevealed} className={look} />
        {isAsked && <MoreOfAskedLine card={card} isRevealed={isRevealed} />}
      </div>
      {below.length > 0 && (
        <ul className={zib === cluster.root ? undefined : "ms-0.5"}>
          {below.map((line) => (
            <li key={line._id}>
              <Row zib={line} position={positions.get(line._id)}>
                {isCoveredAnswer(cluster, card, zib, line) ? (
                  <div className="queue-text">
                    <HiddenCloze />
                  </div>
                ) : (
                  <ClusterLine card={card} cluster={cluster} zib={line} />
                )}
              </Row>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/** Reactive. */
function lineIn(cluster: CardCluster, card: SpacedRepetitionBase, zib: ZibObject) {
  const current = zib.reactOnUpdates() ?? zib;
  const { item } = card;
  const isAsked = item.q._id === zib._id;
  // Such a line shows its name and nothing below it, since its content is asked elsewhere. The
  // root is exempt: otherwise the cluster would shrink to a single name.
  if (zib !== cluster.root && isAskedForItself(current)) {
    return { hasBlank: false, isAsked, look: "", text: plainLine(current.key), below: [] };
  }
  // Concealed lines are drawn just below a line that is concealed itself. The answer lines of the
  // asked card are left out because AskedAnswer draws them, and they would stand there twice.
  const isShown = (line: ZibObject) =>
    isDrawnInCluster(line) && (!isConcealedZib(line) || isConcealedZib(zib)) && !(isAsked && isAnswerOf(card, line));
  const below = zib.childrenZibAsyncReactive().flatMap((child) => child.reactOnUpdates() ?? []);
  // The question may be a line further down whose card asks for the name of this one. The name
  // then becomes an answer part, covered until the reveal, and the value is left out.
  const isAskedFromBelow = hiddenAncestorOf(item)?._id === zib._id;
  // The asked type is passed on for the line of the card, but not if the blank is in a line above
  // it: then the question has to be readable in full.
  const text = isAskedFromBelow
    ? [{ kind: "answer" as const, text: plainLine(current.key) }]
    : clusterLine(current, {
        ...(isAsked && !hiddenAncestorOf(item) && { asked: item.cardType, step: card.testedType }),
        later: laterTypesOf(cluster, card, zib),
        isAnswerBelow: answerLinesOf(zib).length > 0,
      });
  const look = lookOfAnswered(cluster, card, zib);
  // A line has a blank either as the question or as the hidden line above it, and both uncover
  // with the same card.
  return { hasBlank: isAsked || isAskedFromBelow, isAsked, look, text, below: below.filter(isShown) };
}

/**
 * With the cards a, b, c and b asked the place is 1: a lies before it and c after it. The
 * comparison goes by `cardId`, so the item of the card need not be the same object as the one in
 * the cluster.
 */
const placeOf = ({ cards }: CardCluster, { item }: SpacedRepetitionBase) =>
  cards.findIndex(({ cardId }) => cardId === item.cardId);

/** What the rest of the slide asks of that note. */
function laterTypesOf(cluster: CardCluster, card: SpacedRepetitionBase, zib: ZibObject): string[] {
  const later = cluster.cards.slice(placeOf(cluster, card) + 1).filter(({ q }) => q._id === zib._id);
  // Spares the lookup of card types for lines that nothing later asks for.
  if (later.length === 0) return [];
  // One that is taken out of practice is not asked any more.
  const practised = cardTypesInZib(zib.refind() ?? zib, { ignorePausing: true });
  return later.flatMap(({ cardType }) => (practised.includes(cardType) ? cardType : []));
}

/** What was not known stands out among the lines that were asked before. */
export function lookOfAnswered(cluster: CardCluster, card: SpacedRepetitionBase, zib: ZibObject): string {
  const before = cluster.cards.slice(0, placeOf(cluster, card)).filter(({ q }) => q._id === zib._id);
  // A card without a stored score gives undefined here, which matches neither of the two looks.
  const scores = before.map(({ cardId }) => cluster.scores.get(cardId));
  // The worse score wins: a line with one HARD and one AGAIN among its cards is "is-forgotten".
  if (scores.includes(RepetitionScore.AGAIN)) return "is-forgotten";
  return scores.includes(RepetitionScore.HARD) ? "is-hard" : "";
}

/** The lines that it asks for have looks of their own. */
const isAnswerOf = (card: SpacedRepetitionBase, line: ZibObject): boolean =>
  (card instanceof OutlineQueueCard || card instanceof MultipleChoiceCard) && line.getIsCardItem();

/**
 * True for an answer line while a forward card of its parent is still to come. The row stays in
 * its place with a cover, so the number of answers can be seen but not their text.
 */
function isCoveredAnswer(cluster: CardCluster, card: SpacedRepetitionBase, zib: ZibObject, line: ZibObject): boolean {
  return line.getIsCardItem() && laterTypesOf(cluster, card, zib).includes(FORWARD_CARD_TYPE);
}

interface AskedAnswerProps {
  card: SpacedRepetitionBase;
  isRevealed: boolean;
}

/**
 * The slots for the back wait for the reveal, as they may tell the answer.
 */
function MoreOfAskedLine({ card, isRevealed }: AskedAnswerProps): ReactElement {
  const { q } = card.item;
  return (
    <>
      <ExtraSlots zib={q} side="front" />
      <AskedAnswer card={card} isRevealed={isRevealed} />
      {isRevealed && <ExtraSlots zib={q} side="back" />}
    </>
  );
}

/** The lines or options that it asks for, and what the user has typed. */
export function AskedAnswer({ card, isRevealed }: AskedAnswerProps): ReactElement {
  const isRedesigned = useReactive(() => getQueueContentMode() === "beautiful", [], "askedInCluster");
  // The face is given without question and answer: the text of the line, with its blank, has
  // already been drawn by ClusterLine or by the table cell.
  return (
    <div aria-live="polite">
      <Answer card={card} face={{ question: [] }} isRevealed={isRevealed} isRedesigned={isRedesigned} />
      <TypedAnswerResult card={card} />
    </div>
  );
}
