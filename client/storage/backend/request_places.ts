import { backendBaseUrl } from "#libs/shared/env.ts";

const PLACES = 4;

/**
 * Runs a request that stays open for long. Over plain HTTP a browser opens six connections to a host, for all windows together;
 * with all of them taken, every other request would wait, the exchange of documents too.
 */
export function inPlaceForLongRequest<T>(run: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  const locks = globalThis.navigator?.locks;
  if (!locks || !backendBaseUrl.startsWith("http:")) return run();
  return new Promise((resolve, reject) => {
    const found = new AbortController();
    const waiting = AbortSignal.any([found.signal, ...(signal ? [signal] : [])]);
    const take = async () => {
      if (found.signal.aborted) return;
      found.abort();
      await run().then(resolve, reject);
    };
    for (let place = 0; place < PLACES; place++) {
      // Giving up the other places rejects too.
      locks.request(`long_backend_request_${place}`, { signal: waiting }, take).catch((error) => {
        if (!found.signal.aborted) reject(error);
      });
    }
  });
}
