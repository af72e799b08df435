/*
 * Lets several readers wait for one search and keeps its answer for later ones, apart for each
 * client. A request looks among the finished answers, then joins a running search or starts one,
 * and counts itself as a reader until it leaves.
 */
import type { PdfTextSelection } from "./text_selection_mode.ts";

export interface PdfSentenceLookup {
  /** What answers, and what the answers are kept for. */
  client: SentenceSearcher;
  text: string;
  contextBefore?: string;
  contextAfter?: string;
  sourcePageNumbers?: readonly number[];
  onlySourcePages?: boolean;
  signal: AbortSignal;
}

export interface SentenceSearcher {
  searchSentence(request: Omit<PdfSentenceLookup, "client">): Promise<PdfTextSelection | undefined>;
}

interface Running {
  canceller: AbortController;
  result: Promise<PdfTextSelection | undefined>;
  readers: number;
}

interface Lookups {
  finished: Map<string, PdfTextSelection | undefined>;
  running: Map<string, Running>;
}

const lookupsByClient = new WeakMap<object, Lookups>();

/** Views that ask for the same sentence share one search, which ends with the last of them. */
export async function lookupPdfSentenceShared(request: PdfSentenceLookup): Promise<PdfTextSelection | undefined> {
  const { client, signal } = request;
  signal.throwIfAborted();
  const lookups = lookupsByClient.get(client) ?? { finished: new Map(), running: new Map() };
  lookupsByClient.set(client, lookups);
  const { text, contextBefore, contextAfter, sourcePageNumbers, onlySourcePages = false } = request;
  // The signal is no part of the key, or no two readers would share. A missing `onlySourcePages`
  // counts as false.
  const key = JSON.stringify([text, contextBefore, contextAfter, sourcePageNumbers, onlySourcePages]);
  // `has` is asked because undefined is an answer, too: nothing was found.
  if (lookups.finished.has(key)) return lookups.finished.get(key);

  const known = lookups.running.get(key);
  // A search that its last reader has cancelled may still be listed, and a new reader must not
  // join it.
  const running = known && !known.canceller.signal.aborted ? known : start(lookups, key, request);
  running.readers++;
  let isReading = true;
  // Called on abort and again at the end, but a reader is counted down once.
  const leave = () => {
    if (isReading && --running.readers === 0) running.canceller.abort();
    isReading = false;
  };
  signal.addEventListener("abort", leave, { once: true });
  try {
    const result = await running.result;
    // The search may have succeeded for other readers after this one left.
    signal.throwIfAborted();
    return result;
  } finally {
    signal.removeEventListener("abort", leave);
    leave();
  }
}

function start({ finished, running }: Lookups, key: string, { client, ...request }: PdfSentenceLookup): Running {
  const canceller = new AbortController();
  const result = client.searchSentence({ ...request, signal: canceller.signal }).then((found) => {
    if (!canceller.signal.aborted) finished.set(key, found);
    return found;
  });
  const entry: Running = { canceller, result, readers: 0 };
  running.set(key, entry);
  const forget = () => {
    if (running.get(key) === entry) running.delete(key);
  };
  // Failures are forgotten as well and not kept as finished, so the next request searches again.
  result.then(forget, forget);
  return entry;
}
