import { fromServedAddress } from "./page_bridge.ts";

/** The origin of this page or worker, as it is stored and compared; empty in Node. */
export const appOrigin: string = originOf(globalThis.location?.href ?? "");

/** The origin of a full address, empty when it cannot be read. */
export function originOf(address: string): string {
  try {
    const { origin, protocol, host } = new URL(fromServedAddress(address));
    // The platform knows no origins of schemes such as "app:".
    return origin === "null" && host ? `${protocol}//${host}` : origin.replace(/^null$/, "");
  } catch {
    return "";
  }
}

/** Of the application's own files that this page has linked: styles, icons and what it loads ahead. */
export function listLoadedStaticAssetUrls(): string[] {
  const addresses = [...document.querySelectorAll("link")].map((link) => link.href);
  return addresses.filter((address) => /\/(static|assets|offline_assets)/.test(address));
}

interface ComparedAddress {
  url: string;
  currentOrigin: string;
  inPhoneShell: boolean;
}

const LOOPBACK_ORIGIN = "http://localhost";

/** The phone shell serves its page from the loopback origin, so nothing there counts as the page's own. */
export function isForeignLocalhostUrl({ url, currentOrigin, inPhoneShell }: ComparedAddress): boolean {
  return originOf(url) === LOOPBACK_ORIGIN && (inPhoneShell || currentOrigin !== LOOPBACK_ORIGIN);
}

export function isSameOriginUrl({ url, currentOrigin, inPhoneShell }: ComparedAddress): boolean {
  return originOf(url) === currentOrigin && !(inPhoneShell && currentOrigin === LOOPBACK_ORIGIN);
}
