import { type LatexElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { type LinearItem, nextElementId } from "../line/items.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { LinearEditorSelection } from "../line/selection.ts";
import { deleteNode, insertNode, makeDelete, setItemAttributes } from "../line/transforms.ts";
import { isInCode } from "../line/typing_shortcuts.ts";
import { readSource } from "./latex_clozes.ts";

type Formula = LatexElement & { elementId: string };

/** Opens formulas for writing: by a click, or by typing "$$". */
export function formulaEditing(line: LineEditor): LineEditorPlugin {
  return {
    onKeyDown({ key }) {
      if (opening?.line !== line || !["Enter", "Escape", "Backspace"].includes(key)) return false;
      if (key === "Backspace") opening.typed = opening.typed.slice(0, -1);
      else opening.finish();
      return true;
    },
    onBeforeInputText(_, { data }) {
      const { core } = line;
      if (opening?.line === line) {
        opening.typed += data;
        if (opening.typed.endsWith("$$")) opening.finish();
        return true;
      }
      const isTrigger = `${core.charBeforeSelection()}${data}`.replaceAll("￥", "$") === "$$";
      if (!isTrigger || !core.selection?.isCollapsed() || isInCode(line)) return false;
      makeDelete(core, -1);
      insertFormula(line);
      return true;
    },
    onClick({ target }) {
      const element =
        target instanceof Element &&
        target.closest<HTMLElement>(`[data-linear-editor-item-type="${RichTextElementKind.LATEX}"]`);
      if (!element || line.inputs.readOnly) return false;
      void openFormula(line, element.dataset.linearEditorElementId!);
      return true;
    },
  };
}

/** A new formula at the caret, open for writing. Selected words become its source. */
export function insertFormula(line: LineEditor, block = false): void {
  const text = line.commands.selectedItems.map((item) => ("text" in item ? item.text : "")).join("");
  const formula: Formula = { i: RichTextElementKind.LATEX, text, ...(block && { block }), elementId: nextElementId() };
  if (text) line.commands.insertNodes([formula]);
  else insertNode(line.core, formula);
  void openFormula(line, formula.elementId);
}

interface OpeningFormula {
  line: LineEditor;
  typed: string;
  /** The user is done before the popup is there. */
  finish(): void;
}
/** While the popup is on its way, what is typed is meant for it. */
let opening: OpeningFormula | undefined;

async function openFormula(line: LineEditor, elementId: string): Promise<void> {
  const pathOf = () => line.core.text.findIndex((item) => item.elementId === elementId);
  const change = (attributes: Partial<LatexElement>) => setItemAttributes<Formula>(line.core, attributes, pathOf());
  const leave = (direction: 1 | -1) => {
    const path = pathOf();
    const left = line.core.text[path];
    const isEmpty = isFormula(left) && !left.text.trim();
    const place = { path: direction < 0 ? path - 1 : path + 1, offset: direction < 0 ? Number.POSITIVE_INFINITY : 0 };
    if (path >= 0) line.core.selection = new LinearEditorSelection(place);
    if (isEmpty) deleteNode(line.core, path);
    line.focus();
  };
  let hide: (() => void) | undefined;
  const isOpening: OpeningFormula = {
    line,
    typed: "",
    finish() {
      opening = undefined;
      hide?.();
      change(readSource(isOpening.typed));
      leave(1);
    },
  };
  opening = isOpening;
  const { showFormulaPopup } = await import("./formula_popup.tsx");
  if (opening !== isOpening) return;
  const formula = line.core.text[pathOf()];
  if (!isFormula(formula)) {
    opening = undefined;
    return;
  }
  hide = showFormulaPopup({
    anchor: line.element.children[pathOf()],
    formula,
    takeTyped() {
      const typed = opening?.typed ?? "";
      opening = undefined;
      return typed;
    },
    otherClozeIds: line.core.text.flatMap((item) =>
      isFormula(item) && item !== formula ? (item.latexClozes ?? []) : [],
    ),
    change,
    leave,
  });
}

function isFormula(item: LinearItem | undefined): item is Formula {
  return item?.i === RichTextElementKind.LATEX;
}
