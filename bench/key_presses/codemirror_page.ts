import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { EditorState } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";

/** Text of the same size, width and line height as in a document of the application. */
const theme = EditorView.theme({
  "&": { height: "100vh", width: "720px", fontSize: "15px" },
  ".cm-scroller": { overflow: "auto", fontFamily: "sans-serif", lineHeight: "24px" },
  ".cm-line": { padding: "2px 0 2px 24px" },
});

Object.assign(globalThis, {
  showLines(lines: string[]): void {
    const keys = keymap.of([indentWithTab, ...historyKeymap, ...defaultKeymap]);
    const extensions = [history(), keys, EditorView.lineWrapping, theme];
    document.body.replaceChildren();
    new EditorView({ parent: document.body, state: EditorState.create({ doc: lines.join("\n"), extensions }) });
  },
});
