/*
 * Builds the elements of a row from a tree node and later brings them up to date in place. A new
 * row gets its text, then its look, then its place, since the place reads the look kept on the
 * line. Look and place are remembered there, so that repeated updates of an unchanged row leave
 * the DOM alone. Rows inside portals are nested in one frame per portal, and updatePlace walks
 * these frames outwards in the order in which draw has made them.
 */
import { dequal } from "dequal";
import { listMarkerPrefix } from "#client/model/rich_text/list_markers.ts";
import { eraseLine, renderLine } from "../../line/view/draw_line.ts";
import { drawBadges, drawDuplicateNotice, drawQueueSwitch, makePortalButton } from "../badges/look_badges.ts";
import type { LineLook, NotesPort } from "../notes/notes_port.ts";
import type { TypedTexts } from "../notes/typed_texts.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { ListPositions } from "../tree/list_positions.ts";

/** The elements of one row. */
export interface DrawnLine {
  /** The outermost. */
  readonly element: HTMLElement;
  readonly row: HTMLElement;
  readonly bullet: HTMLElement;
  /** Shows the text, and is where an editor is mounted. */
  readonly text: HTMLElement;
  /**
   * The look last drawn, which updateLook compares with the new one. It stays unset for columns,
   * portals and blocks.
   */
  look?: LineLook;
  /**
   * The key of what updatePlace last drew.
   */
  place?: string;
}

interface LineDrawingParts {
  notes: NotesPort;
  texts: TypedTexts;
  listPositions: ListPositions;
  proposals: ReadonlyMap<string, (row: HTMLElement) => void>;
  /**
   * Where it gives undefined, the row counts as the last one in all its frames.
   */
  nodeAfter(node: EditorTreeNode): EditorTreeNode | undefined;
}

/** Draws rows as plain elements: dozens come into view in a frame of scrolling. */
export class LineDrawing {
  constructor(private readonly parts: LineDrawingParts) {}

  draw(node: EditorTreeNode): DrawnLine {
    if (node.nodeType === EditorNodeType.COLUMN) return this.drawColumn(node);
    const row = makeRow(node.nodeType);
    const frames = portalsAround(node);
    // The innermost frame is wrapped first. A row in two portals becomes element, outer frame,
    // inner frame, row; the plain outermost div leaves each frame free to have its own indent.
    const element =
      frames.length > 0
        ? wrapIn(
            "",
            frames.reduce((inside) => wrapIn("outline-portal", inside), row),
          )
        : row;
    element.classList.add("outline-line");
    element.dataset.nodeId = node._id;
    // Rows of columns, tables and queues are empty. They get a detached bullet and text, so the
    // updates can write to both without asking for the type.
    const line: DrawnLine = {
      element,
      row,
      bullet: (row.firstElementChild ?? document.createElement("span")) as HTMLElement,
      text: (row.lastElementChild ?? document.createElement("div")) as HTMLElement,
    };
    this.updateText(line, node);
    this.updateLook(line, node);
    this.updatePlace(line, node);
    this.parts.proposals.get(node._id)?.(row);
    return line;
  }

  /**
   * Bullet and text stay detached here. The row is an empty container with the grip beside it.
   */
  private drawColumn(node: EditorTreeNode): DrawnLine {
    const row = wrapIn("outline-column-lines");
    const grip = wrapIn("outline-column-grip");
    const element = wrapIn("outline-line outline-column", row, grip);
    element.dataset.nodeId = node._id;
    const line: DrawnLine = { element, row, bullet: document.createElement("span"), text: wrapIn("") };
    this.updateLook(line, node);
    return line;
  }

  updateText(line: DrawnLine, node: EditorTreeNode): void {
    // A portal has no text of its own in this place and shows where its first child comes from.
    if (node.nodeType === EditorNodeType.PORTAL) line.text.textContent = this.originOf(node);
    if (node.nodeType !== EditorNodeType.ZIB) return;
    const text = this.parts.texts.richTextOf(node.zibId);
    renderLine(line.text, text);
    line.row.classList.toggle("is-blank", text.length === 0);
  }

