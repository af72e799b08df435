/*
 * Puts a CodeMirror editor in the place of the application's document, for key presses to be
 * compared. It offers two global functions to the measuring code, and `showLines` must run before
 * `selectLines`, which works on the view it made. Folding is a set of decorations kept in the
 * editor's state and swapped by two keys.
 */
import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { EditorState, StateEffect, StateField, type Text } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, keymap } from "@codemirror/view";

/** Text of the same size, width and line height as in a document of the application. */
const theme = EditorView.theme({
  "&": { height: "100%", width: "720px", margin: "0 auto", fontSize: "15px" },
  ".cm-scroller": { overflow: "auto", fontFamily: "sans-serif", lineHeight: "24px" },
  ".cm-line": { padding: "2px 0 2px 24px" },
});

const setFolds = StateEffect.define<DecorationSet>();
const folds = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  // An effect carries the whole new set, not a difference. Without one, the folds move along with
  // the edited text.
  update: (before, { changes, effects }) => effects.find((each) => each.is(setFolds))?.value ?? before.map(changes),
  provide: (field) => EditorView.decorations.from(field),
});

/** Everything that is indented, as the editor's own folding hides it. */
function foldsOfIndented(text: Text): DecorationSet {
  // A match starts at the line break before the indented lines, so the line above stays visible.
  // In "a\n\tb\n\tc\nd" it covers 1 to 7, leaving "a" and "d".
  const hidden = [...text.toString().matchAll(/(\n\t.*)+/g)];
  return Decoration.set(hidden.map(({ index, 0: lines }) => Decoration.replace({}).range(index, index + lines.length)));
}

const foldKeys = [
  { key: "Mod-Shift-ArrowUp", run: (view: EditorView) => fold(view, foldsOfIndented(view.state.doc)) },
  { key: "Mod-Shift-ArrowDown", run: (view: EditorView) => fold(view, Decoration.none) },
];

function fold(view: EditorView, hidden: DecorationSet): boolean {
  view.dispatch({ effects: setFolds.of(hidden) });
  // Tells CodeMirror that the key is dealt with, so no later binding runs.
  return true;
}

let view: EditorView | undefined;

Object.assign(globalThis, {
  /** Where the application shows its documents. What it had there stays, unseen. */
  showLines(lines: string[]): void {
    const place = document.querySelector("main")!;
    view?.destroy();
    for (const shown of place.children) (shown as HTMLElement).style.display = "none";
    const keys = keymap.of([...foldKeys, indentWithTab, ...historyKeymap, ...defaultKeymap]);
    const extensions = [history(), keys, folds, EditorView.lineWrapping, theme];
    view = new EditorView({ parent: place, state: EditorState.create({ doc: lines.join("\n"), extensions }) });
  },

  /** From the caret on. */
  selectLines(count: number): void {
    const { doc, selection } = view!.state;
    const head = doc.line(doc.lineAt(selection.main.head).number + count).from;
    view!.dispatch({ selection: { anchor: selection.main.head, head }, scrollIntoView: true });
  },
});
