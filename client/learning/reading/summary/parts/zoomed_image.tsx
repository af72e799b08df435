/*
 * Shows one image over the full window with a line of credit below it. The credit that can be told
 * from the address alone is there at once, and the fetched one takes its place when it arrives. A
 * click on the dark area closes the popup, as does one on the image or the link, since their
 * clicks bubble up to it.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { fetchImageAttribution, getQuickImageAttribution, type ImageAttribution } from "../image_attribution.ts";

/** Over the whole window, with the name of who has made it. */
export function openZoomedSummaryImage({ imageUrl }: { imageUrl: string }): void {
  setPopupContent(<ZoomedImage imageUrl={imageUrl} />, {
    "aria-label": translate("Image"),
    size: "fullScreen",
    noShadow: true,
    noRadius: true,
    forcePopup: true,
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
    closeButtonClassName: "text-white!",
    contentClassName: "p-0",
  });
}

function ZoomedImage({ imageUrl }: { imageUrl: string }): ReactElement {
  // The third argument is the value until the fetch is done. `ImageAttributionLine` takes its
  // fields apart without a check, so there has to be one from the first render on.
  const attribution = useAsync(() => fetchImageAttribution(imageUrl), [imageUrl], getQuickImageAttribution(imageUrl));
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape and the close button do the same
    // biome-ignore lint/a11y/useKeyWithClickEvents: see above
    <div
      className="flex h-full flex-col items-center justify-center gap-3 bg-black/95 p-10"
      onClick={() => void closePopup(true, true)}
    >
      <img src={imageUrl} alt="" className="min-h-0 max-w-full flex-1 object-contain" />
      <ImageAttributionLine attribution={attribution} />
    </div>
  );
}

function ImageAttributionLine({ attribution }: { attribution: ImageAttribution }): ReactElement {
  // Both license fields can be missing, as for a text that is no address. The link then leads to
  // the image itself and bears a general label.
  const { url, licenseSource, licenseSourcePageURL } = attribution;
  return (
    <p className="text-sm text-white/80">
      {translate("Source: ")}
      <a href={licenseSourcePageURL ?? url} target="_blank" rel="noopener noreferrer" className="underline">
        {licenseSource ?? translate("Image source")}
      </a>
    </p>
  );
}
