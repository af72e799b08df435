/*
 * Renders the credit of an image as up to three phrases: the site it came from, its source and its
 * license. Name turns a phrase's text into a link where a web address belongs to it, and hands a
 * clicked address to the desktop host.
 */
import type { ReactElement } from "react";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { imageArchive } from "./image_archive.ts";

/**
 * Keys are exact hostnames. A host that is not listed is shown by its hostname.
 */
const archiveNamesByHost = new Map([
  [new URL(imageArchive.mainPage).hostname, imageArchive.name],
  ["en.wikipedia.org", "Wikipedia"],
]);

/**
 * A license address alone does not count, as there would be no text to carry it.
 */
export const hasAttribution = (image: ImageElement): boolean =>
  URL.canParse(image.attributionUrl ?? "") || !!(image.attributionLicenseName || image.attributionLicenseSource);

/** Where an image from an archive comes from, as its licence asks to be said. */
export function ImageAttribution({ image }: { image: ImageElement }): ReactElement {
  const { attributionLicenseName: license, attributionLicenseSource: source, attributionUrl = "" } = image;
  // False without a parsable address. A source beside a named site is then told only together with
  // a license.
  const hostname = URL.canParse(attributionUrl) && new URL(attributionUrl).hostname;
  return (
    <span className="block max-w-[240px] select-none font-normal">
      {hostname && (
        <>
          {translate("Image sourced from")}{" "}
          <Name text={archiveNamesByHost.get(hostname) ?? hostname} url={attributionUrl} />.
        </>
      )}
      {source && (license || !hostname) && (
        <>
          {` ${translate("From")} `}
          <Name text={source} url={image.attributionLicenseSourcePageURL} />
        </>
      )}
      {license && (
        <>
          {` ${translate("under")} `}
          <Name text={license} url={image.attributionLicenseUrl} />
        </>
      )}
    </span>
  );
}

function Name({ text, url = "" }: { text: string; url?: string }): ReactElement {
  // Other schemes stay plain text, so no button here opens them.
  if (!/^https?:/i.test(url) || !URL.canParse(url)) return <>{text}</>;
  return (
    <button type="button" className="cursor-pointer underline" onClick={() => void ipcOpenExternal(url)}>
      {text}
    </button>
  );
}
