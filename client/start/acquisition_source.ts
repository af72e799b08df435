import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const KEY = "acquisitionSource";

/** Where people hear of the application, by the hosts that link to it and the words in campaigns. The first that fits counts. */
const sources = [
  { source: "youtube", hosts: ["youtube.com", "youtu.be"], utmTokens: ["youtube", "yt"] },
  { source: "reddit", hosts: ["reddit.com"], utmTokens: ["reddit"] },
  { source: "instagram", hosts: ["instagram.com"], utmTokens: ["instagram", "ig"] },
  { source: "tiktok", hosts: ["tiktok.com"], utmTokens: ["tiktok"] },
  { source: "search", hosts: ["google.com", "bing.com", "duckduckgo.com"], utmTokens: ["google", "bing"] },
];

/** Notes on this device how it first came to the application, for the sign-up. Later links do not change that. */
export function recordAcquisitionSource(campaign: string | undefined, referrer: string): void {
  if (readLocalStorage(KEY)) return;
  const source = matchAcquisitionSource(campaign, true) ?? matchAcquisitionSource(URL.parse(referrer)?.hostname, false);
  if (source) localStorageIfAny()?.setItem(KEY, JSON.stringify({ source, at: currentTimeMs() }));
}

export function matchAcquisitionSource(value: string | undefined, matchTokens: boolean): string | null {
  const [host] = (value ?? "")
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, "")
    .split("/");
  const name = host.replace(/^(www|m)\./, "");
  const tokens = matchTokens ? name.split(/[^a-z0-9]+/) : [];
  const found = sources.find(
    ({ hosts, utmTokens }) =>
      hosts.some((each) => name === each || name.endsWith(`.${each}`)) ||
      utmTokens.some((token) => tokens.includes(token)),
  );
  return found?.source ?? null;
}
