/*
 * Lets formulas in a line be opened, created and left again. The plugin recognizes a click, Enter
 * or a second dollar sign and leads to `openFormula`, which holds back keys while the popup loads.
 * From then on the popup changes the formula through callbacks that find it by its element id.
 * When the popup is left, the caret goes back into the line and an empty formula is removed.
 */
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { hidesPrivate, sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { type LatexElement, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { halfWidth } from "../line/input/half_width.ts";
import { isBeingWritten, takesSigns } from "../line/input/typing_shortcuts.ts";
import { linearEditorTextToRichText } from "../line/items/conversion.ts";
import { type LinearItem, nextElementId } from "../line/items/items.ts";
import { applyMarkToRange, clozeAtSelection, clozeOf } from "../line/items/marks.ts";
import { LinearEditorSelection } from "../line/items/selection.ts";
import { deleteNode, insertNode, makeDelete, setItemAttributes } from "../line/items/transforms.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { formulaElement } from "./latex_clozes.ts";

type Formula = LatexElement & { elementId: string };

/** Opens formulas for writing: by a click, by Enter on a selected one, or by typing "$$". */
export function formulaEditing(line: LineEditor): LineEditorPlugin {
  return {
    onKeyDown({ key }) {
      // Enter counts only when the formula is the sole selected item. With any other key the list
      // is empty, `selected` is undefined and the key goes on to others.
      const [selected, ...others] = key === "Enter" ? line.commands.selectedItems : [];
      if (!isFormula(selected) || others.length > 0 || line.inputs.readOnly) return false;
      openFormula(line, selected.elementId);
      return true;
    },
    onBeforeInputText(_, { data }) {
      const { core } = line;
      // The sign before the caret and the one being typed, so "$" and "$" give "$$". The check
      // looks at the half-width form, while `typed` keeps the signs as they were entered, in case
      // they have to be put back.
      const typed = core.charBeforeSelection() + data;
      if (halfWidth(typed) !== "$$" || !core.selection?.isCollapsed() || !takesSigns(line)) return false;
      // The first sign went into a cloze that is being written, or beside a finished one.
      const cloze = clozeOf(core.text[core.selection.anchor.path]!);
      // The first sign is already in the line and has to go. The second is not there yet, and
      // returning true reports it as handled. The cloze is read before this, as the delete may
      // remove the very item it is read from.
      makeDelete(core, -1);
      insertFormula(line, typed, cloze);
      return true;
    },
    onClick({ target }) {
      const element =
        target instanceof Element &&
        target.closest<HTMLElement>(`[data-linear-editor-item-type="${RichTextElementKind.LATEX}"]`);
      if (!element || line.inputs.readOnly) return false;
      openFormula(line, element.dataset.linearEditorElementId!);
      return true;
    },
  };
}

/** A new formula at the caret, open for writing. Selected words become its source, and `typed` signs stay when nothing does. */
export function insertFormula(line: LineEditor, typed?: string, clozeOfSigns?: string): void {
  const text = line.commands.selectedItems.map((item) => ("text" in item ? item.text : "")).join("");
  // For typed signs the caller found the cloze before deleting the first of them. Otherwise it is
  // that of the selection as it stands now.
  const cloze = typed ? clozeOfSigns : clozeAtSelection(line.core);
  const marks = cloze && { [RichTextMark.CLOZE]: cloze };
  const formula: Formula = { ...formulaElement(text), ...marks, elementId: nextElementId() };
  // Selected words are replaced by the formula that took them as its source. Without any, it goes
  // in at the caret.
  if (text) line.commands.insertNodes([formula]);
  else insertNode(line.core, formula);
  openFormula(line, formula.elementId, typed);
}

/** What is pressed while the popup is on its way is meant for it. */
function openFormula(line: LineEditor, elementId: string, typed?: string): void {
  void holdingKeys(() => showPopupFor(line, elementId, typed));
}

async function showPopupFor(line: LineEditor, elementId: string, typed: string | undefined): Promise<void> {
  // Looked up at each use, because items before the formula can come and go while the popup is
  // open. Gives -1 once the formula is gone.
  const pathOf = () => line.core.text.findIndex((item) => item.elementId === elementId);
  const change = (attributes: Partial<LatexElement>) => setItemAttributes<Formula>(line.core, attributes, pathOf());
  const leave = (direction: 1 | -1, isDeleted = false) => {
    const path = pathOf();
    const left = line.core.text[path];
    const isEmpty = isFormula(left) && !left.text.trim();
    // For a formula at index 1, going back gives the end of item 0, and going on gives the start
    // of item 2.
    const place = { path: direction < 0 ? path - 1 : path + 1, offset: direction < 0 ? Number.POSITIVE_INFINITY : 0 };
    if (path >= 0) line.core.setSelection(new LinearEditorSelection(place));
    const cloze = isFormula(left) && direction > 0 ? clozeOf(left) : undefined;
    // Who leaves forwards from a cloze still being written goes on writing in it. Going back, or
    // out of a finished cloze, does not set the mark.
    if (cloze && isBeingWritten(line, cloze)) applyMarkToRange(line.core, RichTextMark.CLOZE, cloze);
    // Comes after the caret was placed beside the formula, and before typed signs are put back, so
    // that these land where the formula was.
    if (isEmpty) deleteNode(line.core, path);
    // "echo $$" was no formula.
    if (isEmpty && typed && !isDeleted) line.commands.insertText(typed);
    if (!line.isDisposed) line.focus();
  };
  const { showFormulaPopup } = await import("./formula_popup.tsx");
  // Read only after the import, during which the line may have changed. If the formula is gone by
  // then, no popup opens.
  const formula = line.core.text[pathOf()];
  if (!isFormula(formula)) return;
  await showFormulaPopup({
    anchor: line.element.children[pathOf()],
    formula,
    otherClozeIds: line.core.text.flatMap((item) =>
      isFormula(item) && item !== formula ? (item.latexClozes ?? []) : [],
    ),
    // A function, so that AI is told what the line holds when it is asked and not what it held
    // when the popup opened.
    surroundings: () => surroundingsOf(line, pathOf()),
    zibId: line.inputs.contextZibId,
    change,
    moveOutOfTextPopup: leave,
  });
}

/** For AI. */
function surroundingsOf({ core, inputs }: LineEditor, path: number) {
  // Notes that count as private are hidden in the text on both sides, and the parent is given by
  // its shared name.
  const hidesZib = hidesPrivate(currentKnowledgeBaseId());
  const textOf = (items: readonly LinearItem[]) =>
    richTextToString(linearEditorTextToRichText(items), { latexDelimiters: true, hidesZib });
  const zib = getZibCollection(currentKnowledgeBaseId()).findOne(inputs.contextZibId!, { reactive: false });
  const parent = zib?.parentZib({ reactive: false });
  return {
    context: parent ? sharedName(parent) : "",
    beforeExpression: textOf(core.text.slice(0, path)),
    afterExpression: textOf(core.text.slice(path + 1)),
  };
}

export function isFormula(item: LinearItem | undefined): item is Formula {
  return item?.i === RichTextElementKind.LATEX;
}
