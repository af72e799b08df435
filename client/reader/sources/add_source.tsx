/*
 * Shows the popup through which a document gets a source. Chosen files go to the file import; an
 * address is first tried as a PDF, which then takes the same way as a file, and otherwise becomes
 * a source through addSourceAt. Both ways end in `show`, which closes the popup and opens the
 * source next to the document. Importing and fetching can outlast the popup, so a ref keeps track
 * of whether it is still mounted. Recording and tagging close the popup first and leave the rest
 * to their own modules.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { AddressForm } from "#client/ui/controls/address_form.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { CardsIcon, CloseIcon, RecordLectureIcon, SidebarSearchIcon, TagIcon } from "#client/ui/icons/icons.ts";
import { fileImport, surroundingWindow } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { documentRecorder, documentTags, readerPanes } from "../needs.ts";
import { ArticleError, messageOfFailure } from "../web/article_errors.ts";
import { addSourceAt, asWebAddress, pdfAt } from "./address_source.ts";
import { openPDFOrWebOrAudioReader } from "./open_source.ts";

/** Asks for a file, a web page or a recording that the document is written from. */
export function openAddSourcePopup(document: ZibObject): void {
  setPopupContent(<AddSource document={document} />, {
    title: translate("Add a source"),
    size: "sm",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
  });
}

function AddSource({ document }: { document: ZibObject }): ReactElement {
  // `record` and `choose` may each be absent, and then their button is left out.
  const { record } = documentRecorder();
  const { choose } = documentTags();
  // A file may take long to convert, and another dialog stand there by then.
  const isOpen = useRef(false);
  // The ref is set here and not by its first value, so that it is true again if React runs the
  // cleanup and then the effect once more.
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  /** Beside the notes, where they are still open. */
  const show = async (source: ZibObject) => {
    if (isOpen.current) await closePopup();
    // Only the opening is skipped when the document has been closed meanwhile; what was added is
    // not undone.
    if (!readerPanes().isOpen(document._id)) return;
    const focusId = surroundingWindow().getLastFocusedPaneComponentFocusId();
    await openPDFOrWebOrAudioReader(source, focusId, { forceOtherPane: true, fromDocumentSourcePill: document });
  };
  const addFiles = async (files: readonly File[]) => {
    const added = await fileImport().uploadFiles?.([...files], { context: "document", target: document });
    // Of several added files only the last is opened. When nothing was added, the popup stays as
    // it is.
    if (added?.length) await show(added.at(-1)!);
  };
  const addAddress = (address: string) => {
    const url = asWebAddress(address);
    if (!url) return translate("This is not the address of a web page.");
    void addFrom(url).catch((error) =>
      toast.error(error instanceof ArticleError ? messageOfFailure(error.kind) : messageOf(error)),
    );
  };
  const addFrom = async (url: string) => {
    // The PDF is tried first because it has to be imported as a file. pdfAt gives undefined if the
    // address does not look like a PDF or the answer has another content type, and the address is
    // then added as a page or video.
    const pdf = await pdfAt(url);
    await (pdf ? addFiles([pdf]) : show(await addSourceAt(url, document)));
  };

  return (
    <div className="flex flex-col gap-4 text-ui">
      <FileDrop
        accept={importedFileKinds
          .all()
          .flatMap(({ endings }) => endings)
          .join()}
        multiple
        data-test="source-file"
        onFiles={(files) => void addFiles(files)}
      >
        {translate("Choose files, or drop them here")}
      </FileDrop>
      <AddressForm label={translate("Address of a web page or a video")} onAddress={addAddress} />
      {record && (
        <Button
          kind="quiet"
          isInLine
          startEnhancer={RecordLectureIcon}
          className="self-start"
          onClick={async () => {
            await closePopup();
            await record(document);
          }}
        >
          {translate("Record what is said")}
        </Button>
      )}
      {choose && (
        <Button
          kind="quiet"
          isInLine
          startEnhancer={TagIcon}
          className="self-start"
          onClick={async () => {
            await closePopup();
            choose(document);
          }}
        >
          {translate("Add a tag…")}
        </Button>
      )}
      {document.getSourcesRichText().length === 0 && <WhyLinkDocuments />}
    </div>
  );
}

/** For somebody who has linked nothing to this document yet. */
function WhyLinkDocuments(): ReactElement | null {
  // The closing is remembered only while the popup is mounted: opened again for a document still
  // without sources, it shows the tips again.
  const [isClosed, setClosed] = useState(false);
  if (isClosed) return null;
  const tips = [
    { icon: CardsIcon, text: translate("Practice flashcards from every linked document in one session.") },
    { icon: SidebarSearchIcon, text: translate("Jump straight to related notes without searching.") },
  ];
  return (
    <section className="flex flex-col gap-2 rounded-md p-3 zq-clr-background-secondary">
      <div className="flex items-center justify-between font-semibold">
        {translate("Why link documents?")}
        <IconButton icon={CloseIcon} size="small" label={translate("Close")} onClick={() => setClosed(true)} />
      </div>
      <div className="flex gap-4">
        {tips.map(({ icon: TipIcon, text }) => (
          <div key={text} className="flex flex-1 items-start gap-2 zq-clr-content-secondary">
            <TipIcon size={16} className="mt-0.5 shrink-0" />
            {text}
          </div>
        ))}
      </div>
    </section>
  );
}
