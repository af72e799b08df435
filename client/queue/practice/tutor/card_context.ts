/*
 * Describes a card as labelled plain text, with its answer and a flag that says whether that is
 * revealed. Multiple choice cards have a layout of their own that sorts the options into right and
 * wrong; other cards are described from the record that tutorCardOf builds. That record gives the
 * title for both.
 */
import { isShared, sharedName } from "#client/model/zib/shared_text.ts";
import type { AIAgentContext } from "#client/ui/registries/agent_contexts.ts";
import { ancestorsOf, hiddenAncestorOf } from "../card/card_hierarchy.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { tutorCardOf } from "./tutor_card.ts";

/** The card on screen, for the tutor chat. It must know whether the answer is shown, or it would give that away. */
export function contextOfCard(card: SpacedRepetitionBase): AIAgentContext {
  const text = card instanceof MultipleChoiceCard ? textOfChoice(card) : textOfCard(card);
  // The question of a multiple choice card has its options on the lines below, so the first line
  // leaves them out of the title.
  return { type: "card", text, title: tutorCardOf(card).question.split("\n")[0] };
}

function textOfCard(card: SpacedRepetitionBase): string {
  const { question, answer, revealed, zib, studentAnswer } = tutorCardOf(card);
  // The ancestor that the card hides must not appear among the context lines, which carry no note
  // that it is hidden.
  const asked = hiddenAncestorOf(card.item);
  const context = ancestorsOf(zib).filter((line) => line !== asked);
  return [
    ...["CONTEXT:", '"""', ...context.map(sharedName), '"""'],
    ...["FRONT OF CARD:", question, "BACK OF CARD:", answer, "BACK OF CARD REVEALED:", String(revealed), ""],
    ...(studentAnswer ? ["ANSWER OF THE STUDENT:", studentAnswer, ""] : []),
  ].join("\n");
}

function textOfChoice(card: MultipleChoiceCard): string {
  // Options that aren't shared are dropped before sorting, so they show up in neither list.
  const options = card.options.filter(isShared);
  const right = options.filter((option) => card.isCorrect(option));
  const wrong = options.filter((option) => !card.isCorrect(option));
  return [
    ...[`Question: ${sharedName(card.item.q)}`, "BACK OF CARD REVEALED:", String(card.revealedAnswer), ""],
    ...["Right Answers:", ...right.map(sharedName), ""],
    ...["Wrong Answers:", ...wrong.map(sharedName)],
  ].join("\n");
}
