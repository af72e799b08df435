import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { Graph } from "../core/graph.ts";
import { ZibMark } from "../core/zib_kinds.ts";
import { CardFlag, LinkType } from "../graph_codes.ts";
import { forEachCard } from "./cards.ts";
import type { DeckScope } from "./deck_scope.ts";
import { hasMark, hasPowerup, isDocument, isLearningSource } from "./kind_tests.ts";
import { descendantsInOrder, nearestAncestor } from "./tree.ts";

export interface LearningDocument {
  document_number_id: number;
  /** From the project down to the document, without the project. */
  path_number_ids: number[];
  cards: { card_number_id: number; is_learned: boolean }[];
}

/** The documents of a project that hold cards made to be learnt first, with those cards. */
export function learningProjectDocuments(graph: Graph, project: number, scope: DeckScope): LearningDocument[] {
  const cardsByDocument = new Map<number, number[]>();
  forEachCard(graph, scope, (card) => {
    const zib = graph.cards.zib[card]!;
    const isToLearn = graph.cards.has(card, CardFlag.NOT_YET_LEARNED);
    if (!isToLearn && !hasMark(graph.kind(zib), ZibMark.NEED_TO_LEARN)) return;
    const document = isDocument(graph.kind(zib))
      ? zib
      : nearestAncestor(graph, zib, (ancestor) => isDocument(graph.kind(ancestor))) || project;
    const cards = cardsByDocument.get(document);
    if (cards) cards.push(card);
    else cardsByDocument.set(document, [card]);
  });
  return [...cardsByDocument].map(([document, cards]) => {
    const path = graph.forest.path(document);
    return {
      document_number_id: document,
      path_number_ids: path.slice(path.indexOf(project) + 1),
      cards: cards.map((card) => ({
        card_number_id: card,
        is_learned: !graph.cards.has(card, CardFlag.NOT_YET_LEARNED),
      })),
    };
  });
}

/** Uploaded files and the like among the Zibs, what lies below them, and the sources of both. */
export function learningContentSources(graph: Graph, zibs: readonly number[]): number[] {
  const sources = new Set<number>();
  for (const zib of zibs) {
    for (const each of [zib, ...descendantsInOrder(graph, zib)]) {
      for (const candidate of [each, ...graph.linkedZibs(each, LinkType.SOURCE)])
        if (isLearningSource(graph.kind(candidate))) sources.add(candidate);
    }
  }
  return [...sources];
}

/** The documents that lessons made for the deck: their cards belong to it without lying in it. */
export function lessonCardDocuments(graph: Graph, deck: number): number[] {
  const isLesson = (zib: number) => hasPowerup(graph.kind(zib), BuiltInPowerupCode.InteractiveLearnSectionLesson);
  const sources = [deck, ...graph.linkedZibs(deck, LinkType.SOURCE)];
  return [...new Set(sources.flatMap((zib) => descendantsInOrder(graph, zib).filter(isLesson)))];
}