  updateLook(line: DrawnLine, node: EditorTreeNode): void {
    if (node.nodeType !== EditorNodeType.ZIB && node.nodeType !== EditorNodeType.COLUMN) return;
    const look = this.parts.notes.look(node.zibId, node.portalId);
    if (node.nodeType === EditorNodeType.COLUMN) {
      // The width is set on each call, as no look is kept for a column.
      line.element.style.flexGrow = String(look.columnWidth);
      return;
    }
    if (line.look && dequal(line.look, look)) return;
    const { classList, dataset } = line.row;
    for (const name of lookClasses) classList.toggle(`is-${name}`, Boolean(look[lookByClass[name]]));
    setData(dataset, "todo", look.todo);
    setData(dataset, "heading", look.headingLevel);
    setData(dataset, "highlight", look.highlight);
    setData(dataset, "card", look.cardDirection);
    // The badges get the previous look as well, so it may be replaced only after this call.
    drawBadges(line.row, look, line.look);
    line.look = look;
  }

  /** What follows from the rows around: cheap enough to ask for every row in view after each change. */
  updatePlace(line: DrawnLine, node: EditorTreeNode): void {
    if (node.nodeType === EditorNodeType.COLUMN) return;
    // The tree may hold no children for a line whose look says that it has some. Such a line
    // counts as closed: it has children, but isOpen is false.
    const hasChildren = node.childrenNodes.length > 0 || line.look?.hasChildren === true;
    const marker = line.look?.isListItem ? this.listMarker(node) : (line.look?.calloutIcon ?? "");
    const frames = portalsAround(node);
    const next = frames.length > 0 ? this.parts.nodeAfter(node) : undefined;
    // For a portal at depth 2, a next row at depth 3 is still inside, and one at depth 2 is
    // outside.
    const isLastIn = (portal: EditorTreeNode) => !next || next.depth <= portal.depth;
    const first =
      node.nodeType === EditorNodeType.PORTAL ? (node.childrenNodes[0]?.zibId ?? node.associatedDuplicateNodeId) : "";
    const isOpen = node.childrenNodes.length > 0;
    // Whatever is drawn below from the surroundings must be part of this key, or a change to it
    // would go unnoticed. The count of frames that end here is enough: a row that is last in an
    // outer portal is also last in the ones within.
    const place = `${node.depth} ${hasChildren} ${isOpen} ${marker} ${frames.filter(isLastIn).length} ${first} ${node.nodePositionAmongstSiblings > 0}`;
    if (line.place === place) return;
    line.place = place;
    if (node.nodeType === EditorNodeType.ZIB) {
      line.row.role = "treeitem";
      line.row.ariaLevel = String(node.depth);
      // Null takes the attribute away, so a line without children is announced as neither open nor
      // closed.
      line.row.ariaExpanded = hasChildren ? String(isOpen) : null;
    }
    if (node.nodeType === EditorNodeType.PORTAL) this.updatePortal(line, node);
    line.row.classList.toggle("has-children", hasChildren);
    line.row.classList.toggle("follows-sibling", node.nodePositionAmongstSiblings > 0);
    line.bullet.textContent = marker;
    let frame: HTMLElement = line.row;
    let inner = node;
    for (const portal of frames) {
      // Each indent is relative to the frame around it. A row at depth 4 in a portal at depth 2
      // gets 1; the portal's own row gets 0, as its frame carries the indent.
      setIndent(frame, inner === portal ? 0 : inner.depth - portal.depth - 1);
      frame = frame.parentElement!;
      frame.classList.toggle("is-first", portal === node);
      frame.classList.toggle("is-last", isLastIn(portal));
      inner = portal;
    }
    // The outermost frame, or the bare row, counts from the column. At depth 4 in a column at
    // depth 3 this gives 0, and without a column 3.
    setIndent(frame, inner.depth - 1 - depthOfColumn(inner));
  }

  /**
   * Runs when the place has changed, which includes a new first child, because the origin shown
   * depends on that child.
   */
  private updatePortal(line: DrawnLine, node: EditorTreeNode): void {
    this.updateText(line, node);
    const { isEmbeddedQueue, isSearchPortal } = this.parts.notes.look(node.zibId, node.portalId);
    drawQueueSwitch(line.row, isEmbeddedQueue === true);
    drawDuplicateNotice(
      line.row,
      node.associatedDuplicateNodeId ? (isSearchPortal ? "searchPortal" : "portal") : undefined,
    );
  }

  /** Ends what runs inside the text, such as players. */
  erase(line: DrawnLine): void {
    // Text without such an element has nothing to end and is skipped.
    if (line.text.querySelector("[contenteditable=false]")) eraseLine(line.text);
  }

  private listMarker(node: EditorTreeNode): string {
    const { listPositions } = this.parts;
    return listMarkerPrefix(listPositions.positionOf(node), listPositions.depthOf(node));
  }

