/*
 * Draws the sidebar's list of documents and lets the user open, fold, create and drag them. The
 * sections come from the graph and are flattened into rows of equal height, of which `VirtualRows`
 * draws those it needs. Since all rows are equally high, a pointer position converts to a row by
 * division, and a drop place back to pixels by multiplication. A drag only computes a place; the
 * move itself is made on release.
 */
import {
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  useMemo,
  useRef,
  useState,
} from "react";
import { followPointer } from "#client/editor/outline/pointer_gesture.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, ChevronRightIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { createMenu } from "../documents/create_menu.ts";
import { documentMenu } from "../documents/document_menu.ts";
import { iconOf, openDocument, openInNewTab, titleOf, useZib } from "../documents/documents.ts";
import { useGraphAnswer } from "../documents/use_graph_answer.ts";
import { scrollerAround, VirtualRows } from "../screen/virtual_rows.tsx";
import { panes } from "../tabs/window_tabs.ts";
import { type DropPlace, dropPlaceAt, type ListedDocument, rowsOf } from "./document_rows.ts";
import { documentSections } from "./document_sections.ts";
import { moveDocument } from "./move_document.ts";
import { rowLook } from "./sidebar_row.tsx";

/**
 * In pixels, and bound to the class `h-8` on headings and rows. If one changes without the other,
 * drops land on the wrong row.
 */
const ROW_HEIGHT = 32;
const INDENT = 18;

/** The pinned documents, and the tree of documents and folders. Documents are moved by dragging them. */
export function DocumentList(): ReactElement {
  const sections = useGraphAnswer(documentSections);
  const rows = useMemo(() => rowsOf(sections), [sections]);
  const { openIds, currentId } = useReactive(openDocuments, [], "openDocuments");
  const list = useRef<HTMLDivElement>(null);
  const [drop, setDrop] = useState<DropPlace>();

  // Starts on the press of a row and follows the pointer until the end of the gesture. Only the
  // main mouse button drags; touch and pen are left alone.
  const drag = (press: PointerEvent, zibId: string) => {
    if (press.button !== 0 || press.pointerType !== "mouse") return;
    // Kept beside the state because `end` belongs to the render in which the press happened and
    // would see the old `drop`. The state only draws the marker.
    let place: DropPlace | undefined;
    followPointer(press.nativeEvent, scrollerAround(list.current!), {
      begin: () => true,
      move(_, y) {
        // The list's top is measured on each move, as scrolling shifts it. A pointer 112 pixels
        // below it gives 3.5, the middle of row 3; the fraction tells `dropPlaceAt` where within
        // the row it is.
        place = dropPlaceAt(rows, zibId, (y - list.current!.getBoundingClientRect().top) / ROW_HEIGHT);
        setDrop(place);
        return true;
      },
      end(isReleased) {
        setDrop(undefined);
        // A cancelled gesture, or one without a valid place, moves nothing.
        if (isReleased && place && sections) void moveDocument(zibId, place, sections);
      },
    });
  };
  const renderRow = (index: number) => {
    const row = rows[index];
    if ("heading" in row) {
      return (
        <Heading key={row.heading} text={row.heading}>
          {!row.isPinned && <CreateMenu />}
        </Heading>
      );
    }
    const { zibId } = row.document;
    // Whether the row is pinned is part of the key, which keeps the rows apart when one document
    // is listed both as pinned and in the tree.
    return (
      <DocumentRow
        key={`${zibId}.${row.isPinned}`}
        {...row}
        isCurrent={zibId === currentId}
        isOpen={openIds.has(zibId)}
        isDropTarget={drop?.isInto === true && drop.row === index}
        onPress={(event) => drag(event, zibId)}
      />
    );
  };
  // Dropping into a row outlines that row, while dropping between rows draws this line. For row 3
  // at depth 2 it lies 94 pixels down (3 * 32 - 2) and starts 44 from the left (8 + 2 * 18).
  return (
    <div ref={list} className="relative">
      <VirtualRows count={rows.length} rowHeight={ROW_HEIGHT} renderRow={renderRow} />
      {drop && !drop.isInto && (
        <div
          className="pointer-events-none absolute right-0 h-0.5 rounded-full bg-(--content-accent)"
          style={{ top: drop.row * ROW_HEIGHT - 2, left: 8 + drop.depth * INDENT }}
        />
      )}
    </div>
  );
}

