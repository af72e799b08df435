/*
 * Draws the sidebar's documents as rows of one fixed height. The graph's sections and the user's
 * configuration become one flat array through rowsOf, and the index in it is what drawing,
 * scrolling, drop marks and moves by key have in common. A drag or Alt with an arrow key is turned
 * into a DropPlace, which moveDocument carries out. Nothing is reordered here: the rows change
 * when the sections do.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { followPointer } from "#client/editor/outline/pointer/pointer_gesture.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { scrollerAround, VirtualRows } from "#client/ui/display/virtual_rows.tsx";
import { moveInLongList } from "#client/ui/focus/row_keys.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, ChevronRightIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { createMenu } from "../documents/create_menu.ts";
import { openRow } from "../documents/open_row.ts";
import { useGraphAnswer } from "../documents/use_graph_answer.ts";
import { iconOf, useZib } from "../looks/note_look.ts";
import { panes } from "../tabs/window_tabs.ts";
import {
  type DropPlace,
  dropPlaceAt,
  type ListedDocument,
  placeBeside,
  type DocumentRow as Row,
  rowsOf,
} from "./document_rows.ts";
import { documentSections } from "./document_sections.ts";
import { rowLook } from "./sidebar_row.tsx";

/**
 * In pixels. It has to agree with the h-8 of Heading and DocumentRow, because positions are
 * calculated from it and not measured: a pointer 112 pixels below the top of the list is at 112 /
 * 32 = 3.5, the middle of the fourth row.
 */
const ROW_HEIGHT = 32;
/**
 * Pixels for each level of depth. The row's padding, the folder's button and the line that marks a
 * drop all use it, which keeps them aligned.
 */
const INDENT = 18;

/** The pinned documents, and the tree of documents and folders. Documents are moved by dragging them. */
export function DocumentList(): ReactElement {
  const sections = useGraphAnswer(documentSections);
  const configuration = settingsTable.sidebarConfiguration.useHook();
  // Memoized because useRowInView has the array among its dependencies: a new one with each render
  // would run its effect each time.
  const rows = useMemo(() => rowsOf(sections, configuration), [sections, configuration]);
  const { openIds, currentId } = useReactive(openDocuments, [], "openDocuments");
  const list = useRef<HTMLDivElement>(null);
  const [drop, setDrop] = useState<DropPlace>();
  useRowInView(list, rows, currentId);

  const drag = (press: PointerEvent, zibId: string) => {
    // Other buttons, touch and pen start no drag.
    if (press.button !== 0 || press.pointerType !== "mouse") return;
    const scroller = scrollerAround(list.current!);
    // Kept beside the state because the handlers below belong to the render in which the press
    // began and would go on seeing its old `drop`. They use the rows and sections of that render
    // too.
    let place: DropPlace | undefined;
    followPointer(press.nativeEvent, scroller, {
      begin: () => true,
      move(x, y) {
        // Who drags it out into the text does not mean the folder at the same height.
        const { left, right } = scroller.getBoundingClientRect();
        const isInList = x >= left && x <= right;
        // The rectangle of the list moves with scrolling, so the scroll offset is already in it.
        // With the top of the list at -64 and the pointer at 48, the position is 112 / 32 = 3.5.
        const position = (y - list.current!.getBoundingClientRect().top) / ROW_HEIGHT;
        place = isInList ? dropPlaceAt(rows, zibId, position) : undefined;
        setDrop(place);
        return isInList;
      },
      end(isReleased) {
        setDrop(undefined);
        // A gesture that was broken off, left the list, or ended where dropPlaceAt allows nothing
        // moves no document.
        if (isReleased && place && sections) void moveDocument(zibId, place, sections);
      },
    });
  };
  const moveByKey = (index: number, step: -1 | 1) => {
    // Headings, pinned rows and the first or last of its siblings give no place, so the cast below
    // is reached with a listed document only.
    const place = placeBeside(rows, index, step);
    if (place && sections) void moveDocument((rows[index] as ListedDocument).document.zibId, place, sections);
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
    // A pinned document that lies in a folder can be listed above and again in the tree, so its id
    // alone would not be a unique key.
    return (
      <DocumentRow
        key={`${zibId}.${row.isPinned}.${row.depth}`}
        {...row}
        isCurrent={zibId === currentId}
        isOpen={openIds.has(zibId)}
        isDropTarget={drop?.isInto === true && drop.row === index}
        onPress={(event) => drag(event, zibId)}
        onMove={(step) => moveByKey(index, step)}
      />
    );
  };
  // The line for a drop between rows lies on the upper edge of drop.row and begins at the depth
  // that the document would get: for row 4 at depth 1 that is 4 * 32 - 2 = 126 pixels down and 8 +
  // 18 = 26 pixels in.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its rows have the focus
    <div ref={list} className="relative" onKeyDown={moveInLongList}>
      <VirtualRows count={rows.length} rowHeight={ROW_HEIGHT} renderRow={renderRow} />
      {drop && !drop.isInto && (
        <div
          className="pointer-events-none absolute end-0 h-0.5 rounded-full bg-(--content-accent)"
          style={{ top: drop.row * ROW_HEIGHT - 2, insetInlineStart: 8 + drop.depth * INDENT }}
        />
      )}
    </div>
  );
}

