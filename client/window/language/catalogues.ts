import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { installTranslations } from "#client/runtime/translate.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { sendRequest } from "#libs/shared/http_request.ts";

/** Translations by their English texts. */
type Catalogue = Record<string, string>;

/** Holds the catalogue of one language, for the first screen of the next start and for days without a connection. */
const CACHE = "translations";
const addressInCache = (code: string) => `/translations/${encodeURIComponent(code)}`;

/** Answers whether there was one. */
export async function installStoredTranslations(code: string): Promise<boolean> {
  try {
    const stored = await caches.match(addressInCache(code), { cacheName: CACHE });
    if (stored) installTranslations(code, await stored.json());
    return stored !== undefined;
  } catch (error) {
    console.warn(`The stored translations for ${code} cannot be read`, error);
    return false;
  }
}

/** The texts come from the web application. Answers false without one, or without it within reach: they stay as they are. */
export async function fetchAndCacheTranslations(code: string): Promise<boolean> {
  try {
    if (code === "en") {
      await clearStoredTranslations();
      return true;
    }
    if (!webAppBaseUrl) return false;
    const [catalogue, overrides] = await Promise.all([fetchCatalogue(code), fetchStaticCatalogue(code)]);
    const merged = normalizeCatalogue({ ...catalogue, ...overrides });
    installTranslations(code, merged);
    await storeTranslations(code, merged);
    return true;
  } catch (error) {
    reportErrorToSentry(`Failed to fetch translations for ${code}`, { extra: { code, webAppBaseUrl } }, error);
    return false;
  }
}

async function fetchCatalogue(name: string): Promise<object> {
  const address = `${webAppBaseUrl}/assets/translations/${encodeURIComponent(name)}.json`;
  const { data, status } = await sendRequest(address, { method: "GET", responseType: "json" });
  if (status >= 400) throw new Error(`${address} answers ${status}`);
  if (typeof data !== "object" || data === null || Array.isArray(data)) {
    throw new Error(`Translation catalog ${name}.json is not a JSON object`);
  }
  return data;
}

function fetchStaticCatalogue(code: string): Promise<object> {
  return fetchCatalogue(`${code}_static`).catch(() => {
    console.warn(`Unable to fetch static translations for ${code}; falling back to ${code}.json only.`);
    return {};
  });
}

/** An entry that nobody has translated yet is empty, and must not leave a button without its word. */
function normalizeCatalogue(entries: object): Catalogue {
  return Object.fromEntries(Object.entries(entries).filter(([, text]) => typeof text === "string" && text !== ""));
}

async function storeTranslations(code: string, catalogue: Catalogue): Promise<void> {
  const cache = await caches.open(CACHE);
  await cache.put(addressInCache(code), Response.json(catalogue));
  for (const request of await cache.keys())
    if (!request.url.endsWith(addressInCache(code))) await cache.delete(request);
}

async function clearStoredTranslations(): Promise<void> {
  await caches.delete(CACHE);
}
