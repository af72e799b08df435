import { length as lengthOfText } from "#client/model/rich_text/positions.ts";
import { equals } from "#client/model/rich_text/tidying.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import { FOOTNOTE } from "../../clipboard/line_kind.ts";
import { namesIn } from "../../clipboard/unsettled_text.ts";
import { withFreeLatexClozes } from "../../formulas/latex_clozes.ts";
import { linearEditorTextToRichText } from "../../line/items/conversion.ts";
import { isTextItem, isWithoutText, type LinearItem } from "../../line/items/items.ts";
import { sliceItems } from "../../line/items/points.ts";
import { lineTextOf, richTextOfLine } from "../../line/line_text.ts";
import type { LineText } from "../../line/needs.ts";
import { lineFormats } from "../notes/notes_port.ts";
import {
  columnsAround,
  EditorNodeType,
  type EditorTreeNode,
  isFound,
  isNodeWithin,
  placeBelow,
  placeOf,
} from "../tree/editor_tree_node.ts";
import { ManyLines } from "./many_lines.ts";
import type { OutlineParts } from "./outline_parts.ts";

export interface InsertOptions {
  text?: LineText;
  /** The line whose kind (to-do, list item) the new one takes over. */
  like?: EditorTreeNode;
  isCardItem?: boolean;
  /** What else belongs to the same step for undo. */
  alongWith?: () => Promise<unknown>;
  /** The line in which its text stood until now. */
  cutFrom?: EditorTreeNode;
  /** A line that had gone into that one, and comes back in this one. */
  former?: JoinedLine;
}

export interface RemoveOptions {
  keepFocus?: boolean;
  reason?: RemoveReason;
  /** They leave the portal and stay at home. */
  onlyHere?: boolean;
}

/** A line that Backspace has written into another one, where Enter may part both again. */
interface JoinedLine {
  zibId: string;
  intoId: string;
  /** What stands of it there. */
  words: RichText;
  /** Of a card in the back of another one: a line has one delimiter, so only words are left of it. */
  card?: LineText;
  /** Notes that named it, and not the other line. Nothing when both couldn't be joined. */
  namedBy: Promise<readonly string[] | undefined>;
}

/** Making lines, splitting and joining them. On screen when a function returns, written when its promise resolves. */
export class LineEdits {
  private readonly joinedLines: JoinedLine[] = [];

  constructor(private readonly parts: OutlineParts) {}

  insertZib(parent: EditorTreeNode, index: number, name: string, options: InsertOptions = {}): EditorTreeNode {
    const { notes, tree, writes } = this.parts;
    const { text = { key: [] }, like, isCardItem, alongWith, cutFrom, former } = options;
    const takesWords = richTextOfLine(text).length > 0;
    const zibId = notes.draft(text, { like: like?.zibId, asChild: like === parent, takesWords, isCardItem });
    const node = tree.makeNode(zibId, EditorNodeType.ZIB, parent);
    tree.insert([node], parent, index);
    const place = placeOf(node);
    const formerCard = former?.card === text ? former.zibId : undefined;
    void writes.add(name, async () => {
      await alongWith?.();
      await notes.create(zibId, place);
      // A former card has sides of its own.
      if (cutFrom) await notes.moveCards(cutFrom.zibId, zibId, !formerCard);
      if (formerCard) await notes.moveCards(formerCard, zibId, true, []);
      const namedBy = await former?.namedBy;
      if (namedBy?.length) await notes.leadReferences(namedBy, former!.intoId, zibId);
    });
    return node;
  }

  /** A place to write at the beginning of the outline: the line that stands there, if it is an empty and plain one. */
  insertZibAtBeginning(): EditorTreeNode {
    return this.openLine(this.parts.tree.root.childrenNodes[0], 0, "insertZibAtBeginning");
  }

  insertZibAtEnd(): EditorTreeNode {
    const lines = this.parts.tree.root.childrenNodes;
    return this.openLine(lines.at(-1), lines.length, "insertZibAtEnd");
  }

