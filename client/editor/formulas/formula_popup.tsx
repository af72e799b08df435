import { type ReactElement, useEffect, useRef, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import type { LatexElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { keyHintOf, matchesShortcutAction } from "../keys/key_bindings.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { RichTextEditor3 } from "../line/rich_text_editor3.tsx";
import { latexClozesIn, nextLatexClozeId, readSource, renderLatexClozes } from "./latex_clozes.ts";
import { latexDecorations } from "./latex_decorations.ts";

interface FormulaPopupOptions {
  anchor: Element;
  formula: LatexElement;
  /** What was typed since the formula was opened. From now on it comes to the popup. */
  takeTyped(): string;
  /** Of the other formulas in the line. */
  otherClozeIds: readonly string[];
  change(attributes: Partial<LatexElement>): void;
  /** The caret goes on in the line: before the formula, or behind it. An empty formula goes. */
  leave(direction: 1 | -1): void;
}

let root: Root | undefined;

/** Answers a function that takes it away again, also before it is there. */
export function showFormulaPopup(options: FormulaPopupOptions): () => void {
  root ??= createRoot(document.createElement("div"));
  const hide = () => root!.render(null);
  const leave = (direction: 1 | -1) => {
    hide();
    options.leave(direction);
  };
  root.render(<FormulaPopup {...options} leave={leave} />);
  return hide;
}

function FormulaPopup({ anchor, formula, takeTyped, otherClozeIds, change, leave }: FormulaPopupOptions): ReactElement {
  const [text, setText] = useState(formula.text);
  const [block, setBlock] = useState(formula.block ?? false);
  const problem = useProblem(text, block);
  const editor = useRef<LineEditor>(null);

  // The popup has its place after the first frame, and takes the focus then.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      editor.current?.focus({ anchor: 0, focus: Number.POSITIVE_INFINITY });
      const typed = takeTyped();
      if (typed) editor.current?.commands.insertText(typed);
    });
    return () => cancelAnimationFrame(frame);
  }, [takeTyped]);

  const write = (source: string) => {
    setText(source);
    change(readSource(source));
    if (source.endsWith("$$")) leave(1);
  };
  const toggleBlock = () => {
    setBlock(!block);
    change({ block: !block || undefined });
  };
  const addCloze = (joinsLast: boolean) => {
    const { core } = editor.current!;
    const { anchor: one = 0, focus: other = 0 } = core.selectionOffsets() ?? {};
    const [from, to] = [Math.min(one, other), Math.max(one, other)];
    const used = [...otherClozeIds, ...latexClozesIn(text).map(({ clozeId }) => clozeId)];
    editor.current!.commands.insertText(`{{${nextLatexClozeId(used, joinsLast)}::${text.slice(from, to)}}}`);
  };
  const keys = (line: LineEditor): LineEditorPlugin => ({
    onKeyDown(event) {
      const { anchor: from, focus: to } = line.core.selectionOffsets() ?? { anchor: 0, focus: 0 };
      const isAtStart = Math.min(from, to) === 0;
      const isAtEnd = Math.max(from, to) === line.core.length;
      const { key } = event;
      if (matchesShortcutAction(event, "ToggleLatexBlockMode")) latest.current.toggleBlock();
      else if (key === "ArrowLeft" && isAtStart && from === to) leave(-1);
      else if (key === "Enter" || key === "Escape") leave(1);
      else if ((key === "ArrowRight" && isAtEnd && from === to) || (key === "ArrowDown" && isAtEnd)) leave(1);
      else if (key === "ArrowUp" && isAtStart) leave(1);
      else if ((key === "Backspace" || key === "Delete") && line.core.length === 0) leave(1);
      else return key === "Tab";
      return true;
    },
    getDecorations: latexDecorations,
  });
  const latest = useRef({ toggleBlock });
  latest.current = { toggleBlock };

  return (
    <Popup anchor={anchor} onClose={() => leave(1)} aria-label={translate("Formula")} className="p-2" dontTakeFocus>
      <RichTextEditor3
        editorRef={editor}
        className="formula-field w-[420px] max-w-full rounded-sm border zq-clr-border px-2 py-1"
        text={formula.text ? [formula.text] : []}
        setText={(richText) => write(richText.map((item) => (typeof item === "string" ? item : "")).join(""))}
        placeholder={"\\frac{a}{b}"}
        plugins={[keys]}
      />
      <div className="flex items-center gap-1.5 pt-2">
        <span className="min-w-0 flex-1 truncate text-xs zq-clr-content-danger" title={problem}>
          {problem}
        </span>
        {/* The selection in the field must stay. */}
        <Button
          kind="quiet"
          size="small"
          onMouseDown={(event) => event.preventDefault()}
          onClick={({ altKey }) => addCloze(altKey)}
        >
          {translate("Cloze")}
        </Button>
        <Button
          kind="quiet"
          size="small"
          aria-pressed={block}
          shortcut={keyHintOf("ToggleLatexBlockMode")}
          onMouseDown={(event) => event.preventDefault()}
          onClick={toggleBlock}
        >
          {block ? translate("Inline") : translate("Block")}
        </Button>
      </div>
    </Popup>
  );
}

/** Why the source cannot be read, once the user has paused. */
function useProblem(text: string, block: boolean): string {
  const [problem, setProblem] = useState("");
  useEffect(() => {
    const timer = setTimeout(async () => {
      const { typeset } = await import("./typesetting.ts");
      const result = await typeset(renderLatexClozes(text).text, block);
      setProblem("problem" in result ? result.problem : "");
    }, 400);
    return () => clearTimeout(timer);
  }, [text, block]);
  return problem;
}
