/*
 * Draws the line above a search portal's results, with its name, hints on what was found, and
 * buttons to refresh, arrange and edit the search. Stored facts are read reactively from the
 * portal, while a name being typed and a query being built stay in component state until they are
 * written. To open the builder from outside, the id of the portal is put into a shared variable;
 * the header with that id clears it and opens the popup, whose mounting settles the waiting
 * promise. Leaving the popup, or pressing Enter in the name, tries to bring the caret back to a
 * line beside the portal.
 */
import { dequal } from "dequal";
import { type ReactElement, useEffect, useRef, useState } from "react";
import { mountView } from "#client/editor/line/view/react_drawing.tsx";
import { outlinesOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import { EditorNodeType, type EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { orAfter, waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { searchQueryToText } from "#client/search/query/query_text.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import type { FocusId } from "#client/ui/focus/focus_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";
import { CustomizeIcon, InfoIcon, ListIcon, RefreshIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { MatchCount } from "./match_count.tsx";
import { PortalFilter } from "./portal_filter.tsx";
import { nameOfPortal, queryOfPortal, renamePortal } from "./portal_query.ts";
import { QueryBuilder } from "./query_builder.tsx";
import { findsNotes, STANDARD_QUERY, withoutBlanks } from "./query_edits.ts";
import { listsAllItMay, ResultLimit } from "./result_limit.tsx";
import { SameQueryTables } from "./same_query_tables.tsx";
import { useQueryWriting } from "./use_query_writing.ts";

/** A search portal that was made just now: its builder opens as soon as it is on screen. */
const portalToBuild = new ReactiveVar<string | undefined>(undefined, Object.is, "portalToBuild");

/** It may stand where nobody sees it. */
const LONGEST_OPENING_MS = 3000;

/**
 * Belongs to the latest call of openBuilderOf. Popups opened later call it again, which changes
 * nothing for a promise that is already settled.
 */
let onOpened: (() => void) | undefined;

/** Until one can type into it. */
export function openBuilderOf(portalId: string): Promise<void> {
  const isOpen = new Promise<void>((resolve) => {
    onOpened = resolve;
  });
  // Set after the promise is made, whose executor runs at once, so onOpened is in place before any
  // header can react to the id.
  portalToBuild.set(portalId);
  return orAfter(LONGEST_OPENING_MS, isOpen);
}

interface SearchPortalHeaderProps {
  portal: ZibObject;
  focusId: FocusId;
  /** Of the outline around it. */
  rootId: string;
  /**
   * Hides the buttons for the view and the builder and locks the name. Refreshing stays possible.
   */
  readOnly: boolean;
}

/** Answers what takes it away again. */
export function mountSearchPortalHeader(element: HTMLElement, props: SearchPortalHeaderProps): () => void {
  const { show, remove } = mountView(element);
  show(<SearchPortalHeader {...props} />);
  return remove;
}

function SearchPortalHeader({ portal, focusId, rootId, readOnly }: SearchPortalHeaderProps): ReactElement {
  const header = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const name = useReactive(() => nameOfPortal(portal.refind() ?? portal), [portal], "nameOfSearchPortal");
  const isEmpty = useReactive(() => findsNothing(portal.refind() ?? portal), [portal], "isSearchPortalEmpty");
  const isFull = useReactive(() => listsAllItMay(portal.refind() ?? portal), [portal], "isSearchPortalFull");
  const isNew = useReactive(() => portalToBuild.get() === portal._id, [portal], "portalToBuild");
  // Clearing the variable makes isNew false, so the effect runs a second time and returns at once.
  // The popup stays open, as isOpen no longer depends on the variable.
  useEffect(() => {
    if (!isNew) return;
    portalToBuild.set(undefined);
    setOpen(true);
  }, [isNew]);
  const writeOn = () => void holdingKeys(() => returnToLine(portal, focusId));
  const open = () => {
    setOpen(!isOpen);
    // isOpen is still the value from this render, so openings are recorded and closings are not. A
    // builder opened through portalToBuild isn't recorded either.
    if (!isOpen) void recordUsage("Queries");
  };
  return (
    <div ref={header} className="flex h-8 w-full items-center gap-0.5">
      <NameField {...{ portal, name, readOnly }} onEnter={writeOn} />
      {isEmpty && (
        // A search that has only begun has found nothing yet.
        <span className="shrink-0 animate-appear px-2 text-sm zq-clr-content-tertiary [animation-delay:1s] [animation-fill-mode:backwards]">
          {translate("{{count, number}} notes", { count: 0 })}
        </span>
      )}
      <PortalFilter portal={portal} readOnly={readOnly} />
      <SameQueryTables portal={portal} />
      {isFull && (
        <Tooltip
          interactive
          label={
            <div className="[&_a]:text-inherit">
              <ResultLimit limit={portal.getMaxSearchPortalResults()} rootId={rootId} />
            </div>
          }
        >
          <InfoIcon
            size={16}
            className="zq-clr-content-warning"
            aria-label={translate("Some items may not be displayed.")}
          />
        </Tooltip>
      )}
      <IconButton
        icon={RefreshIcon}
        label={translate("Refresh")}
        onClick={() => void portal.runSearchPortalQuery({ forceRun: true })}
      />
      {!readOnly && (
        <IconButton
          icon={ListIcon}
          label={translate("How the results are shown")}
          onClick={async ({ currentTarget }) =>
            (await import("./result_view_menu.ts")).showResultViewMenu(portal, currentTarget)
          }
        />
      )}
      {!readOnly && (
        <IconButton
          icon={CustomizeIcon}
          label={translate("Visual Query Builder")}
          data-cy="visual-query-builder-button"
          isActive={isOpen}
          onClick={open}
        />
      )}
      {isOpen && (
        <PortalQueryPopup
          portal={portal}
          anchor={header.current}
          focusId={focusId}
          onClose={() => {
            setOpen(false);
            writeOn();
          }}
        />
      )}
    </div>
  );
}

/**
 * The line that had the caret was drawn anew behind the query, so that nothing has it. It may stand on either side of the results,
 * which are notes that live elsewhere.
 */
async function returnToLine(portal: ZibObject, focusId: FocusId): Promise<void> {
  // What has the focus is looked at only after this tick, so that the closing popup or the blurred
  // field has let go of it.
  await waitOneTick();
  const outline = [...outlinesOnScreen].find(({ controller }) => controller.focus.focusId === focusId)?.controller;
  const node = outline?.tree.nodesOf(portal._id).find(({ nodeType }) => nodeType === EditorNodeType.PORTAL);
  // Who has pressed something else goes on there.
  if (!node || document.activeElement !== document.body) return;
  const { focus, tree } = outline!;
  const isLine = (each: EditorTreeNode) => each.nodeType === EditorNodeType.ZIB && each.portalId === node.portalId;
  // The nearest line after the portal and everything inside it. Comparing portalId keeps to lines
  // at the portal's own level, because its results belong to the portal itself.
  const below = tree.nodesAsList.slice(tree.endRow(node)).find(isLine);
  const above = tree.nodesAsList.slice(0, node.row).findLast(isLine);
  // With the caret last in the line above, that line gets it back. Otherwise the line below is
  // taken, and the one above only if there is none below.
  const hadCaret = above !== undefined && above.zibId === focus.lastFocusedZib?.zibId;
  const line = hadCaret ? above : (below ?? above);
  // Who has just set up a search looks at what it has found.
  if (line) outline!.display?.focusOutOfView(line);
}

interface NameFieldProps {
  portal: ZibObject;
  name: string;
  readOnly: boolean;
  onEnter(): void;
}

/** Says what is listed. Without a name it says what can be done. */
function NameField({ portal, name, readOnly, onEnter }: NameFieldProps): ReactElement {
  // Undefined means that nobody is typing, and the stored name shows through. An empty text is
  // something typed, so a name can be cleared.
  const [typed, setTyped] = useState<string>();
  const finish = async () => {
    // The reset shows only in the next render; typed keeps its value within this call, so the
    // comparison after it still sees what was entered. For the name "Trip", typing "Trip " writes
    // nothing.
    setTyped(undefined);
    if (typed !== undefined && typed.trim() !== name) await renamePortal(portal, typed.trim());
  };
  // Text that has been typed but not yet blurred counts as unwritten, and finish is what writes
  // it.
  useUnwrittenWork(() => typed !== undefined, finish);
  return (
    <input
      aria-label={translate("Name of the search")}
      placeholder={readOnly ? "" : translate("Name this search")}
      readOnly={readOnly}
      value={typed ?? name}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={finish}
      onKeyDown={(event) => {
        // The outline around it hears every key.
        event.stopPropagation();
        // An Enter that merely confirms a word in an input method must not end the editing.
        if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
        // Blurring runs finish through onBlur, which starts the renaming. It also leaves the focus
        // on the body, without which returnToLine would do nothing.
        event.currentTarget.blur();
        onEnter();
      }}
      className="h-full min-w-0 flex-1 truncate bg-transparent pl-1 font-semibold outline-none placeholder:font-normal placeholder:zq-clr-content-tertiary"
    />
  );
}

interface PortalQueryPopupProps {
  portal: ZibObject;
  anchor: HTMLElement | null;
  focusId: FocusId;
  onClose(): void;
}

/**
 * Needs an anchor that is mounted inside an element of class outline-portal. The header sees to
 * the first part: isOpen starts as false, so its ref is filled before the popup is first drawn.
 */
function PortalQueryPopup({ portal, anchor, focusId, onClose }: PortalQueryPopupProps): ReactElement {
  // Read once on opening. The builder starts from it, while the state below follows the edits for
  // the match count and the query context.
  const [stored] = useState(() => queryOfPortal(portal));
  const [query, setQuery] = useState<SearchQuery>(stored ?? STANDARD_QUERY);
  // Starts with the text of the query as opened, so opening and closing without an edit writes
  // nothing, even where the standard query stands in for a missing one.
  const written = useRef(textOf(query));
  const writeSoon = useQueryWriting(async (next) => {
    const text = textOf(next);
    // A new condition changes nothing until it has a value.
    if (dequal(text, written.current)) return;
    // Noted before the await, so that an edit arriving while this one is being stored is compared
    // with the newest text.
    written.current = text;
    await portal.setSearchPortalQuery(text);
  });
  // Runs once, after the popup is mounted, and ends the wait in openBuilderOf.
  useEffect(() => onOpened?.(), []);
  const frame = anchor?.closest(".outline-portal");
  // Above the results, which follow each edit, unless that would be over the title of the document.
  const [isBelow] = useState(() => isMoreRoomBelow(anchor!, frame!));
  // The side was settled on opening and is kept, so the popup doesn't jump across when an edit
  // changes the length of the results. Its width is that of the portal plus 24px, but at least
  // 420px and at most the window less 16px: a portal of 600px gives 624px, one of 300px gives
  // 420px.
  return (
    <Popup
      anchor={isBelow ? boxBelow(anchor!, frame!) : frame!}
      placement={isBelow ? "bottom" : "top"}
      onClose={onClose}
      aria-label={translate("Visual Query Builder")}
      className="max-h-[60vh]"
    >
      <div style={{ width: `min(${Math.max(420, (frame?.clientWidth ?? 0) + 24)}px, 100vw - 16px)` }}>
        <QueryBuilder
          query={stored}
          setQuery={(next) => {
            // The state changes at once so that the count follows, while storing is left to
            // writeSoon.
            setQuery(next);
            writeSoon(next);
          }}
          focusId={focusId}
          queryContext={{ rootQuery: query, searchPortalZib: portal }}
          allowSecondaryFilter
          footer={<MatchCount query={query} knowledgeBaseId={portal.owner} />}
        />
      </div>
    </Popup>
  );
}

/** As wide as the whole portal. */
function boxBelow(header: Element, frame: Element) {
  // Measures anew on each call, so the box stays right after scrolling. A frame at left 100 with
  // width 600 and a header at top 200 with height 32 give a box at 100, 200 of 600 by 32.
  const getBoundingClientRect = () => {
    const { left, width } = frame.getBoundingClientRect();
    const { top, height } = header.getBoundingClientRect();
    return new DOMRect(left, top, width, height);
  };
  return { getBoundingClientRect, element: frame };
}

/** It may also stand at a query that nobody has written yet. */
function findsNothing(portal: ZibObject): boolean {
  // Without a query, or with one that findsNotes turns down, the answer is false, so an unfinished
  // search isn't said to have found 0 notes.
  const query = queryOfPortal(portal);
  return (
    query !== undefined && findsNotes(query) && portal.directlyIncludedZibIds().length + portal.numChildren() === 0
  );
}

function isMoreRoomBelow(header: Element, frame: Element): boolean {
  // In a window 900 high, a header ending at 300 leaves 600 below; with the frame starting at 260,
  // the popup goes below. Equal room puts it above.
  return innerHeight - header.getBoundingClientRect().bottom > frame.getBoundingClientRect().top;
}

/**
 * Blank conditions are dropped before the conversion, so adding an empty one gives the same text
 * as before and is not stored.
 */
const textOf = (query: SearchQuery) => searchQueryToText(withoutBlanks(query));