  /** Where the first thing in a portal comes from: the document, and the last steps to it. */
  private originOf({ childrenNodes }: EditorTreeNode): string {
    // A portal without children has no origin and gets an empty text.
    const above = childrenNodes.length > 0 ? this.parts.notes.pathTo(childrenNodes[0].zibId) : [];
    const path = above.filter((name) => name.trim() !== "");
    // Up to four steps are shown in full. A, B, C, D, E becomes A › … › D › E.
    const steps = path.length > 4 ? [path[0], "…", ...path.slice(-2)] : path;
    return steps.map((step) => (step.length > 40 ? `${step.slice(0, 40).trimEnd()}…` : step)).join(" › ");
  }
}

/**
 * The keys become row classes with "is-" in front, and updateLook switches each by the truth of
 * its field. A new flag needs just an entry here.
 */
const lookByClass = {
  collapsed: "isCollapsed",
  bulletless: "hasNoBullet",
  concept: "isConcept",
  descriptor: "isDescriptor",
  quote: "isQuote",
  divider: "isDivider",
  code: "isCode",
  unwrapped: "isUnwrapped",
  bound: "isBound",
  callout: "isCallout",
  "for-later": "isForLater",
  passage: "isPassage",
  private: "isPrivate",
  document: "isDocument",
  "top-level": "isTopLevelInPortal",
  "list-item": "isListItem",
  "card-item": "isCardItem",
  "answered-below": "isAnsweredBelow",
} as const satisfies Record<string, keyof LineLook>;
const lookClasses = Object.keys(lookByClass) as (keyof typeof lookByClass)[];

/** Of rows without a text. */
const ownClasses: Readonly<Partial<Record<EditorNodeType, string>>> = {
  [EditorNodeType.COLUMNS]: "outline-columns",
  [EditorNodeType.TABLE]: "outline-block",
  [EditorNodeType.QUEUE]: "outline-block",
};

/**
 * One pattern row per node type, made on first use and then cloned. The pattern itself must stay
 * unchanged, since later rows copy it.
 */
const emptyRows = new Map<EditorNodeType, HTMLElement>();

function makeRow(type: EditorNodeType): HTMLElement {
  let row = emptyRows.get(type);
  if (!row) emptyRows.set(type, (row = makeEmptyRow(type)));
  // Cloning leaves out listeners added with addEventListener, so one added to the pattern would
  // not reach the rows.
  return row.cloneNode(true) as HTMLElement;
}

function makeEmptyRow(type: EditorNodeType): HTMLElement {
  const row = document.createElement("div");
  const own = ownClasses[type];
  if (own) {
    row.className = own;
    return row;
  }
  row.className = type === EditorNodeType.PORTAL ? "outline-row is-portal" : "outline-row";
  const bullet = document.createElement("span");
  bullet.className = "outline-bullet";
  const text = document.createElement("div");
  text.className = type === EditorNodeType.PORTAL ? "outline-portal-origin" : "outline-text linear-editor";
  // The bullet must come first and the text last, because draw finds them by these positions.
  row.append(bullet);
  if (type === EditorNodeType.PORTAL) row.append(makePortalButton());
  row.append(text);
  return row;
}

function wrapIn(className: string, ...inside: HTMLElement[]): HTMLElement {
  const element = document.createElement("div");
  element.className = className;
  element.append(...inside);
  return element;
}

/** The innermost first, out to the next column. A portal is inside its own frame. */
function portalsAround(node: EditorTreeNode): EditorTreeNode[] {
  const portals: EditorTreeNode[] = [];
  // Starts at the node itself, which puts a portal's own row inside its frame.
  for (let above: EditorTreeNode | undefined = node; above; above = above.parentNode) {
    if (above.nodeType === EditorNodeType.COLUMN) break;
    if (above.nodeType === EditorNodeType.PORTAL) portals.push(above);
  }
  return portals;
}

/** Indents begin there anew. */
function depthOfColumn(node: EditorTreeNode): number {
  let above: EditorTreeNode | undefined = node;
  while (above && above.nodeType !== EditorNodeType.COLUMN) above = above.parentNode;
  // Without a column above, indents count from depth 0.
  return above?.depth ?? 0;
}

function setIndent(element: HTMLElement, levels: number): void {
  element.style.setProperty("--indent", String(levels));
}

function setData(dataset: DOMStringMap, name: string, value: string | number | undefined): void {
  // Undefined removes the attribute, while 0 and an empty string are kept as values.
  if (value === undefined) delete dataset[name];
  else dataset[name] = String(value);
}
