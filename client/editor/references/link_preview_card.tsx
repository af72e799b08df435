/*
 * Shows a small card beside a link while the pointer rests on it. showLinkPreview reads the
 * address and description from the link's data attributes and renders the card into a root that is
 * kept for the next link. Each showing has its own AbortController, whose signal ties the
 * listeners that end it to that showing.
 */
import type { ReactElement } from "react";
import { createRoot, type Root } from "react-dom/client";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { translate } from "#client/runtime/translate.ts";
import { WebsiteIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { toWebAddress } from "./web_address.ts";

interface LinkPreviewCardProps {
  title: string;
  description?: string;
  image?: string;
  siteName?: string;
}

/**
 * Counted in code points, not in UTF-16 units.
 */
const LONGEST_DESCRIPTION = 100;

/** What is known about a page. Nothing is fetched for it: the page's owner would learn of every look. */
function LinkPreviewCard({ title, description = "", image, siteName }: LinkPreviewCardProps): ReactElement {
  // Spreading splits by code points, so the cut can't fall inside a surrogate pair such as that of
  // an emoji. A description of 100 stays whole; one of 101 becomes its first 100 and an ellipsis.
  const signs = [...description];
  return (
    <div className="max-w-[360px]">
      {image && <img src={addressOfFile(image)} alt="" className="max-w-full" />}
      <div className="flex flex-col gap-1 px-3 py-2">
        <p className="line-clamp-3 font-semibold text-sm [overflow-wrap:anywhere]">{title}</p>
        {description && (
          <p className="text-xs">
            {signs.length > LONGEST_DESCRIPTION ? `${signs.slice(0, LONGEST_DESCRIPTION).join("")}…` : description}
          </p>
        )}
        {siteName && (
          <p className="flex items-center gap-1.5 text-xs zq-clr-content-tertiary">
            <WebsiteIcon size={14} />
            <span className="truncate">{siteName}</span>
          </p>
        )}
      </div>
    </div>
  );
}

let root: Root | undefined;

/** Until the pointer leaves the link, or anything is pressed. */
export function showLinkPreview(link: HTMLElement): void {
  const { linkUrl, linkDescription } = link.dataset;
  const address = toWebAddress(linkUrl);
  // Nothing appears without a usable address, or when the pointer is no longer on the link.
  if (!address || !link.matches(":hover")) return;
  root ??= createRoot(document.createElement("div"));
  const gone = new AbortController();
  const hide = () => {
    // Takes away all four listeners at once, so they don't pile up from one showing to the next.
    gone.abort();
    root!.render(null);
  };
  // Caught at the window in the capture phase, before a handler further down can stop the event.
  // Being passive, the listeners don't hold up scrolling.
  for (const type of ["pointerover", "pointerdown", "keydown", "wheel"]) {
    addEventListener(type, hide, { capture: true, passive: true, signal: gone.signal });
  }
  // The card lets the pointer through. Otherwise, appearing under it, the card would cause a
  // pointerover and hide itself again.
  root.render(
    <Popup anchor={link} dontTakeFocus onClose={hide} aria-label={translate("Link")} className="pointer-events-none">
      <LinkPreviewCard title={address} description={linkDescription} siteName={new URL(address).hostname} />
    </Popup>,
  );
}
