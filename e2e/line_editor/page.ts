/*
 * Puts line editors on a bare page and hands them to a test through `window.linePage`, with small
 * stubs for what an editor needs around it. Texts given to `show` are drawn as static lines, and a
 * press on a line, or a call of `mount`, makes it live. What an editor writes lands in `stored`
 * and what it asks of its owner in `calls`, so a test can read both after its key presses.
 * `showInReact` uses the same page for one field whose text lives in React state.
 */
import { createElement, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { InlineLookup, type Lookup } from "#client/editor/line/input/inline_lookup.ts";
import { typingShortcuts } from "#client/editor/line/input/typing_shortcuts.ts";
import { isTextItem } from "#client/editor/line/items/items.ts";
import * as transforms from "#client/editor/line/items/transforms.ts";
import * as visualMoves from "#client/editor/line/items/visual_moves.ts";
import { type LineEditor, mountLineEditor } from "#client/editor/line/line_editor.ts";
import type { LineEditorInputs } from "#client/editor/line/line_inputs.ts";
import { itemDrawings } from "#client/editor/line/needs.ts";
import { RichTextEditor3 } from "#client/editor/line/rich_text_editor3.tsx";
import { renderLine } from "#client/editor/line/view/draw_line.ts";
import { drawWithReact } from "#client/editor/line/view/react_drawing.tsx";
import { zibTexts } from "#client/model/rich_text/zib_texts.ts";
import { type ImageElement, type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { provide } from "#libs/shared/service.ts";
import "./page.css";

provide(itemDrawings, {
  [RichTextElementKind.IMAGE]: drawWithReact<ImageElement>(({ url }) => createElement("mark", {}, url)),
});
// Each id is found at once, without loading: a reference to `a` reads "ref a".
provide(zibTexts, {
  find: (id) => ({ key: [`ref ${id}`], aliases: [] }),
  load: async () => {},
});

/** A small outline: static lines, of which a press makes one live. */
const linePage = {
  editors: [] as LineEditor[],
  stored: [] as RichText[],
  /** What the editors asked of their owner. */
  calls: [] as string[],
  /** The lookup of the line mounted last, what its popup shows, and whether that finds anything. */
  lookup: undefined as InlineLookup | undefined,
  shownLookup: undefined as Lookup | undefined,
  hasResults: true,
  transforms,
  visualMoves,

  show(texts: RichText[]): void {
    for (const editor of linePage.editors) editor?.dispose();
    const lines = document.querySelector("#lines")!;
    lines.replaceChildren();
    // The object is changed in place because `window` and the closures below hold it. The copy of
    // `texts` keeps later edits out of the caller's array.
    Object.assign(linePage, { editors: [], stored: [...texts], calls: [], shownLookup: undefined, hasResults: true });
    for (const [index, text] of texts.entries()) {
      const line = lines.appendChild(document.createElement("div"));
      line.id = `line-${index}`;
      renderLine(line, text);
      line.addEventListener("pointerdown", () => linePage.mount(index), { once: true });
    }
  },

  draw(text: RichText): HTMLElement {
    const line = document.createElement("div");
    renderLine(line, text);
    return line;
  },

  mount(index: number): LineEditor {
    const element = document.querySelector<HTMLElement>(`#line-${index}`)!;
    // A line that was mounted by a call still has its press listener, so a second mount must give
    // back the editor that is there.
    linePage.editors[index] ??= mountLineEditor(element, linePage.inputs(index));
    return linePage.editors[index];
  },

  /** A field in a React view that keeps its text in its own state, and shows how long it is. */
  showInReact(text: RichText, ...tagIds: string[]): void {
    linePage.show([]);
    function Field() {
      const [shown, setShown] = useState(text);
      const [tags, setTags] = useState<readonly string[]>(tagIds);
      linePage.stored = [shown];
      // A null, as React passes when a ref is detached, leaves the last editor in `editors`.
      const editorRef = (editor: LineEditor | null) => {
        if (editor) linePage.editors[0] = editor;
      };
      const editor = createElement(RichTextEditor3, {
        text: shown,
        setText: setShown,
        placeholder: "Front",
        editorRef,
        tags,
        setTags,
        onTagsModified: () => linePage.calls.push("tags"),
      });
      return createElement("label", {}, editor, `${shown.length} items`);
    }
    const host = document.querySelector("#lines")!.appendChild(document.createElement("div"));
    // Without `flushSync` the first render could come after this method has returned, and a test
    // would find no field.
    flushSync(() => createRoot(host).render(createElement(Field)));
  },

  inputs(index: number): LineEditorInputs {
    // `push` gives the new length, which is at least 1, so every request is noted and answered
    // with true.
    const call = (name: string) => linePage.calls.push(name) > 0;
    return {
      text: linePage.stored[index],
      setText: (richText) => {
        linePage.stored[index] = richText;
      },
      plugins: [
        () => ({
          // An item that is not text counts as one character: "a", an image and "mark" join to
          // "a-mark", which decorates 2 to 6. Only the first "mark" is found.
          getDecorations(items, output) {
            const startOffset = items
              .map((item) => (isTextItem(item) ? item.text : "-"))
              .join("")
              .indexOf("mark");
            if (startOffset >= 0) output.push({ startOffset, endOffset: startOffset + 4, decoration: "found" });
          },
        }),
        typingShortcuts({
          onSelectDelimiter: (sequence) => call(`delimiter ${sequence}`),
          hasNoBullet: () => true,
          onSetNoBullet: () => call("bullet"),
        }),
        (line) => {
          const popup = {
            show: (lookup: Lookup | undefined) => {
              linePage.shownLookup = lookup;
            },
            // Read at each call, so a test can change `hasResults` while the popup is open.
            hasResults: () => linePage.hasResults,
            onKeyDown: () => false,
          };
          linePage.lookup = new InlineLookup(line, popup, () => ({ reference: "[", tag: "#", doubleSlash: false }));
          return linePage.lookup;
        },
      ],
      onPressedEnter: () => call("enter"),
      tryMergeWithRelative: (offset) => call(`merge ${offset}`),
      onLeave: (direction) => call(`leave ${direction}`),
    };
  },
};

declare global {
  interface Window {
    linePage: typeof linePage;
  }
}
window.linePage = linePage;