/**
 * Runs inside `useReactive`, so the marks on the rows follow the panes. Without a focused pane no
 * row is current.
 */
function openDocuments() {
  const focused = panes.panes.get(panes.focusedPaneId ?? "");
  return { openIds: new Set(panes.openDocumentIds), currentId: focused?.zibId };
}

function Heading({ text, children }: { text: string; children?: ReactNode }): ReactElement {
  return (
    <div className="group/heading flex h-8 items-end pb-1 pl-2 font-semibold text-xs tracking-[0.02em] zq-clr-content-tertiary">
      <span className="flex-1">{translate(text)}</span>
      {children}
    </div>
  );
}

/** Shows with the pointer on the heading, or the keyboard focus. */
function CreateMenu(): ReactElement {
  return (
    <Menu options={createMenu}>
      <IconButton
        icon={PlusIcon}
        size="small"
        label={translate("New document or folder")}
        className="-mb-1 opacity-0 focus-visible:opacity-100 group-hover/heading:opacity-100 aria-expanded:opacity-100"
      />
    </Menu>
  );
}

/**
 * Extends the listed document with what depends on the panes and on the drag.
 */
interface DocumentRowProps extends ListedDocument {
  /** In the focused pane. */
  isCurrent: boolean;
  /** In any pane. */
  isOpen: boolean;
  /**
   * True only for a drop into this row, not for one beside it.
   */
  isDropTarget: boolean;
  onPress(event: PointerEvent): void;
}

function DocumentRow({ document, depth, isCurrent, isOpen, isDropTarget, onPress }: DocumentRowProps): ReactElement {
  const zib = useZib(document.zibId);
  const DocumentIcon = iconOf(zib, document.isFolder);
  const Chevron = document.toggledOpen ? ChevronDownIcon : ChevronRightIcon;
  // The open state is stored on the document itself and not in the component, so the new arrow and
  // the changed rows arrive through the graph.
  const toggle = () => void zib?.update({ [ZibFieldKeys.FOLDER_OPEN]: !document.toggledOpen });
  // Ctrl or Cmd opens a new tab and wins over Shift, which opens a new pane. Until the document
  // has loaded, a click does nothing.
  const open = (event: MouseEvent) => {
    if (!zib) return;
    if (event.ctrlKey || event.metaKey) openInNewTab(zib);
    else openDocument(zib, { inNewPane: event.shiftKey });
  };
  // A folder's text is indented 22 pixels more to make room for its arrow: at depth 2 the text
  // starts at 66, and the arrow reaches from 40 to 62. The arrow is a sibling of the row's button,
  // as buttons must not be nested, so a click on it does not open the folder's page.
  return (
    <div className="relative h-8">
      <button
        type="button"
        data-row
        aria-current={isCurrent ? "page" : undefined}
        aria-expanded={document.isFolder ? document.toggledOpen : undefined}
        className={`${rowLook(isCurrent, isOpen)} ${isDropTarget ? "outline-(--border-accent) outline-2 -outline-offset-2" : ""}`}
        style={{ paddingLeft: 8 + depth * INDENT + (document.isFolder ? 22 : 0) }}
        onPointerDown={onPress}
        onClick={open}
        onAuxClick={(event) => event.button === 1 && zib && openInNewTab(zib)}
        onContextMenu={(event) => zib && showContextMenu(event, documentMenu(zib))}
        onKeyDown={(event) => {
          // Only the arrow key that changes something counts: right opens a closed folder, left
          // closes an open one.
          if (document.isFolder && event.key === (document.toggledOpen ? "ArrowLeft" : "ArrowRight")) toggle();
        }}
      >
        <DocumentIcon size={16} />
        <span className="min-w-0 flex-1 truncate">{zib && titleOf(zib)}</span>
      </button>
      {document.isFolder && (
        <button
          type="button"
          // The arrow keys do the same on the row.
          tabIndex={-1}
          aria-label={document.toggledOpen ? translate("Close folder") : translate("Open folder")}
          className="absolute top-1 grid size-[22px] place-items-center rounded-xs zq-clr-content-secondary hover:zq-clr-content-primary"
          style={{ left: 4 + depth * INDENT }}
          onClick={toggle}
        >
          <Chevron size={14} />
        </button>
      )}
    </div>
  );
}
