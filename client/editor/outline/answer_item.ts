/*
 * Gathers what surrounds one item of a card: the parent line's id and text as the question, and
 * the texts of the sibling items. Texts are trimmed and come without media, and a note that is
 * hidden as private gives an empty string.
 */
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import type { AnswerItem } from "../line/needs.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";
import type { EditorTreeNode } from "./tree/editor_tree_node.ts";

/** Nothing for a line that is no item of an answer. */
export function answerItemAt(
  node: EditorTreeNode,
  { notes, texts }: HierarchyEditorTreeController,
): AnswerItem | undefined {
  const { parentNode: card } = node;
  const isItem = ({ portalId, zibId }: EditorTreeNode) => notes.look(zibId, portalId).isCardItem === true;
  if (!card || !isItem(node)) return undefined;
  const { knowledgeBaseId } = notes;
  const hidesZib = hidesPrivate(knowledgeBaseId);
  const textOf = ({ zibId }: EditorTreeNode) =>
    hidesZib(zibId) ? "" : toStringWithoutMedia(texts.textOf(zibId).key, { knowledgeBaseId, hidesZib }).trim();
  const others = card.childrenNodes.filter((other) => other !== node && isItem(other));
  // Only an empty key drops a sibling. One with a key stays, even if textOf then returns an empty
  // string for it.
  const written = others.filter(({ zibId }) => texts.textOf(zibId).key.length > 0);
  return { cardId: card.zibId, question: textOf(card), others: written.map(textOf) };
}
