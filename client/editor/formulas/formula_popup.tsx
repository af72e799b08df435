/*
 * Shows a popup beside a formula where its LaTeX source is written, wrapped in clozes, switched
 * between inline and block, and completed or repaired by AI. Each edit passes through `write`,
 * which updates the local text and hands the parsed source to the line, so leaving has nothing
 * left to save. AI proposals and typesetting problems are kept beside the text, and a proposal
 * reaches the line only when the user accepts it. One React root is shared by successive popups,
 * and leaving empties it before the caret moves on.
 */
import { createRef, type ReactElement, type RefObject, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { latexClozeIdsIn } from "#client/model/rich_text/latex_clozes.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { type LatexElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { loadTypesetter } from "#client/ui/formulas/typesetting.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { isInWordsOfFormula } from "../clipboard/markdown/pairs.ts";
import { keyHintOf, matchesShortcutAction } from "../keys/key_bindings.ts";
import { mayAskAi } from "../line/ai_consent.ts";
import { setSelectionOffset } from "../line/items/transforms.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LinePaste } from "../line/line_inputs.ts";
import { lineAi, pastedWords } from "../line/needs.ts";
import { RichTextEditor3 } from "../line/rich_text_editor3.tsx";
import { writeAllEdits } from "../outline/notes/write_queue.ts";
import { completeLatex__MAKES_AI_CALL__, type FormulaInText, fixInvalidLatex__MAKES_AI_CALL__ } from "./latex_ai.ts";
import { nextLatexClozeId, readSource, renderLatexClozes } from "./latex_clozes.ts";
import { latexDecorations } from "./latex_decorations.ts";

interface FormulaPopupOptions {
  anchor: Element;
  formula: LatexElement & { elementId: string };
  /** Of the other formulas in the line. */
  otherClozeIds: readonly string[];
  /** What AI is told beside the formula itself. */
  surroundings(): Omit<FormulaInText, "currentExpressionText">;
  /** Of the line. */
  zibId: string | undefined;
  /**
   * Takes just the attributes that change and is called at each edit, not once at the end.
   */
  change(attributes: Partial<LatexElement>): void;
  /** The caret goes on in the line: before the formula, or behind it. An empty formula goes, `isDeleted` with its signs. */
  moveOutOfTextPopup(direction: 1 | -1, isDeleted?: boolean): void;
}

let root: Root | undefined;

/** Resolves when the popup has the keyboard, with its source selected. */
export async function showFormulaPopup(options: FormulaPopupOptions): Promise<void> {
  root ??= createRoot(document.createElement("div"));
  const editor = createRef<LineEditor>();
  // Takes the popup down first and only then lets the line place its caret and take the focus. The
  // popup gets this in place of the caller's own function, so no way out can leave it on the
  // screen.
  const leave = (direction: 1 | -1, isDeleted?: boolean) => {
    root!.render(null);
    options.moveOutOfTextPopup(direction, isDeleted);
  };
  // Renders at once, so the editor ref is filled when the focus is set below. The key gives each
  // formula a fresh state, though the root is the same.
  flushSync(() =>
    root!.render(
      <FormulaPopup key={options.formula.elementId} {...options} editor={editor} moveOutOfTextPopup={leave} />,
    ),
  );
  // It has its place after the first frame.
  await new Promise(requestAnimationFrame);
  // Selects the whole source, so that typing replaces it. The ref is empty if the popup was closed
  // within that frame.
  editor.current?.focus({ anchor: 0, focus: Number.POSITIVE_INFINITY });
}

/** The signs around a copied formula would be signs within the one that it comes into. */
function sourceOfPaste(paste: LinePaste): string {
  // Only a paste that consists of one formula and nothing else gives its bare source. With words
  // beside it, or as plain text, the paste is read as words and goes through `readSource`.
  const [item, ...others] = paste.richText ?? [];
  const isFormula = typeof item === "object" && item.i === RichTextElementKind.LATEX && others.length === 0;
  return isFormula ? richTextToString([item]) : readSource(pastedWords().take(paste)).text;
}

function FormulaPopup(props: FormulaPopupOptions & { editor: RefObject<LineEditor | null> }): ReactElement {
  const { anchor, formula, editor, otherClozeIds, surroundings, zibId, change, moveOutOfTextPopup: leave } = props;
  const [text, setText] = useState(formula.text);
  /** Keys that were held back come before the next render. */
  const latestText = useRef(text);
  const [block, setBlock] = useState(formula.block ?? false);
  /** What AI makes of a text; without `source` while it still writes. */
  const [proposal, setProposal] = useState<{ forText: string; source?: string | null }>();
  // A proposal belongs to the text it was made for. Typing on hides it without a reset, and coming
  // back to the same text shows it again.
  const latestProposal = proposal?.forText === text ? proposal : undefined;
  // Undefined means that the answer is still to come, null that there is none. Only the first
  // shows the spinner.
  const isAsking = latestProposal !== undefined && latestProposal.source === undefined;
  // An answer equal to the text would change nothing, so it is not offered.
  const suggestion = latestProposal?.source !== text ? latestProposal?.source : undefined;
  const problem = useProblem(readSource(text).text, block);
  const earlierIds = useEarlierClozeIds(zibId);
  const asked = useRef<AbortController>(undefined);
  // Closing the popup ends a request that is still under way.
  useEffect(() => () => asked.current?.abort(), []);

  const write = (source: string) => {
    latestText.current = source;
    setText(source);
    // These are typeset in a row of their own only.
    const needsRow = /^\s*\\begin\{(?:equation|align|gather)\*?\}/.test(source);
    // Switches to a row but never back. "\begin{align*}" at the start of the source does so, while
    // "x \begin{align}" does not, since the pattern allows only spaces before it.
    if (needsRow) setBlock(true);
    change({ ...readSource(source), ...(needsRow && { block: true }) });
    // "5\$$" ends with a price, and with the first of these signs.
    if (/(?<!\\)\$\$$/.test(source)) leave(1);
  };
  const toggleBlock = () => {
    setBlock(!block);
    // Off is stored as undefined and not as false, the same as in a formula that never had a row
    // of its own.
    change({ block: !block || undefined });
  };
  const addCloze = (joinsLast: boolean) => {
    const { commands, core } = editor.current!;
    // The focus lies before the anchor when the selection was made backwards, so the two are put
    // in order before the text is cut.
    const { anchor: one = 0, focus: other = 0 } = core.selectionOffsets() ?? {};
    const [from, to] = [Math.min(one, other), Math.max(one, other)];
    // A new cloze has to avoid the ids in this formula, in the others of the line and on earlier
    // cards. One that joins the last leaves the earlier ones out, so that only clozes still
    // present count.
    const used = [...otherClozeIds, ...latexClozeIdsIn(text), ...(joinsLast ? [] : earlierIds.current)];
    const opening = `{{${nextLatexClozeId(used, joinsLast)}::`;
    // With "b" selected in "a+b" and the id c1, this gives "a+{{c1::b}}". With only a caret at 2,
    // "{{c1::}}" goes in, and the caret is then set to 2 + 6 = 8, between the colons and the
    // braces.
    commands.insertText(`${opening}${text.slice(from, to)}}}`);
    // What it covers is still to be written.
    if (from === to) setSelectionOffset(core, from + opening.length);
    void recordUsage("addLatexCloze");
  };
  const askAi = async (ask: typeof completeLatex__MAKES_AI_CALL__) => {
    // A line or cell that has just begun is still to be written, and not yet known to be open to AI.
    if (!mayAskAi(lineAi(), zibId)) await writeAllEdits();
    // Read after the wait above, during which the user may have typed on. The question and its
    // proposal then speak of the same text.
    const forText = latestText.current;
    // Consent is checked again after the edits are written. A text that is already being asked
    // about is not asked about twice.
    if (!zibId || !mayAskAi(lineAi(), zibId) || (isAsking && proposal?.forText === forText)) return;
    // Only the newest question counts. The older one is aborted, and the check of its signal below
    // keeps a late answer from replacing the newer proposal.
    asked.current?.abort();
    const { signal } = (asked.current = new AbortController());
    setProposal({ forText });
    const args = { ...surroundings(), currentExpressionText: forText };
    const source = await ask(args, { zibId, tellsOfOutage: true, signal });
    if (!signal.aborted) setProposal({ forText, source });
  };
  // The first Tab asks for a completion, and the next one accepts it by replacing the whole
  // source. The insertion is an edit like any other and reaches the line through `write`.
  const pressTab = () => {
    if (!suggestion) return askAi(completeLatex__MAKES_AI_CALL__);
    setSelectionOffset(editor.current!.core, 0, Number.POSITIVE_INFINITY);
    editor.current!.commands.insertText(suggestion);
  };
  /** In "\text{if }" a formula needs its signs, unless they are there. */
  const needsSigns = () => {
    const { anchor: one = 0, focus: other = 0 } = editor.current!.core.selectionOffsets() ?? {};
    const before = latestText.current.slice(0, Math.min(one, other));
    // An odd number of pieces means an even number of dollar signs before the caret, so none is
    // open. "\text{if " is one piece and needs signs, "\text{if $" is two and has them.
    return isInWordsOfFormula(before) && before.split("$").length % 2 === 1;
  };
  // Kept in a ref so that the plugin calls the handler of the last render, with its current
  // suggestion and block state.
  const onKeyDown = useLatestRef((event: KeyboardEvent): boolean => {
    const { core } = editor.current!;
    const { anchor: from, focus: to } = core.selectionOffsets() ?? { anchor: 0, focus: 0 };
    // With Shift held the arrows extend the selection, so the edges of the text do not lead out of
    // the popup then.
    const isAtStart = Math.min(from, to) === 0 && !event.shiftKey;
    const isAtEnd = Math.max(from, to) === core.length && !event.shiftKey;
    const { key } = event;
    // The order matters for Escape: with a suggestion it only dismisses that, and the next press
    // leaves. Returning true reports the key as handled, and keys that match nothing are left to
    // the editor.
    if (matchesShortcutAction(event, "ToggleLatexBlockMode")) toggleBlock();
    else if (key === "Tab") void pressTab();
    else if (key === "Escape" && suggestion) setProposal(undefined);
    else if (key === "ArrowLeft" && isAtStart && from === to) leave(-1);
    else if ((key === "Enter" && !event.shiftKey) || key === "Escape") leave(1);
    else if ((key === "ArrowRight" && isAtEnd && from === to) || (key === "ArrowDown" && isAtEnd)) leave(1);
    else if (key === "ArrowUp" && isAtStart) leave(1);
    else if ((key === "Backspace" || key === "Delete") && core.length === 0) leave(1, true);
    else return false;
    return true;
  });

  return (
    <Popup anchor={anchor} onClose={() => leave(1)} aria-label={translate("Formula")} className="p-2" dontTakeFocus>
      <RichTextEditor3
        editorRef={editor}
        className="formula-field w-[420px] max-w-full rounded-sm border zq-clr-border px-2 py-1"
        text={formula.text ? [formula.text] : []}
        setText={(richText) => write(richTextToString(richText))}
        placeholder={"\\frac{a}{b}"}
        spellCheck={false}
        isCode={() => true}
        codeOfPaste={(paste) => (needsSigns() ? undefined : sourceOfPaste(paste))}
        plugins={[() => ({ onKeyDown: (event) => onKeyDown.current(event), getDecorations: latexDecorations })]}
      />
      {suggestion && (
        <p className="flex w-[420px] max-w-full items-start justify-between gap-2 px-2 pt-2">
          <code className="formula-source [overflow-wrap:anywhere]">{suggestion}</code>
          <KeyHint keys="Tab" />
        </p>
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the selection in the field must stay */}
      <div
        className="flex w-[420px] max-w-full items-center gap-1.5 pt-2"
        onMouseDown={(event) => event.preventDefault()}
      >
        <span className="line-clamp-3 min-w-0 flex-1 pl-2 text-xs zq-clr-content-danger">
          {isAsking ? (
            <span role="status" aria-label={translate("AI is writing")} className="flex zq-clr-content-tertiary">
              <Spinner size="small" />
            </span>
          ) : (
            problem
          )}
        </span>
        {problem && mayAskAi(lineAi(), zibId) && (
          <Button kind="quiet" size="small" onClick={() => void askAi(fixInvalidLatex__MAKES_AI_CALL__)}>
            {translate("Repair")}
          </Button>
        )}
        <Button kind="quiet" size="small" onClick={({ altKey }) => addCloze(altKey)}>
          {translate("Cloze")}
        </Button>
        <Button
          kind="quiet"
          size="small"
          aria-pressed={block}
          shortcut={keyHintOf("ToggleLatexBlockMode")}
          onClick={toggleBlock}
        >
          {block ? translate("Inline") : translate("Block")}
        </Button>
      </div>
    </Popup>
  );
}

/** Also of clozes that are gone: what was learnt of them is kept, and a new one of the same name would be asked when they were due. */
function useEarlierClozeIds(zibId: string | undefined): RefObject<readonly string[]> {
  // A ref and not state, as nothing drawn depends on it. It stays empty until the cards are
  // loaded, and `addCloze` reads whatever is there at the click.
  const ids = useRef<readonly string[]>([]);
  useEffect(() => {
    const zib = getZibCollection(currentKnowledgeBaseId()).findOne(zibId, { reactive: false });
    void zib?.getCards({ includeDisabled: true }).then((cards) => {
      // Only card types of the form c and digits are cloze ids, so "c12" stays and any other type
      // is dropped.
      ids.current = cards.map(({ cardType }) => cardType).filter((id) => /^c\d+$/.test(id));
    });
  }, [zibId]);
  return ids;
}

/** Why the source cannot be read, once the user has paused. */
function useProblem(text: string, block: boolean): string {
  const [problem, setProblem] = useState("");
  useEffect(() => {
    // Each change of the text or of the block mode starts the 400 ms anew, so half-written source
    // is not reported while the user types. Source that can be read clears the last problem.
    const timer = setTimeout(async () => {
      const result = (await loadTypesetter(text))(renderLatexClozes(text).text, block);
      setProblem("problem" in result ? result.problem : "");
    }, 400);
    return () => clearTimeout(timer);
  }, [text, block]);
  return problem;
}
