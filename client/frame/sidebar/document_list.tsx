import { type MouseEvent, type ReactElement, useMemo } from "react";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import { documentMenu } from "../documents/document_menu.ts";
import { iconOf, openDocument, openInNewTab, titleOf, useZib } from "../documents/documents.ts";
import { useGraphAnswer } from "../documents/use_graph_answer.ts";
import { VirtualRows } from "../screen/virtual_rows.tsx";
import { panes } from "../tabs/window_tabs.ts";
import { type DocumentRow, rowsOf } from "./document_rows.ts";
import { documentSections } from "./document_sections.ts";
import { rowLook } from "./sidebar_row.tsx";

const ROW_HEIGHT = 32;
const INDENT = 18;

/** The pinned documents, and the tree of documents and folders. */
export function DocumentList(): ReactElement {
  const sections = useGraphAnswer(documentSections);
  const rows = useMemo(() => rowsOf(sections), [sections]);
  const openIds = useReactive(() => new Set(panes.openDocumentIds), [], "openDocumentIds");
  return (
    <VirtualRows
      count={rows.length}
      rowHeight={ROW_HEIGHT}
      renderRow={(index) => <Row key={keyOf(rows[index], index)} row={rows[index]} openIds={openIds} />}
    />
  );
}

function keyOf(row: DocumentRow, index: number): string {
  return "heading" in row ? row.heading : `${row.document.zibId}.${index}`;
}

function Row({ row, openIds }: { row: DocumentRow; openIds: ReadonlySet<string> }): ReactElement {
  if ("heading" in row) {
    return (
      <div className="flex h-8 items-end px-2 pb-1 font-semibold text-xs tracking-[0.02em] zq-clr-content-tertiary">
        {translate(row.heading)}
      </div>
    );
  }
  return <DocumentRowView {...row} isCurrent={openIds.has(row.document.zibId)} />;
}

type DocumentRowProps = Extract<DocumentRow, { depth: number }> & { isCurrent: boolean };

function DocumentRowView({ document, depth, isCurrent }: DocumentRowProps): ReactElement {
  const zib = useZib(document.zibId);
  const DocumentIcon = iconOf(zib, document.isFolder);
  const Chevron = document.toggledOpen ? ChevronDownIcon : ChevronRightIcon;
  const toggle = () => void zib?.update({ [ZibFieldKeys.FOLDER_OPEN]: !document.toggledOpen });
  const open = (event: MouseEvent) => {
    if (!zib) return;
    if (event.ctrlKey || event.metaKey) openInNewTab(zib);
    else openDocument(zib, { inNewPane: event.shiftKey });
  };
  return (
    <div className="relative h-8">
      <button
        type="button"
        data-sidebar-row
        aria-current={isCurrent ? "page" : undefined}
        aria-expanded={document.isFolder ? document.toggledOpen : undefined}
        className={rowLook(isCurrent)}
        style={{ paddingLeft: 8 + depth * INDENT + (document.isFolder ? 22 : 0) }}
        onClick={open}
        onAuxClick={(event) => event.button === 1 && zib && openInNewTab(zib)}
        onContextMenu={(event) => zib && showContextMenu(event, documentMenu(zib))}
        onKeyDown={(event) => {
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
