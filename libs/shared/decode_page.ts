const CHARSET = /charset=["']?([\w-]+)/i;

/** The text of a web page. Older ones are not in UTF-8, and say so in the header or in themselves. */
export function decodePage(page: Uint8Array, contentType: string): string {
  const start = new TextDecoder("latin1").decode(page.subarray(0, 2048));
  const [, charset = "utf-8"] = CHARSET.exec(contentType) ?? CHARSET.exec(start) ?? [];
  try {
    return new TextDecoder(charset).decode(page);
  } catch {
    // Nobody knows that charset.
    return new TextDecoder().decode(page);
  }
}
