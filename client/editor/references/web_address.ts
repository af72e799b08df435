/** What somebody typed as an address. Nothing for what leads nowhere, or would run in this page: notes come from anywhere. */
export function toLinkAddress(typed: string | undefined): string | undefined {
  const text = typed?.trim() ?? "";
  return toWebAddress(text) ?? (isOfOtherProgram(text) ? text : undefined);
}

/** A file, or what another program can show: `zotero://select/…`. It is opened after a question, and handed over as it is. */
export function isOfOtherProgram(address: string): boolean {
  const isOurs = /^(https?|javascript|vbscript|data|blob|about|app|local|kessaro|chrome[a-z-]*|view-source):/i.test(
    address,
  );
  return !isOurs && /^([a-z][a-z\d+.-]+:\/\/|tel:|magnet:)\S+$/i.test(address);
}

/** The same for pages and mailboxes only. */
export function toWebAddress(typed: string | undefined): string | undefined {
  const text = typed?.trim() ?? "";
  if (text === "" || /\s/.test(text)) return undefined;
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(text);
  const isHost = /^[^/]+\.[a-z]{2,}/i.test(text);
  const isMailbox = /^[^\s@/:]+@[^\s@/:]+\.[^\s@/:]{2,}$/.test(text);
  const isLocal = /^localhost\b/i.test(text);
  const scheme = hasScheme ? "" : isMailbox ? "mailto:" : isLocal ? "http://" : "https://";
  const address = hasScheme || isMailbox || isLocal || isHost ? scheme + text : "";
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url && ["http:", "https:", "mailto:"].includes(url.protocol) ? url.href : undefined;
}
