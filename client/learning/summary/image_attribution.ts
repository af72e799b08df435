/*
 * Works out whom to credit for a picture, in two steps. getQuickImageAttribution answers at once
 * from the address alone; fetchImageAttribution starts from that answer and asks the archive's API
 * for the user and the page of the file. Only an address on the archive's hosts that yields a file
 * title leads to a request.
 */
import { z } from "zod";

/** Whom the page credits for a picture. */
export interface ImageAttribution {
  /** The address of the picture. */
  url: string;
  licenseSource?: string;
  licenseSourcePageURL?: string;
}

/** The open image archive. */
const archive = {
  host: "wikimedia.org",
  name: "Wikimedia Commons",
  api: "https://commons.wikimedia.org/w/api.php",
  pages: "https://commons.wikimedia.org/wiki/",
  mainPage: "https://commons.wikimedia.org/wiki/Main_Page",
};

/** What the address alone tells. */
export function getQuickImageAttribution(url: string): ImageAttribution {
  // URL.parse gives null for an address it can't read instead of throwing, so such a picture keeps
  // only its url.
  const { hostname } = URL.parse(url) ?? {};
  if (!hostname) return { url };
  if (!isOfArchive(hostname)) {
    return { url, licenseSource: hostname.replace(/^www\./, ""), licenseSourcePageURL: url };
  }
  const title = archiveTitleOf(url);
  return {
    url,
    licenseSource: archive.name,
    licenseSourcePageURL: title ? archive.pages + inWikiAddress(title) : archive.mainPage,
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
  const asked = { action: "query", titles, prop: "imageinfo", iiprop: "url|user|canonicaltitle|extmetadata" };
  try {
    // With origin "*" the API permits an anonymous request from another origin.
    const reply = await fetch(`${archive.api}?${new URLSearchParams({ ...asked, format: "json", origin: "*" })}`, {
      referrerPolicy: "no-referrer",
    });
    // A reply of another shape throws here and ends in the catch, as a failed request does.
    const { query } = archiveAnswer.parse(await reply.json());
    // Only one title was asked for, so the first entry is the one, whatever its key.
    const { user, descriptionshorturl: page } = Object.values(query.pages)[0]?.imageinfo?.[0] ?? {};
    // Each field falls back on its own. A page that isn't http or https is not taken over as a
    // link.
    return {
      url,
      licenseSource: user ? `${user} on ${archive.name}` : quick.licenseSource,
      licenseSourcePageURL: page && /^https?:\/\//i.test(page) ? page : quick.licenseSourcePageURL,
    };
  } catch {
    return quick;
  }
}

/** What anybody can look up there says nothing about who reads it. */
export const isOfImageArchive = (url: string): boolean => isOfArchive(URL.parse(url)?.hostname ?? "");

/**
 * The dot matters: "upload.wikimedia.org" belongs to the archive, "notwikimedia.org" doesn't.
 */
const isOfArchive = (hostname: string) => hostname === archive.host || hostname.endsWith(`.${archive.host}`);

function archiveTitleOf(url: string): string | undefined {
  const { hostname = "", pathname = "" } = URL.parse(url) ?? {};
  if (!isOfArchive(hostname)) return undefined;
  // For ".../thumb/a/ab/Cat.jpg/320px-Cat.jpg" the last but one segment is taken, which gives
  // "File:Cat.jpg".
  const segments = pathname.split("/").filter((segment) => segment !== "");
  // The last part of a smaller copy's address is its size.
  const name = segments.at(segments.includes("thumb") && segments.length > 1 ? -2 : -1);
  if (!name) return undefined;
  const decoded = decode(name);
  return decoded.startsWith("File:") ? decoded : `File:${decoded}`;
}

function decode(text: string): string {
  try {
    // A stray percent sign makes this throw; the name is then used as it stands.
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/**
 * "File:Red fox.jpg" becomes "File:Red_fox.jpg": the colon is put back after the encoding.
 */
const inWikiAddress = (title: string) => encodeURIComponent(title.replaceAll(" ", "_")).replaceAll("%3A", ":");
