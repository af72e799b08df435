/*
 * Shows a PDF in a popup that fills nearly the whole height of a phone, under a header with its
 * title and a close button. Opening hands an element to the popup host; the body then takes the
 * view registered for this source and lets it load inside a Suspense boundary.
 */
import { type ReactElement, Suspense } from "react";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";

/** A phone has no room beside the document that a PDF belongs to: it comes in front of it, and goes again. */
export function openLinkedPDFPhonePopup(pdf: ZibObject): void {
  // The spoken label is read once, at opening, while the title in the header follows later changes
  // of the name.
  setPopupContent(<LinkedPDFPhonePopup pdf={pdf} />, {
    "aria-label": pdf.getKeyAsString(),
    fullPagePopup: true,
    bottomSheetProps: {
      height: "96%",
      headerOnlyDrag: true,
      sectionStyle: { overflow: "hidden" },
      contentStyle: { height: "calc(100% - var(--safe-area-inset-bottom))" },
    },
  });
}

function LinkedPDFPhonePopup({ pdf }: { pdf: ZibObject }): ReactElement {
  const name = useReactive(() => titleOrUntitled(pdf), [pdf], "linkedPdf");
  // Where no view is found the body stays empty, and the header can still close the popup.
  const view = sourceViews.viewOf(pdf, undefined);
  return (
    <div data-test="Linked PDF Phone Popup" className="flex h-full flex-col">
      <header className="flex shrink-0 items-center gap-2 p-3">
        <span className="min-w-0 flex-1 truncate font-bold">{name}</span>
        <IconButton
          icon={CloseIcon}
          label={translate("Close")}
          data-test="Linked PDF Phone Popup Close"
          onClick={() => void closePopup()}
        />
      </header>
      <div className="relative min-h-0 flex-1">
        {view && (
          <Suspense>
            <view.View paneId={`linked-pdf-phone-popup-${pdf._id}`} zibId={pdf._id} />
          </Suspense>
        )}
      </div>
    </div>
  );
}
