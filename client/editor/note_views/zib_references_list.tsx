/*
 * Lists the places that refer to a note and goes to the chosen one. Lines and documents are joined
 * into one array, and a single index into it serves the highlight, the keys, the pointer and the
 * jump. Only the first part of the array is drawn, and it grows with scrolling.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { moveActiveIndex, type Suggestion, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { endHighlightOf, highlightReferencesTo } from "../references/highlighted_references.ts";
import { FullZibViewerWithStub } from "./zib_text_view.tsx";

interface ZibReferencesListProps {
  /** The note that they lead to. */
  searchZib: ZibObject;
  /** They name it or are tagged with it. */
  lines: readonly ZibObject[];
  /** They show it in a portal. */
  documents: readonly ZibObject[];
  /** Before the user goes to one of them. */
  onChoose(): void;
}

/** Each row reads the way to its note. More come when the user gets near the end. */
const ROWS_AT_ONCE = 50;

export function ZibReferencesList({ searchZib, lines, documents, onChoose }: ZibReferencesListProps): ReactElement {
  const [activeIndex, setActiveIndex] = useState(0);
  const [numShown, setNumShown] = useState(ROWS_AT_ONCE);
  // The references stay highlighted as long as the list is on screen. For another note the cleanup
  // ends the old highlight before the new one begins.
  useEffect(() => {
    highlightReferencesTo(searchZib._id);
    return () => endHighlightOf(searchZib._id);
  }, [searchZib]);

  // Lines must come first: an index below `lines.length` means a line. With 3 lines and 2
  // documents, index 3 is the first document.
  const zibs = [...lines, ...documents];
  const rows = zibs.slice(0, numShown).map((zib, index): Suggestion => {
    const isDocument = index >= lines.length;
    // The same note can be both a line and a document, so the id begins with which of the two the
    // row is.
    return {
      id: `${isDocument} ${zib._id}`,
      label: (
        <FullZibViewerWithStub
          zib={zib}
          className="font-normal"
          dontBold
          singleLine
          renderSmallImages
          preventClickingZibReferences
        />
      ),
      group: isDocument ? translate("Shown in a portal") : undefined,
    };
  });
  // A line is opened itself. For a document the note that was searched for is opened, within that
  // document.
  const go = (index: number) => {
    onChoose();
    void (index < lines.length ? zibs[index].goToZib() : searchZib.goToZib({ documentIdOverride: zibs[index]._id }));
  };
  // The arrows move among the rows drawn so far. Keys that aren't used here keep their usual
  // effect.
  const onKeyDown = (event: KeyboardEvent) => {
    const next = moveActiveIndex(event.key, activeIndex, rows.length);
    if (next !== undefined) setActiveIndex(next);
    else if (event.key === "Enter" && rows.length > 0) go(activeIndex);
    else return;
    event.preventDefault();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it holds the focus for the list in it
    <div data-autofocus tabIndex={-1} onKeyDown={onKeyDown} className="w-[400px] max-w-full outline-none">
      <div className="px-3.5 pt-2.5 font-semibold">
        {zibs.length === 1
          ? translate("1 reference")
          : translate("{{count, number}} references", { count: zibs.length })}
      </div>
      <div
        className="max-h-[min(500px,60vh)] overflow-y-auto"
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          // True once less than one view height is left below. With a height of 500 and 2000 of
          // content, scrolling past 1000 raises the rows from 50 to 100.
          if (scrollTop + 2 * clientHeight > scrollHeight && numShown < zibs.length)
            setNumShown(numShown + ROWS_AT_ONCE);
        }}
      >
        {rows.length === 0 ? (
          <div className="px-3.5 py-2 zq-clr-content-tertiary">{translate("None")}</div>
        ) : (
          <SuggestionList
            aria-label={translate("References")}
            suggestions={rows}
            activeIndex={activeIndex}
            onActivate={setActiveIndex}
            onChoose={go}
          />
        )}
      </div>
    </div>
  );
}