/** Once for each document that the user goes to, as soon as it is listed: after that the list is the user's to scroll. */
function useRowInView(list: RefObject<HTMLElement | null>, rows: readonly Row[], zibId: string | undefined): void {
  const shownId = useRef<string>(undefined);
  useEffect(() => {
    if (zibId === shownId.current) return;
    // The first match counts, so a document that is also pinned is shown in its pinned row.
    const index = rows.findIndex((row) => "document" in row && row.document.zibId === zibId);
    // A pane without a document gives undefined, which matches no row and leaves shownId as it is.
    // Coming back to the same document then does not scroll.
    if (index < 0) return;
    // Set only once the row is found, so a document in a closed folder is looked for again with
    // the next rows. Set before the check for the pointer and the focus, so what is skipped there
    // is not scrolled to later.
    shownId.current = zibId;
    const view = scrollerAround(list.current!);
    // The user has chosen a row there, perhaps another one of the same document.
    if (view.matches(":hover, :focus-within")) return;
    const top = index * ROW_HEIGHT;
    // Scrolls no further than needed and leaves one row of room. Row 20 begins at 640; in a view
    // 400 high scrollTop may lie between 640 + 64 - 400 = 304 and 640 - 32 = 608. So 0 becomes
    // 304, 1000 becomes 608, and 450 stays.
    view.scrollTop = Math.min(top - ROW_HEIGHT, Math.max(view.scrollTop, top + 2 * ROW_HEIGHT - view.clientHeight));
  }, [list, rows, zibId]);
}

function openDocuments() {
  const focused = panes.focusedPane;
  return { openIds: new Set(panes.openDocumentIds), currentId: focused?.zibId };
}

function Heading({ text, children }: { text: string; children?: ReactNode }): ReactElement {
  return (
    <div className="group/heading flex h-8 items-end pb-1 ps-2 font-semibold text-xs tracking-[0.02em] zq-clr-content-tertiary">
      <span className="flex-1">{translate(text)}</span>
      {children}
    </div>
  );
}

/** Shows with the pointer on the heading. */
function CreateMenu(): ReactElement {
  return (
    <Menu options={createMenu}>
      <IconButton
        icon={PlusIcon}
        size="small"
        label={translate("New document or folder")}
        // The keyboard has the same at the foot of the sidebar.
        tabIndex={-1}
        className="-mb-1 opacity-0 group-hover/heading:opacity-100 aria-expanded:opacity-100"
      />
    </Menu>
  );
}

/** Nobody needs it with the first screen. */
const menuOf = async (zib: ZibObject) => (await import("../documents/document_menu.ts")).documentMenu(zib);

interface DocumentRowProps extends ListedDocument {
  /** In the focused pane. */
  isCurrent: boolean;
  /** In any pane. */
  isOpen: boolean;
  /**
   * Only for a drop into this document. A drop between rows is marked by the line that the list
   * draws.
   */
  isDropTarget: boolean;
  onPress(event: PointerEvent): void;
  /** Before the document above it, or behind the one below. */
  onMove(step: -1 | 1): void;
}

