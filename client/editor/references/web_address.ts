/** What somebody typed as an address. Nothing for what is no page or mailbox: notes come from anywhere. */
export function toWebAddress(typed: string | undefined): string | undefined {
  const text = typed?.trim() ?? "";
  if (text === "" || /\s/.test(text)) return undefined;
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(text);
  const isHost = /^[^/]+\.[a-z]{2,}/i.test(text);
  const isLocal = /^localhost\b/i.test(text);
  const address = hasScheme ? text : isLocal ? `http://${text}` : isHost ? `https://${text}` : "";
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url && ["http:", "https:", "mailto:"].includes(url.protocol) ? url.href : undefined;
}