  private openLine(there: EditorTreeNode | undefined, index: number, name: string): EditorTreeNode {
    const { focus, notes, tree } = this.parts;
    const look =
      there?.nodeType === EditorNodeType.ZIB && this.isEmpty(there) && notes.look(there.zibId, there.portalId);
    const isPlain = look && !look.isDivider && !look.isDocument && !lineFormats.some((format) => look[format]);
    // There each line that begins with new words is a document.
    const isUsable = isPlain && !notes.isFolder(tree.rootId);
    const line = isUsable ? there! : this.insertZib(tree.root, index, name);
    focus.focusOn(line, 0);
    return line;
  }

  /** Behind the last selected line and all that stands below it. */
  addZibAfterSelectedRange(): void {
    const { focus } = this.parts;
    const last = focus.selectedNodes.at(-1);
    if (!last || last.nodeType === EditorNodeType.COLUMN) return;
    const like = last.nodeType === EditorNodeType.ZIB ? last : undefined;
    focus.focusOn(this.insertZib(last.parentNode!, last.nodePositionAmongstSiblings + 1, "pressEnter", { like }), 0);
  }

  /**
   * Many lines, with those below them, as one step. The first ones are there at once. `replaced` is an empty line that they
   * come in place of, `into` one whose text the first of them is already. The caret goes to the end of the last one, and what
   * is typed meanwhile goes there too. With `keepsCaret` it does so only from the line that makes way. Answers the last one so far.
   */
  insertLines(
    parent: EditorTreeNode,
    index: number,
    lines: readonly CopiedLine[],
    {
      replaced,
      into,
      alongWith,
      keepsCaret = false,
    }: {
      replaced?: EditorTreeNode;
      into?: EditorTreeNode;
      alongWith?: () => Promise<unknown>;
      keepsCaret?: boolean;
    } = {},
  ): EditorTreeNode | undefined {
    const { focus, notes, tree, writes } = this.parts;
    const insertion = new ManyLines(this.parts, parent, index, lines, into);
    const names = namesIn(lines);
    const find = names.length > 0 ? () => notes.findNamed(names) : undefined;
    const write = async () => {
      await alongWith?.();
      await insertion.write();
      if (replaced) await this.removeReplaced(replaced);
    };
    const finish = () => {
      void writes.add("pasteLines", write, find);
      if (!keepsCaret || (replaced && focus.node === replaced)) focus.focusOn(insertion.last ?? into!);
      if (replaced) tree.remove([replaced]);
    };
    insertion.showNext();
    if (insertion.areAllShown) {
      finish();
      return insertion.last ?? into;
    }
    const shown = holdingKeys(() => insertion.showRest().then(finish));
    // Nobody compares the outline with the notes before they hold these lines.
    void writes.addAtOnce("showLines", () => shown);
    return insertion.last;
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
      this.pressedEnterAfterDelimiter(node, items, end);
      return;
    }
    if (split && start === end && !isTitle && isOnlyDelimiter(sliceItems(items, end, Number.POSITIVE_INFINITY))) {
      // The question is there, and the answer comes next.
      focus.focusOn(node, length);
      return;
    }
    const before = linearEditorTextToRichText(split ? sliceItems(items, 0, start) : items);
    const after = linearEditorTextToRichText(split ? sliceItems(items, end, Number.POSITIVE_INFINITY) : []);
    if (before.length === 0 && after.length > 0 && !isTitle) {
      if (end > 0) texts.edit(node.zibId, after);
      const alongWith = texts.writeOfNow(node.zibId);
      this.insertZib(node.parentNode!, node.nodePositionAmongstSiblings, "pressEnter", { like: node, alongWith });
      focus.focusOn(node, 0);
      return;
    }
    if (isTitle && after.length === 0) {
      this.insertZibAtBeginning();
      return;
    }
    const waiting = after.length === 0 ? (this.waitingAnswer(node) ?? this.waitingOption(node)) : undefined;
    if (waiting) {
      focus.focusOn(waiting, 0);
      return;
    }
    const former = this.joinedInto(node, after);
    if (split && start < length) texts.edit(node.zibId, before);
    const isAsChild = this.goesOnBelow(node);
    const parent = isAsChild ? node : node.parentNode!;
    const index = isAsChild ? 0 : node.nodePositionAmongstSiblings + 1;
    const created = this.insertZib(parent, index, "pressEnter", {
      text: former?.card ?? lineTextOf(after),
      like: isTitle ? undefined : node,
      alongWith: texts.writeOfNow(node.zibId),
      cutFrom: node,
      former,
    });
    focus.focusOn(created, 0);
  }

  /** Whether the next line belongs below this one, as it does where others stand there. Footnotes are no part of the text. */
  goesOnBelow(node: EditorTreeNode): boolean {
    return node === this.parts.tree.root || node.childrenNodes.some((child) => !this.isFootnote(child));
  }

  private isFootnote({ zibId, portalId }: EditorTreeNode): boolean {
    return this.parts.notes.look(zibId, portalId).tags?.some(({ name }) => name === FOOTNOTE) === true;
  }

  /** The line before, where only its footnotes stand between. Enter leads past them, so Backspace has to lead back. */
  private lineAboveFootnotes(node: EditorTreeNode): EditorTreeNode | undefined {
    const before = node.parentNode?.childrenNodes[node.nodePositionAmongstSiblings - 1];
    const isLine = before?.nodeType === EditorNodeType.ZIB && before.childrenNodes.length > 0;
    return isLine && !this.goesOnBelow(before) ? before : undefined;
  }

  /** The line of which these words stood until they were joined with this one. */
  private joinedInto({ zibId }: EditorTreeNode, text: RichText): JoinedLine | undefined {
    if (text.length === 0) return undefined;
    return this.joinedLines.findLast(({ intoId, words }) => intoId === zibId && equals(words, text));
  }

  /**
   * Backspace at the start of a line (-1) or Delete at its end (1). An empty line goes, and the other one stays as it is;
   * of two with text the lower one goes into the upper one, with what hangs on it. `ask` removes a line that others refer to.
   */
  mergeWithNeighbour(
    node: EditorTreeNode,
    offset: 1 | -1,
    ask: (line: EditorTreeNode, options?: RemoveOptions) => void,
  ): boolean {
    const { focus, notes, tree, texts } = this.parts;
    const neighbour = this.neighbourOf(node, offset);
    if (!neighbour || node === tree.root) return false;
    texts.endTyping();
    const [upper, lower] = offset < 0 ? [neighbour, node] : [node, neighbour];
    const isEmpty = (line: EditorTreeNode) => this.isEmpty(line);
    const remove = (line: EditorTreeNode, options?: RemoveOptions) =>
      notes.isReferredTo(line.zibId) ? ask(line, options) : this.removeLines([line], options);
    if (isEmpty(node) && offset < 0) {
      remove(node);
      return true;
    }
    const isSameContext =
      neighbour.portalId === node.portalId &&
      neighbour.nodeType === EditorNodeType.ZIB &&
      columnsAround(neighbour) === columnsAround(node);
    if (upper === tree.root || !isSameContext) return offset < 0 && this.backspaceAtBorder(node, neighbour);
    if (isEmpty(lower)) {
      remove(lower, { keepFocus: true });
    } else if (isEmpty(upper)) {
      focus.focusOn(lower, 0);
      remove(upper, { keepFocus: true });
    } else if (this.standsWithLineBefore(lower) && notes.canMerge(lower.zibId, upper.zibId)) {
      this.join(upper, lower);
    } else return offset < 0 && this.backspaceBeforeFormat(node);
    return true;
  }

  /** The row before or behind. Delete passes over the footnotes of a paragraph, as Enter does. */
  private neighbourOf(node: EditorTreeNode, offset: 1 | -1): EditorTreeNode | undefined {
    const { tree } = this.parts;
    const above = offset < 0 ? this.lineAboveFootnotes(node) : undefined;
    let neighbour = above ?? tree.getNodeAtZibIndexOffset(node.zibId, node.portalId, offset);
    while (offset > 0 && neighbour && this.isFootnote(neighbour) && !this.isFootnote(node))
      neighbour = tree.nodesAsList[tree.endRow(neighbour)];
    return neighbour;
  }

  /** Items of a portal may come from several documents, and would leave theirs. */
  private standsWithLineBefore(node: EditorTreeNode): boolean {
    const { notes } = this.parts;
    const { nodePositionAmongstSiblings: index, parentNode, zibId } = node;
    if (isFound(node, notes)) return false;
    const before = parentNode?.nodeType === EditorNodeType.PORTAL ? parentNode.childrenNodes[index - 1] : undefined;
    // A new line will live beside the one before it.
    return !before || notes.isDraft?.(zibId) === true || notes.parentOf(zibId) === notes.parentOf(before.zibId);
  }

  /** A search may list the line for what it is, such as a to-do. */
  private backspaceBeforeFormat(node: EditorTreeNode): boolean {
    return !isFound(node, this.parts.notes) && this.removeFormat(node);
  }

  /** Where no line can be joined: an empty one at the end of the portal above goes, else the line's own format. */
  private backspaceAtBorder(node: EditorTreeNode, above: EditorTreeNode): boolean {
    const isInPortal = above.nodeType === EditorNodeType.ZIB && above.portalId !== node.portalId;
    if (!isInPortal || node.childrenNodes.length === 0 || !this.makesWay(above))
      return this.backspaceBeforeFormat(node);
    this.removeLines([above], { keepFocus: true });
    return true;
  }

  /** Makes plain text of a to-do, a heading and the like, one format at a time. Answers whether it had any. */
  removeFormat({ zibId, portalId }: EditorTreeNode): boolean {
    const { notes, writes } = this.parts;
    const look = notes.look(zibId, portalId);
    const format = lineFormats.find((each) => look[each]);
    // Options are numbered because of what their question is.
    if (!format || (format === "isListItem" && look.isCardItem)) return false;
    void writes.addAtOnce("removeFormat", () => notes.removeFormat([zibId], format));
    return true;
  }

  /** A card delimiter was typed into the line. */
  markAsCard(node: EditorTreeNode, delimiter: string): void {
    const { notes, texts, writes } = this.parts;
    const writeText = texts.writeOfNow(node.zibId);
    void writes.add("markAsCard", async () => {
      // The text makes the cards, and may have its back already.
      await notes.markAsCard(node.zibId, delimiter);
      await writeText();
    });
  }

  /** Enter right behind the delimiter of a card: the answer goes on in a line below, and takes what stands behind the caret. */
  private pressedEnterAfterDelimiter(node: EditorTreeNode, items: readonly LinearItem[], caret: number): void {
    const { focus, notes, sync, texts, writes } = this.parts;
    const answer = linearEditorTextToRichText(sliceItems(items, caret, Number.POSITIVE_INFINITY));
    const waiting = this.waitingAnswer(node);
    const name = "pressedEnterAfterDelimiter";
    const { isCollapsed } = notes.look(node.zibId, node.portalId);
    texts.edit(node.zibId, texts.textOf(node.zibId).key);
    const writeText = texts.writeOfNow(node.zibId);
    const alongWith = async () => {
      if (isCollapsed) await notes.setCollapsed([node.zibId], node.portalId, false);
      await writeText();
    };
    if (waiting) {
      if (answer.length > 0) texts.edit(waiting.zibId, answer);
      const writeAnswer = texts.writeOfNow(waiting.zibId);
      void writes.add(name, async () => {
        await Promise.all([alongWith(), writeAnswer()]);
        await notes.moveCards(node.zibId, waiting.zibId);
      });
    }
    const former = this.joinedInto(node, answer);
    const options = { text: lineTextOf(answer), isCardItem: true, alongWith, cutFrom: node, former };
    focus.focusOn(waiting ?? this.insertZib(node, 0, name, options), 0);
    if (isCollapsed) sync.recheck([node]);
  }

  /** The empty line in which the user goes on with an answer. */
  private waitingAnswer({ childrenNodes: [first] }: EditorTreeNode): EditorTreeNode | undefined {
    return first && this.isEmptyAnswer(first) ? first : undefined;
  }

  /** Behind an option: a new question has an empty one already, which would stay last for ever. */
  private waitingOption(node: EditorTreeNode): EditorTreeNode | undefined {
    const { childrenNodes, nodePositionAmongstSiblings: index, parentNode, portalId, zibId } = node;
    const next = parentNode?.childrenNodes[index + 1];
    const isOption = childrenNodes.length === 0 && this.parts.notes.look(zibId, portalId).isRightOption !== undefined;
    return isOption && next && this.isEmptyAnswer(next) ? next : undefined;
  }

  private isEmptyAnswer(node: EditorTreeNode): boolean {
    return this.isEmpty(node) && this.parts.notes.look(node.zibId, node.portalId).isCardItem === true;
  }

  /**
   * Siblings with everything below them, without a question. The caret goes to the end of the line above, but not into the
   * title, unless an empty line was taken away: what is typed next is meant for the lines.
   */
  removeLines(nodes: readonly EditorTreeNode[], { keepFocus, reason, onlyHere }: RemoveOptions = {}): void {
    const { focus, notes, sync, texts, tree, writes } = this.parts;
    const [first] = nodes;
    // The portals around backlinks are stored nowhere: they would come back.
    if (!first?.parentNode || !notes.exists(first.parentNode.zibId)) return;
    texts.endTyping();
    const above = this.lineAboveFootnotes(first) ?? focus.nextLine(first, -1);
    const { parentNode, portalId } = first;
    const ids = nodes.map((node) => node.zibId);
    const isWholeColumn =
      !onlyHere && parentNode.nodeType === EditorNodeType.COLUMN && nodes.length === parentNode.childrenNodes.length;
    const seemsEmpty = nodes.length === 1 && this.isEmpty(first);
    // Its other lines are out of sight, and no caret gets to it without one.
    const keepsColumn = isWholeColumn && !this.areAllLines(parentNode, ids);
    if (keepsColumn && seemsEmpty) {
      if (!keepFocus && above) focus.focusOn(above);
      return;
    }
    const remove = async () => {
      // Lines may have come below it, from another window or by edits that were still waiting.
      if (seemsEmpty && !notes.isEmptyApartFromText(first.zibId)) return;
      await (onlyHere ? notes.removeFromPortal(ids, portalId) : notes.remove(ids, portalId, reason));
      if (isWholeColumn && !keepsColumn && this.areAllLines(parentNode, ids))
        await notes.removeColumn(parentNode.zibId);
      await this.parts.afterTaking?.();
    };
    // The notes may have refused.
    const recheck = () => sync.recheckPlaces(ids);
    const isBelowTitle = above === tree.root && !seemsEmpty;
    const below = isBelowTitle ? focus.nextLine(tree.nodesAsList[tree.endRow(nodes.at(-1)!) - 1], 1) : undefined;
    if (keepsColumn || (isBelowTitle && !below && !keepFocus && this.areAllLines(tree.root, ids))) {
      tree.patch(() => {
        tree.remove(nodes);
        const alongWith = () => remove().then(recheck);
        const line = this.insertZib(parentNode, 0, "removeZibs", { alongWith });
        if (!keepFocus) focus.focusOn(line, 0);
      });
      return;
    }
    void writes.add("removeZibs", remove).then(recheck);
    if (!keepFocus && below) focus.focusOn(below, 0);
    else if (!keepFocus && above) focus.focusOn(above);
    tree.remove(nodes);
  }

  /** A search may show only some of them. */
  private areAllLines({ zibId }: EditorTreeNode, zibIds: readonly string[]): boolean {
    const { notes } = this.parts;
    const lines = notes.allChildren(zibId);
    const known = new Set(zibIds);
    return notes.exists(zibId) && lines.areAll && lines.zibIds.every((id) => known.has(id));
  }

  /** No text, typed or stored, and nothing below it. */
  isEmpty(node: EditorTreeNode): boolean {
    const { notes, texts } = this.parts;
    const hasText = !texts.isEmpty(node.zibId);
    return !hasText && node.childrenNodes.length === 0 && notes.isEmptyApartFromText(node.zibId);
  }

  /** In the place of an empty line comes what is brought there, unless others refer to it. */
  makesWay(node: EditorTreeNode): boolean {
    return this.isEmpty(node) && !this.parts.notes.isReferredTo(node.zibId);
  }

  /** In a write. Lines may have come below it, from another window or by edits that were still waiting: then it stays. */
  async removeReplaced({ zibId, portalId }: EditorTreeNode): Promise<void> {
    const { notes, sync } = this.parts;
    if (notes.isEmptyApartFromText(zibId)) await notes.remove([zibId], portalId, RemoveReason.EMPTY_ZIB);
    else sync.recheckPlaces([zibId]);
  }

  /** Nothing stands below it, and it is no option. */
  private isOnlyAnswer({ parentNode, zibId }: EditorTreeNode, question: EditorTreeNode): boolean {
    const { notes } = this.parts;
    const { hasOptions, isAnsweredBelow } = notes.look(question.zibId, question.portalId);
    if (parentNode !== question || !isAnsweredBelow || hasOptions) return false;
    const isAnswer = (id: string) => notes.look(id, question.portalId).isCardItem === true;
    const answers = notes.allChildren(question.zibId).zibIds.filter(isAnswer);
    return answers.length === 1 && answers[0] === zibId && notes.allChildren(zibId).zibIds.length === 0;
  }

  private join(upper: EditorTreeNode, lower: EditorTreeNode): void {
    const { focus, notes, sync, texts, tree, writes } = this.parts;
    const children = lower.childrenNodes;
    const index = isNodeWithin(lower, upper) ? lower.nodePositionAmongstSiblings : upper.childrenNodes.length;
    const textBefore = texts.textOf(upper.zibId);
    const { text: added, newIds } = withFreeLatexClozes(texts.textOf(lower.zibId), textBefore);
    // An answer goes on behind the arrow.
    const first = richTextOfLine(this.isOnlyAnswer(lower, upper) ? { ...textBefore, value: [] } : textBefore);
    const joint = lengthOfText(first);
    const text = joinTexts(first, added);
    texts.edit(upper.zibId, text);
    const writeText = texts.writeOfNow(upper.zibId);
    const isHidden = notes.isClosed(upper.zibId, upper.portalId) && children.length > 0;
    const withQuestion = !textBefore.value && !notes.look(upper.zibId, upper.portalId).isAnsweredBelow;
    const place = { ...placeBelow(upper, index), isLast: isHidden, withQuestion };
    const takesAnswers = withQuestion && notes.look(lower.zibId, lower.portalId).isAnsweredBelow;
    const childIds = children.map((child) => child.zibId);
    const written = writes.add("mergeOnBackspace", async () => {
      await writeText();
      await notes.move(childIds, lower, place);
      if (isHidden) await notes.setCollapsed([upper.zibId], upper.portalId, false);
      if (newIds.size > 0) await notes.renameClozes(lower.zibId, added, newIds);
      const namedBy = await notes.merge(lower.zibId, upper.zibId, textBefore, takesAnswers);
      await this.parts.afterTaking?.();
      return namedBy;
    });
    this.joinedLines.push({
      zibId: lower.zibId,
      intoId: upper.zibId,
      words: text.slice(first.length),
      card: added.value && lineTextOf(first).value && added,
      namedBy: written,
    });
    focus.focusOn(upper, joint);
    tree.patch(() => {
      tree.remove([lower]);
      tree.insert(children, upper, index);
    });
    // Another window may have put one below the other meanwhile: then both stay.
    void written.then(() => sync.recheckPlaces([lower.zibId, ...childIds]));
  }
}

function isRightBehindDelimiter(items: readonly LinearItem[], caret: number): boolean {
  // People type a blank there.
  return sliceItems(items, 0, caret).findLast((item) => !isBlankItem(item))?.i === RichTextElementKind.CARD_DELIMITER;
}

function isOnlyDelimiter(items: readonly LinearItem[]): boolean {
  const others = items.filter((item) => !isBlankItem(item));
  return others.length === 1 && others[0].i === RichTextElementKind.CARD_DELIMITER;
}

const isBlankItem = (item: LinearItem) => isTextItem(item) && (isWithoutText(item) || item.text.trim() === "");

/** A line has one delimiter, so behind one the second text loses its own. */
function joinTexts(first: RichText, { key, value }: LineText): RichText {
  if (!value) return [...first, ...key];
  return lineTextOf(first).value ? [...first, ...key, " ", ...value] : [...first, ...richTextOfLine({ key, value })];
}
