/*
 * Shows a document in a popup over the current screen. There is one fixed host, so a note opened
 * from inside takes the place of the document before it, with the same options. Under a small
 * toolbar stands the ordinary document view, which runs with a pane id kept for the popup and so
 * registers its outline like that of any pane.
 */
import type { ReactElement, ReactNode } from "react";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon, ExpandOneIcon } from "#client/ui/icons/icons.ts";
import { closePopup, PopupHostId, type PopupOptions, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { findZib, iconOf } from "../looks/note_look.ts";
import { POPUP_PANE } from "../panes/pane_focus.ts";
import { DocumentView } from "./lazy_document_view.tsx";

interface DocumentPopupOptions {
  popupOptions?: PopupOptions;
  readOnly?: boolean;
  /** Stand in the toolbar, before the button that closes. */
  extraActions?: ReactNode;
}

const HOST = PopupHostId.DOCUMENT_POPUP;

/** A document in front of the screen, which stays as it is: for a look or a small change, say during practice. */
export function openDocumentPopup(zib: ZibObject, options: DocumentPopupOptions = {}): void {
  // An id that finds nothing leaves the popup as it is. Because the options travel along, a popup
  // for reading stays one from note to note.
  const showOther = (zibId: string) => {
    const other = findZib(zibId);
    if (other) openDocumentPopup(other, options);
  };
  // The key makes React build the layout anew for another document, so no state of the former one
  // remains. The caller's popup options come last and win over the label, size and closing rule
  // given here.
  setPopupContent(
    <DocumentPopupLayout key={zib._id} zib={zib} openNote={showOther} {...options} />,
    { "aria-label": titleOrUntitled(zib), size: "lg", allowCloseButtonToCancel: false, ...options.popupOptions },
    HOST,
  );
}

interface DocumentPopupLayoutProps extends DocumentPopupOptions {
  zib: ZibObject;
  openNote(zibId: string): void;
}

/**
 * The height is the smaller of two: a window of 900px gives 720px (80vh), one of 300px gives 220px
 * (80px less than the window).
 */
function DocumentPopupLayout({ zib, openNote, readOnly, extraActions }: DocumentPopupLayoutProps): ReactElement {
  return (
    <div className="-mx-5 -mt-1 -mb-5 flex h-[min(80vh,100vh-80px)] flex-col">
      <DocumentPopupToolbar zib={zib} extraActions={extraActions} />
      <div className="min-h-0 flex-1">
        <DocumentView
          paneId={POPUP_PANE}
          zibId={zib._id}
          readOnly={readOnly}
          openNote={openNote}
          hideReferences
          closePane={close}
        />
      </div>
    </div>
  );
}

function DocumentPopupToolbar({ zib, extraActions }: { zib: ZibObject; extraActions: ReactNode }): ReactElement {
  // The title is read from the document as it is found now; the one handed in serves when the
  // lookup finds nothing.
  const { title, ZibIcon } = useReactive(
    () => ({ title: titleOrUntitled(findZib(zib._id) ?? zib), ZibIcon: iconOf(zib) }),
    [zib],
    "DocumentPopupToolbar",
  );
  return (
    <div
      data-test="Document Popup Toolbar"
      className="flex h-[49px] shrink-0 items-center gap-1 border-b pr-3 pl-5 text-ui"
    >
      <ZibIcon size={16} className="zq-clr-content-tertiary" />
      <span className="ml-1 min-w-0 flex-1 truncate font-medium">{title}</span>
      <IconButton
        icon={ExpandOneIcon}
        label={translate("Open as document")}
        data-test="Document Popup Expand Button"
        onClick={async ({ shiftKey }) => {
          // Waits for the popup to close before the document is opened behind it. With Shift it
          // goes to a new pane.
          await closePopup(false, false, HOST);
          await zib.zoomIntoZib({ openInNewPane: shiftKey });
        }}
      />
      {extraActions}
      <IconButton icon={CloseIcon} label={translate("Close")} data-test="Popup Close Button" onClick={close} />
    </div>
  );
}

/**
 * Serves the button and also the view, which calls it when the shown document is removed. Within
 * this module it hides the browser's window.close.
 */
function close(): void {
  void closePopup(true, true, HOST);
}
