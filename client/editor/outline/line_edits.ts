import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import type { CopiedLine } from "../clipboard/copied_lines.ts";
import { namesIn } from "../clipboard/unsettled_text.ts";
import { linearEditorTextToRichText } from "../line/conversion.ts";
import { isTextItem, isWithoutText, type LinearItem } from "../line/items.ts";
import { lineTextOf, richTextOfLine } from "../line/line_text.ts";
import type { LineText } from "../line/needs.ts";
import { sliceItems } from "../line/points.ts";
import {
  columnsAround,
  EditorNodeType,
  type EditorTreeNode,
  isNodeWithin,
  placeBelow,
  placeOf,
} from "./editor_tree_node.ts";
import { ManyLines } from "./many_lines.ts";
import type { OutlineParts } from "./outline_parts.ts";
import { lengthOfText } from "./text_length.ts";

export interface InsertOptions {
  text?: LineText;
  /** The line whose kind (to-do, list item) the new one takes over. */
  like?: EditorTreeNode;
  isCardItem?: boolean;
  /** What else belongs to the same step for undo. */
  alongWith?: () => Promise<unknown>;
}

/** Making lines, splitting and joining them. On screen when a function returns, written when its promise resolves. */
export class LineEdits {
  constructor(private readonly parts: OutlineParts) {}

  insertLine(parent: EditorTreeNode, index: number, name: string, options: InsertOptions = {}): EditorTreeNode {
    const { notes, tree, writes } = this.parts;
    const { text = { key: [] }, like, isCardItem, alongWith } = options;
    const zibId = notes.draft(text, { like: like?.zibId, asChild: like === parent, isCardItem });
    const node = tree.makeNode(zibId, EditorNodeType.ZIB, parent);
    tree.insert([node], parent, index);
    const place = placeOf(node);
    void writes.add(name, () => Promise.all([alongWith?.(), notes.create(zibId, place)]));
    return node;
  }

  /** A place to write at the beginning or the end of the outline: the line that stands there, if it is an empty one. */
  openLineAtEdge(edge: "first" | "last"): EditorTreeNode {
    const { focus, tree } = this.parts;
    const { root } = tree;
    const there = root.childrenNodes.at(edge === "first" ? 0 : -1);
    const index = edge === "first" ? 0 : root.childrenNodes.length;
    const name = edge === "first" ? "insertZibAtBeginning" : "insertZibAtEnd";
    const isUsable = there?.nodeType === EditorNodeType.ZIB && this.isEmpty(there);
    const line = isUsable ? there : this.insertLine(root, index, name);
    focus.focusOn(line, 0);
    return line;
  }

  /**
   * Many lines, with those below them, as one step. The first ones are there at once. `replaced` is an empty line that they
   * come in place of. Answers those beside each other.
   */
  insertLines(
    parent: EditorTreeNode,
    index: number,
    lines: readonly CopiedLine[],
    replaced?: EditorTreeNode,
  ): readonly EditorTreeNode[] {
    const { notes, writes } = this.parts;
    const insertion = new ManyLines(this.parts, parent, index, lines);
    const nodes = insertion.showNext();
    const names = namesIn(lines);
    const find = names.length > 0 ? () => notes.findNamed(names) : undefined;
    const write = async () => {
      await insertion.write();
      if (replaced) await notes.remove([replaced.zibId], replaced.portalId);
    };
    void writes.add("pasteLines", write, find);
    return nodes;
  }

  /**
   * Enter: the old line keeps what stands before the caret, with everything that hangs on it. The rest goes into a new line
   * directly below on the screen. At the very start of a text the new line comes above, and the caret stays with the text.
   */
  splitLine({ split = true } = {}): void {
    const { focus, texts, tree } = this.parts;
    const line = focus.caretLine;
    if (!line) return;
    texts.endTyping();
    const { node, items, start, end, length } = line;
    const isTitle = node === tree.root;
    if (split && isRightBehindDelimiter(items, start)) {
      this.answerBelow(node, items, end);
      return;
    }
    const before = linearEditorTextToRichText(split ? sliceItems(items, 0, start) : items);
    const after = linearEditorTextToRichText(split ? sliceItems(items, end, Number.POSITIVE_INFINITY) : []);
    if (before.length === 0 && after.length > 0 && !isTitle) {
      this.insertLine(node.parentNode!, node.nodePositionAmongstSiblings, "pressEnter", { like: node });
      focus.focusOn(node, 0);
      return;
    }
    if (isTitle && after.length === 0) {
      this.openLineAtEdge("first");
      return;
    }
    const waiting = after.length === 0 ? this.waitingAnswer(node) : undefined;
    if (waiting) {
      focus.focusOn(waiting, 0);
      return;
    }
    if (split && start < length) texts.edit(node.zibId, before);
    const isAsChild = isTitle || node.childrenNodes.length > 0;
    const parent = isAsChild ? node : node.parentNode!;
    const index = isAsChild ? 0 : node.nodePositionAmongstSiblings + 1;
    const created = this.insertLine(parent, index, "pressEnter", {
      text: lineTextOf(after),
      like: isTitle ? undefined : node,
      alongWith: () => texts.flush(node.zibId),
    });
    focus.focusOn(created, 0);
  }

