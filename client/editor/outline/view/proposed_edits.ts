import { dequal } from "dequal";
import type { RichText } from "#client/records/rich_text.ts";
import { eraseLine, renderLine } from "../../line/view/draw_line.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import "./proposed_edits.css";

/** Some words of a text, as they are or as they were or could be. */
export interface ComparedPart {
  text: RichText;
  change?: "added" | "removed";
}

/** A line that is not there yet. */
export interface ProposedLine {
  /** One below the other. */
  texts: readonly (readonly ComparedPart[])[];
  /** Further in than the line at which it is shown, or further out. */
  levels: number;
}

/** What a line could say instead. */
export interface ProposedText {
  /** In the place of its own text, one below the other. Without them, that stays. */
  texts?: readonly (readonly ComparedPart[])[];
  above?: readonly ProposedLine[];
  below?: readonly ProposedLine[];
  /** It would stand further in than now, or further out. */
  levels?: number;
  /** Below the outermost of the lines that are spoken of. */
  depth: number;
}

interface DrawnProposal {
  proposed: ProposedText;
  elements: readonly HTMLElement[];
}

/** Changes that were proposed for lines of an outline and that nobody has accepted yet. They show at the lines, and are stored nowhere. */
export class ProposedEdits {
  private readonly drawnByNodeId = new Map<string, DrawnProposal>();

  constructor(private readonly outline: HierarchyEditorTreeController) {}

  /** Of all lines that are spoken of: others show none any more. */
  setNodeIdComparisionZibInfo(proposals: ReadonlyMap<string, ProposedText>): void {
    for (const nodeId of this.drawnByNodeId.keys()) if (!proposals.has(nodeId)) this.remove(nodeId);
    for (const [nodeId, proposed] of proposals) {
      if (dequal(this.drawnByNodeId.get(nodeId)?.proposed, proposed)) continue;
      this.remove(nodeId);
      const drawn = { proposed, elements: elementsOf(proposed) };
      const draw = (row: HTMLElement) => drawInto(row, drawn);
      this.drawnByNodeId.set(nodeId, drawn);
      this.outline.proposals.set(nodeId, draw);
      const row = this.rowOf(nodeId);
      if (row) draw(row);
    }
  }

  clearAllNodeIdComparisonZibInfo(): void {
    this.setNodeIdComparisionZibInfo(new Map());
  }

  /** The row of a line, while it is in the page. */
  rowOf(nodeId: string): HTMLElement | undefined {
    const node = this.outline.getNodeForNodeId(nodeId);
    const text = node && this.outline.display?.textElementOf(node);
    return text?.closest<HTMLElement>(".outline-row") ?? undefined;
  }

  private remove(nodeId: string): void {
    const drawn = this.drawnByNodeId.get(nodeId);
    if (!drawn) return;
    this.drawnByNodeId.delete(nodeId);
    this.outline.proposals.delete(nodeId);
    const row = this.rowOf(nodeId);
    row?.classList.remove("has-proposal");
    row?.style.removeProperty("--levels");
    for (const element of drawn.elements) {
      element.remove();
      for (const text of element.querySelectorAll<HTMLElement>(".linear-editor")) eraseLine(text);
    }
  }
}

function drawInto(row: HTMLElement, { proposed, elements }: DrawnProposal): void {
  row.classList.add("has-proposal");
  row.style.setProperty("--levels", String(proposed.levels ?? 0));
  // One that takes the place of the text stands right before it.
  row.querySelector(":scope > .outline-text")!.before(...elements);
}

function elementsOf({ texts, above = [], below = [], levels = 0, depth }: ProposedText): HTMLElement[] {
  const mark = make("span", "outline-spoken-of");
  mark.style.setProperty("--depth", String(depth + levels));
  return [
    mark,
    ...above.map((line) => drawAdded(line, "is-above")),
    ...below.map((line) => drawAdded(line)),
    ...(texts ? [make("div", "outline-proposal", ...texts.map(drawParts))] : []),
  ];
}

function drawAdded({ texts, levels }: ProposedLine, place = ""): HTMLElement {
  const text = make("div", "outline-proposal", ...texts.map(drawParts));
  const line = make("div", `outline-added-line ${place}`, make("span", "outline-added-bullet"), text);
  line.style.setProperty("--levels", String(levels));
  return line;
}

const tags = { added: "ins", removed: "del" } as const;

function drawParts(parts: readonly ComparedPart[]): HTMLElement {
  const line = make("div", "");
  line.dir = "auto";
  line.append(
    ...parts.map(({ text, change }) => {
      const element = make(change ? tags[change] : "span", "");
      renderLine(element, text);
      // Its words run as the whole line does.
      element.removeAttribute("dir");
      return element;
    }),
  );
  return line;
}

function make(tag: string, className: string, ...inside: HTMLElement[]): HTMLElement {
  const element = document.createElement(tag);
  element.className = className;
  element.append(...inside);
  return element;
}
