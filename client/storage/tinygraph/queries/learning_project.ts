import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { Graph } from "../core/graph.ts";
import { ZibMark } from "../core/zib_kinds.ts";
import { CardFlag, LinkType } from "../graph_codes.ts";
import { cardsWhere } from "./cards.ts";
import type { DeckScope } from "./deck_scope.ts";
import { hasMark, hasPowerup, isDocument, isLearningSource } from "./kind_tests.ts";
import { descendantsInOrder, nearestAncestor } from "./tree.ts";

export interface LearningDocument {
  document_number_id: number;
  /** From the project down to the document, without the project. */
  path_number_ids: number[];
  cards: { card_number_id: number; is_learned: boolean }[];
}

/** The documents of a project that hold cards made to be learnt first, with those cards, both as they stand in the notes. */
export function learningProjectDocuments(graph: Graph, project: number, scope: DeckScope): LearningDocument[] {
  const found = cardsWhere(graph, scope, (card) => {
    // Nobody can learn one that rests: a plan with it would never be done.
    if (graph.cards.has(card, CardFlag.NOT_YET_LEARNED)) return graph.cards.isActive(card);
    return hasMark(graph.kind(graph.cards.zib[card]!), ZibMark.NEED_TO_LEARN);
  });
  if (found.length === 0) return [];
  const placeOf = placesInNotes(graph, project);
  found.sort((one, other) => placeOf(one) - placeOf(other) || one - other);
  const cardsByDocument = new Map<number, number[]>();
  for (const card of found) {
    const zib = graph.cards.zib[card]!;
    const document = isDocument(graph.kind(zib))
      ? zib
      : nearestAncestor(graph, zib, (ancestor) => isDocument(graph.kind(ancestor))) || project;
    const cards = cardsByDocument.get(document);
    if (cards) cards.push(card);
    else cardsByDocument.set(document, [card]);
  }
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

/** What lies below the project comes first, then its sources. Cards that belong to it in other ways follow. */
function placesInNotes(graph: Graph, project: number): (card: number) => number {
  const places = new Uint32Array(graph.zibs.last + 1);
  let last = 0;
  for (const root of [project, ...graph.linkedZibs(project, LinkType.SOURCE)])
    for (const zib of [root, ...descendantsInOrder(graph, root)]) places[zib] ||= ++last;
  return (card) => places[graph.cards.zib[card]!] || last + 1;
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