  /**
   * Backspace at the start of a line (-1) or Delete at its end (1). An empty line goes, and the other one stays as it is;
   * of two with text the lower one goes into the upper one, with what hangs on it.
   */
  mergeWithNeighbour(node: EditorTreeNode, offset: 1 | -1): boolean {
    const { focus, tree, texts } = this.parts;
    const neighbour = tree.nodesAsList[node.row + offset];
    if (!neighbour || node === tree.root) return false;
    texts.endTyping();
    const [upper, lower] = offset < 0 ? [neighbour, node] : [node, neighbour];
    const isEmpty = (line: EditorTreeNode) => this.isEmpty(line);
    if (isEmpty(node) && offset < 0) {
      this.removeLines([node]);
      return true;
    }
    const isSameContext =
      neighbour.portalId === node.portalId &&
      neighbour.nodeType === EditorNodeType.ZIB &&
      columnsAround(neighbour) === columnsAround(node);
    if (upper === tree.root || !isSameContext) return false;
    if (isEmpty(lower)) {
      this.removeLines([lower], { keepFocus: true });
    } else if (isEmpty(upper)) {
      focus.focusOn(lower, 0);
      this.removeLines([upper], { keepFocus: true });
    } else {
      const joint = lengthOfText(texts.richTextOf(upper.zibId));
      this.join(upper, lower);
      focus.focusOn(upper, joint);
    }
    return true;
  }

  /** A card delimiter was typed into the line. */
  markAsCard(node: EditorTreeNode, delimiter: string): void {
    const { notes, texts, writes } = this.parts;
    void writes.add("markAsCard", async () => {
      await texts.flush(node.zibId);
      await notes.markAsCard(node.zibId, delimiter);
    });
  }

  /** Enter right behind the delimiter of a card: the answer goes on in a line below, and takes what stands behind the caret. */
  private answerBelow(node: EditorTreeNode, items: readonly LinearItem[], caret: number): void {
    const { focus, texts, writes } = this.parts;
    const answer = linearEditorTextToRichText(sliceItems(items, caret, Number.POSITIVE_INFINITY));
    const waiting = this.waitingAnswer(node);
    texts.edit(node.zibId, texts.textOf(node.zibId).key);
    const alongWith = () => texts.flush(node.zibId);
    if (waiting) {
      if (answer.length > 0) texts.edit(waiting.zibId, answer);
      void writes.add("pressEnter", () => Promise.all([alongWith(), texts.flush(waiting.zibId)]));
    }
    const options = { text: lineTextOf(answer), isCardItem: true, alongWith };
    focus.focusOn(waiting ?? this.insertLine(node, 0, "pressEnter", options), 0);
  }

  /** The empty line in which the user goes on with an answer. */
  private waitingAnswer({ childrenNodes: [first] }: EditorTreeNode): EditorTreeNode | undefined {
    return first && this.isEmptyAnswer(first) ? first : undefined;
  }

  isEmptyAnswer(node: EditorTreeNode): boolean {
    return this.isEmpty(node) && this.parts.notes.look(node.zibId, node.portalId).isCardItem === true;
  }

  /** Siblings with everything below them. The caret goes to the end of the line above. */
  removeLines(nodes: readonly EditorTreeNode[], { keepFocus = false } = {}): void {
    const { focus, notes, sync, tree, writes } = this.parts;
    const [first] = nodes;
    if (!first?.parentNode) return;
    const above = focus.nextLine(first, -1);
    const { portalId } = first;
    const ids = nodes.map((node) => node.zibId);
    const { parentNode } = first;
    const isWholeColumn =
      parentNode.nodeType === EditorNodeType.COLUMN && nodes.length === parentNode.childrenNodes.length;
    const written = writes.add("removeZibs", () =>
      isWholeColumn ? notes.removeColumn(parentNode.zibId) : notes.remove(ids, portalId),
    );
    if (!keepFocus && above) focus.focusOn(above);
    tree.remove(nodes);
    // The user may be asked first, and may keep them.
    void written.then(() => sync.recheckPlaces(ids));
  }

  /** No text, typed or stored, and nothing below it. */
  isEmpty(node: EditorTreeNode): boolean {
    const { notes, texts } = this.parts;
    const hasText = !texts.isEmpty(node.zibId);
    return !hasText && node.childrenNodes.length === 0 && notes.isEmptyApartFromText(node.zibId);
  }

  private join(upper: EditorTreeNode, lower: EditorTreeNode): void {
    const { notes, sync, texts, tree, writes } = this.parts;
    const children = lower.childrenNodes;
    const index = isNodeWithin(lower, upper) ? lower.nodePositionAmongstSiblings : upper.childrenNodes.length;
    texts.edit(upper.zibId, joinTexts(texts.richTextOf(upper.zibId), texts.textOf(lower.zibId)));
    const place = placeBelow(upper, index);
    const isHidden = notes.look(upper.zibId, upper.portalId).isCollapsed && children.length > 0;
    tree.patch(() => {
      tree.remove([lower]);
      tree.insert(children, upper, index);
    });
    const childIds = children.map((child) => child.zibId);
    const written = writes.add("mergeOnBackspace", async () => {
      await texts.flush(upper.zibId);
      await notes.move(childIds, lower, place);
      if (isHidden) await notes.setCollapsed([upper.zibId], upper.portalId, false);
      await notes.merge(lower.zibId, upper.zibId);
    });
    // Another window may have put one below the other meanwhile: then both stay.
    void written.then(() => sync.recheckPlaces([lower.zibId, ...childIds]));
  }
}

function isRightBehindDelimiter(items: readonly LinearItem[], caret: number): boolean {
  return (
    sliceItems(items, 0, caret).findLast((item) => !isTextItem(item) || !isWithoutText(item))?.i ===
    RichTextElementKind.CARD_DELIMITER
  );
}

/** A line has one delimiter, so behind one the second text loses its own. */
function joinTexts(first: RichText, { key, value }: LineText): RichText {
  if (!value) return [...first, ...key];
  return lineTextOf(first).value ? [...first, ...key, " ", ...value] : [...first, ...richTextOfLine({ key, value })];
}
