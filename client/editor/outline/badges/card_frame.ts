import { Env } from "#libs/shared/env.ts";
import type { OutlineAddition } from "../needs.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import { followPointer } from "../pointer/pointer_gesture.ts";
import { columnsAround, EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import "./card_frame.css";

const marks = ["is-in-card", "is-card-first", "is-card-last"] as const;

/**
 * A frame around the card that is being written, from its question to its last answer. Each row draws its part, as those of
 * portals do, so nothing is measured. Below the last answer is a handle that moves the end of the answers.
 */
export class CardFrame implements OutlineAddition {
  private node: EditorTreeNode | undefined;
  private marked: HTMLElement[] = [];
  private readonly handle = document.createElement("div");
  /** Cards that have had a line below them that is no answer. It may be one by now, and has to find the way back. */
  private readonly withPlainChildren = new Set<string>();
  /** While the handle is dragged. */
  private numAnswers: number | undefined;

  constructor(private readonly outline: OutlineOnScreen) {
    this.handle.className = "outline-card-handle";
    this.handle.addEventListener("pointerdown", (event) => this.drag(event), { signal: outline.signal });
  }

  follow(node: EditorTreeNode | undefined): void {
    this.node = node;
    this.update();
  }

  /** Rows come and go while one scrolls. */
  update(): void {
    for (const element of this.marked.splice(0)) element.classList.remove(...marks);
    const card = this.card;
    if (!card) {
      this.handle.remove();
      return;
    }
    const { tree } = this.outline.controller;
    const last = card.childrenNodes[(this.numAnswers ?? this.countAnswers(card)) - 1] ?? card.childrenNodes.at(-1)!;
    const end = tree.endRow(last);
    const indent = this.outline.view.lineOf(card)?.row.style.getPropertyValue("--indent") ?? String(card.depth - 1);
    let lastElement: HTMLElement | undefined;
    for (let row = card.row; row < end; row++) {
      const element = this.elementOf(tree.nodesAsList[row]!, card);
      if (!element) continue;
      element.classList.add("is-in-card");
      element.classList.toggle("is-card-first", row === card.row);
      element.style.setProperty("--card-indent", indent);
      this.marked.push(element);
      lastElement = element;
    }
    const isEndMounted = this.outline.view.lineOf(tree.nodesAsList[end - 1]!) !== undefined;
    if (isEndMounted) lastElement?.classList.add("is-card-last");
    if (lastElement && isEndMounted && this.hasHandle(card)) lastElement.append(this.handle);
    else this.handle.remove();
  }

  dispose(): void {
    this.follow(undefined);
  }

  /** The one whose answer has the caret, else the one whose question has. */
  private get card(): EditorTreeNode | undefined {
    const { node } = this;
    const { tree } = this.outline.controller;
    // The title is in no card, and to say how it looks takes a look at all lines of the document.
    if (!node || node === tree.root || !tree.has(node)) return undefined;
    const card = this.isAnswer(node) ? node.parentNode : node;
    const isFramed = card && card.depth > 0 && card.parentNode?.nodeType !== EditorNodeType.PORTAL;
    return isFramed && card.childrenNodes.some((child) => this.isAnswer(child)) ? card : undefined;
  }

  private isAnswer({ nodeType, zibId, portalId }: EditorTreeNode): boolean {
    return nodeType === EditorNodeType.ZIB && this.outline.controller.notes.look(zibId, portalId).isCardItem === true;
  }

  /** Those at the beginning. */
  private countAnswers({ childrenNodes }: EditorTreeNode): number {
    const end = childrenNodes.findIndex((child) => !this.isAnswer(child));
    return end < 0 ? childrenNodes.length : end;
  }

  /** What draws the frame at this row. In a portal below the card, all of the portal does. */
  private elementOf(node: EditorTreeNode, card: EditorTreeNode): HTMLElement | undefined {
    const line = this.outline.view.lineOf(node);
    const columns = columnsAround(node);
    // Columns do so for the lines in them.
    if (!line || (columns !== node && columns !== columnsAround(card))) return undefined;
    if (node.portalId === card.portalId && node.nodeType === EditorNodeType.ZIB) return line.row;
    return card.portalId === this.outline.controller.tree.rootId ? line.element : undefined;
  }

  private hasHandle(card: EditorTreeNode): boolean {
    const { readOnly } = this.outline.controller;
    if (this.countAnswers(card) < card.childrenNodes.length) this.withPlainChildren.add(card.zibId);
    const isWriting = this.node?.parentNode === card;
    return isWriting && !readOnly && !Env.mobile.isPhoneOrTablet && this.withPlainChildren.has(card.zibId);
  }

  private drag(press: PointerEvent): void {
    const { card, outline } = this;
    if (!card || press.button !== 0) return;
    // The caret stays where it is.
    press.preventDefault();
    press.stopPropagation();
    const before = this.countAnswers(card);
    const { view } = outline;
    followPointer(press, view.scroller, {
      threshold: 2,
      begin: () => true,
      move: (_, y) => {
        const isAbove = (child: EditorTreeNode) => {
          const { top, height } = view.placeOnScreen(child);
          return top + height / 2 < y;
        };
        // One at least, or there would be no card.
        this.numAnswers = Math.max(1, card.childrenNodes.filter(isAbove).length);
        this.update();
        return true;
      },
      end: (isReleased) => {
        const { numAnswers = before } = this;
        if (isReleased && numAnswers !== before) void this.write(card, numAnswers);
        else this.numAnswers = undefined;
        this.update();
      },
      signal: outline.signal,
    });
  }

  private async write(card: EditorTreeNode, numAnswers: number): Promise<void> {
    const { controller } = this.outline;
    const changed = card.childrenNodes.filter((child, index) => this.isAnswer(child) !== index < numAnswers);
    await controller.writes.add("moveEndOfAnswers", async () => {
      for (const child of changed) {
        const isAnswer = card.childrenNodes.indexOf(child) < numAnswers;
        await findZib(controller, child.zibId)?.setIsCardItem(isAnswer, { dontAllowMoveZib: true });
      }
    });
    await controller.sync.whenDone();
    this.numAnswers = undefined;
    this.update();
  }
}
