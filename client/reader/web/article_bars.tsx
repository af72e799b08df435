/*
 * Shows up to two bars over an article, one for the selected words and one for an opened
 * highlight. Both follow values held by the `ArticleReader`, and the component keeps no state of
 * its own: its handlers call the reader, and the bars come and go as those values change. New
 * highlights and clozes both go through `reader.addHighlight`.
 */
import type { ReactElement, ReactNode } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { chooseHighlightColor } from "../highlights/highlight_zibs.ts";
import { makeClozeFromSelection } from "../view/cloze_from_selection.ts";
import { HighlightActions } from "../view/highlight_actions.tsx";
import { SelectionActions } from "../view/selection_actions.tsx";
import type { ArticleReader } from "./article_reader.ts";

/** The bars over an article: that of the selection, and that of the highlight that was clicked. */
export function ArticleBars({ source, reader }: { source: ZibObject; reader: ArticleReader }): ReactElement {
  // `left` and `top` go to an element with a fixed position, so they are measured from the window
  // and not from the article.
  const selection = reader.selection.useHook();
  // Carries its own `rect`, which the popup uses as anchor in place of an element.
  const open = reader.openHighlight.useHook();
  // The popup depends on this same value, so emptying it is what closes it.
  const close = () => reader.openHighlight.set(undefined);
  return (
    <>
      {selection && (
        <div
          role="toolbar"
          aria-label={translate("Selected text")}
          className="fixed z-10 flex animate-appear items-center rounded-md p-1 text-ui font-medium shadow-50 zq-clr-background-elevated"
          style={{ left: selection.left, top: selection.top }}
          // The selection stays.
          onMouseDown={(event) => event.preventDefault()}
        >
          <SelectionActions
            source={source}
            text={selection.text}
            onDone={() => reader.clearSelection()}
            onHighlight={(colour) => {
              // Not awaited. The mark gets its colour as an argument below and does not depend on
              // when this call finishes.
              void chooseHighlightColor(undefined, colour);
              void reader.addHighlight(selection, colour);
            }}
            onCloze={() => void makeClozeFromSelection(selection, () => reader.addHighlight(selection))}
            onCopy={() => {
              // The words come from the `selection` of this render, so clearing the live one right
              // after does not change what is copied.
              void navigator.clipboard.writeText(selection.text);
              reader.clearSelection();
            }}
          />
        </div>
      )}
      {open && (
        <Popup
          anchor={{ getBoundingClientRect: () => open.rect }}
          placement="bottom"
          onClose={close}
          role="dialog"
          aria-label={translate("Highlight")}
        >
          <Bar>
            <HighlightActions
              source={source}
              highlight={open.highlight.zib}
              close={close}
              remove={() => reader.removeHighlight(open.highlight)}
            />
          </Bar>
        </Popup>
      )}
    </>
  );
}

const Bar = ({ children }: { children: ReactNode }) => <div className="flex items-center p-1">{children}</div>;
