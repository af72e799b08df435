import { z } from "zod";
import { askImageArchive, imageArchive } from "#client/editor/images/image_archive.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";

/** Whom the page credits for a picture. */
export interface ImageAttribution {
  /** The address of the picture. */
  url: string;
  licenseSource?: string;
  licenseSourcePageURL?: string;
}

/** What the address alone tells. */
export function getQuickImageAttribution(url: string): ImageAttribution {
  const { hostname } = URL.parse(url) ?? {};
  if (!hostname) return { url };
  if (!isOfArchive(hostname)) {
    return { url, licenseSource: hostname.replace(/^www\./, ""), licenseSourcePageURL: url };
  }
  const title = archiveTitleOf(url);
  return {
    url,
    licenseSource: imageArchive.name,
    licenseSourcePageURL: title ? imageArchive.pages + inWikiAddress(title) : imageArchive.mainPage,
  };
}

const archiveAnswer = z.object({
  query: z.object({
    pages: z.record(
      z.string(),
      z.object({
        imageinfo: z
          .array(z.object({ user: z.string().optional(), descriptionshorturl: z.string().optional() }))
          .optional(),
      }),
    ),
  }),
});

/** Asks the archive who has made the picture. Any failure leaves what the address tells. */
export async function fetchImageAttribution(url: string): Promise<ImageAttribution> {
  const quick = getQuickImageAttribution(url);
  const titles = archiveTitleOf(url);
  if (!titles) return quick;
  try {
    const asked = { titles, prop: "imageinfo", iiprop: "url|user|canonicaltitle|extmetadata" };
    const { query } = archiveAnswer.parse(await askImageArchive(asked));
    const { user, descriptionshorturl: page } = Object.values(query.pages)[0]?.imageinfo?.[0] ?? {};
    return {
      url,
      licenseSource: user ? `${user} on ${imageArchive.name}` : quick.licenseSource,
      licenseSourcePageURL: page && /^https?:\/\//i.test(page) ? page : quick.licenseSourcePageURL,
    };
  } catch {
    return quick;
  }
}

/** What anybody can look up there says nothing about who reads it. */
export const isOfImageArchive = (url: string): boolean => isOfArchive(URL.parse(url)?.hostname ?? "");

const isOfArchive = (hostname: string) => hostname === imageArchive.host || hostname.endsWith(`.${imageArchive.host}`);

function archiveTitleOf(url: string): string | undefined {
  const { hostname = "", pathname = "" } = URL.parse(url) ?? {};
  if (!isOfArchive(hostname)) return undefined;
  const segments = pathname.split("/").filter((segment) => segment !== "");
  // The last part of a smaller copy's address is its size.
  const name = segments.at(segments.includes("thumb") && segments.length > 1 ? -2 : -1);
  if (!name) return undefined;
  const decoded = decodeUri(name);
  return decoded.startsWith("File:") ? decoded : `File:${decoded}`;
}

const inWikiAddress = (title: string) => encodeURIComponent(title.replaceAll(" ", "_")).replaceAll("%3A", ":");
