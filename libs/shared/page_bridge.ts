/**
 * What the desktop shell offers to the application's pages: `globalThis.kessaroShell`, set before the first script of the
 * page. It exists only in the main frame of the application's own windows, never in workers or embedded frames.
 * Values travel as JSON; bytes (`Uint8Array`, `ArrayBuffer`) arrive as `Uint8Array`, and `undefined` stays what it is.
 */
export interface PageBridge {
  /** Asks the main process. Rejects with the message of its failure. */
  invoke(channel: string, ...args: unknown[]): Promise<any>;
  send(channel: string, ...args: unknown[]): void;
  /** Blocks the page until the main process has answered: for values it already holds. */
  sendSync(channel: string, ...args: unknown[]): any;
  /**
   * Listens to notifications of the main process; answers a function that ends it. Notifications of a channel that
   * nobody listens to yet wait for its first listener.
   */
  on(channel: string, listener: (...args: any[]) => void): () => void;
  getZoomFactor(): number;
  setZoomFactor(factor: number): Promise<void>;
}

/** The bridge of this page, or none: in a plain browser, in workers, in embedded frames. */
export function pageBridge(): PageBridge | undefined {
  return (globalThis as { kessaroShell?: PageBridge }).kessaroShell;
}

/*
 * Browsers know neither `app:` nor `local:` addresses, so the shell serves them under names of its own. What is stored
 * or sent to the main process always has the first form; what an element or a fetch in the page gets has the second.
 */
const servedDomain = ".kessaro.localhost";
const localFilesHost = `local-files${servedDomain}`;

/** `app://js/main.js` is served as `http://js.kessaro.localhost/main.js`. Other addresses stay as they are. */
export function toServedAddress(address: string): string {
  const [, scheme, host, rest] = /^(app|local):\/\/([^/?#]*)([\s\S]*)$/.exec(address) ?? [];
  if (scheme === undefined) return address;
  const path = rest!.startsWith("/") ? rest : `/${rest}`;
  // A local address is one percent-encoded path, without a host of its own.
  return scheme === "app" ? `http://${host}${servedDomain}${path}` : `http://${localFilesHost}/${host}${rest}`;
}

/** The way back: gives every address the form in which it is stored and compared. With a name before the host, it is none of ours. */
export function fromServedAddress(address: string): string {
  const [, host, rest] = /^http:\/\/([^/?#@]*)((?:[/?#][\s\S]*)?)$/.exec(address) ?? [];
  if (!host?.endsWith(servedDomain)) return address;
  return host === localFilesHost ? `local://${rest!.slice(1)}` : `app://${host.slice(0, -servedDomain.length)}${rest}`;
}