function DocumentRow(props: DocumentRowProps): ReactElement {
  const { document, depth, isCurrent, isOpen, isDropTarget, onPress, onMove } = props;
  const zib = useZib(document.zibId);
  // Without a zib there is no title, and toggling and the context menu do nothing, but the row
  // still stands with what the graph knows of it.
  const title = useReactive(
    () => zib && titleOrUntitledAsyncReactive(zib.reactOnUpdates() ?? zib),
    [zib],
    "titleOfDocumentRow",
  );
  const DocumentIcon = iconOf(zib, document.isFolder, document.toggledOpen);
  const Chevron = document.toggledOpen ? ChevronDownIcon : ChevronRightIcon;
  // There is no local state to flip: FOLDER_OPEN is among the fields for which documentSections
  // asks the graph again, and toggledOpen comes with that answer. The change is kept out of undo.
  const toggle = () =>
    void zib?.update({ [ZibFieldKeys.FOLDER_OPEN]: !document.toggledOpen }, { dontAddToUndoRedo: true });
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { altKey, currentTarget, key } = event;
    // Rows are indented from the right in right-to-left text, so the arrows change places. In
    // left-to-right text ArrowRight opens a closed folder, and ArrowLeft closes an open one or
    // else goes to the parent's row.
    const [inward, outward] = currentTarget.matches(":dir(rtl)")
      ? ["ArrowLeft", "ArrowRight"]
      : ["ArrowRight", "ArrowLeft"];
    // Alt is dealt with first, so that Alt with a sideways arrow neither toggles a folder nor
    // moves the focus.
    if (altKey && (key === "ArrowUp" || key === "ArrowDown")) onMove(key === "ArrowUp" ? -1 : 1);
    else if (altKey) return;
    else if (document.isFolder && key === (document.toggledOpen ? outward : inward)) toggle();
    else if (key === outward && depth > 0) rowOf(document.parentDocumentId, currentTarget)?.focus();
    else return;
    // Reached only by keys that were used above. The others have returned, and the browser keeps
    // its own action for them.
    event.preventDefault();
  };
  // The folder's button lies over the row as a sibling, since a button may not contain another.
  // The padding leaves 22 pixels for it: at depth 2 it begins at 4 + 36 = 40, and the folder's
  // icon at 8 + 36 + 22 = 66.
  return (
    <div className="relative h-8">
      <button
        type="button"
        data-row={document.zibId}
        aria-current={isCurrent ? "page" : undefined}
        aria-expanded={document.isFolder ? document.toggledOpen : undefined}
        className={`${rowLook(isCurrent, isOpen)} ${isDropTarget ? "outline-(--border-accent) outline-2 -outline-offset-2" : ""}`}
        style={{ paddingInlineStart: 8 + depth * INDENT + (document.isFolder ? 22 : 0) }}
        onPointerDown={onPress}
        onClick={(event) => openRow(zib, event)}
        onAuxClick={(event) => openRow(zib, event)}
        onContextMenu={(event) => zib && showContextMenu(event, menuOf(zib))}
        onKeyDown={onKeyDown}
      >
        <DocumentIcon size={16} />
        <span className="min-w-0 flex-1 truncate" title={title}>
          {title}
        </span>
      </button>
      {document.isFolder && (
        <button
          type="button"
          // The arrow keys do the same on the row.
          tabIndex={-1}
          aria-label={document.toggledOpen ? translate("Close folder") : translate("Open folder")}
          className="absolute top-1 grid size-[22px] place-items-center rounded-xs zq-clr-content-secondary hover:zq-clr-content-primary"
          style={{ insetInlineStart: 4 + depth * INDENT }}
          onClick={toggle}
        >
          <Chevron size={14} className="rtl:-scale-x-100" />
        </button>
      )}
    </div>
  );
}

function rowOf(zibId: string | undefined, besideRow: HTMLElement): HTMLElement | null | undefined {
  // Takes the first match within the same sidebar. A parent whose row is not in the page gives
  // null, and the focus stays where it is.
  return besideRow.closest("aside")?.querySelector<HTMLElement>(`[data-row="${zibId}"]`);
}

/** Its rules load when the first document is moved. */
async function moveDocument(...move: Parameters<typeof import("./move_document.ts").moveDocument>): Promise<void> {
  // The module is loaded once and reused by later moves. The signature above names it in a type
  // only, which loads nothing.
  await (await import("./move_document.ts")).moveDocument(...move);
}
