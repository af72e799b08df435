/** In what editors wrote before UTF-8, by the language of the computer. */
const formerEncodings: readonly [languages: RegExp, encoding: string][] = [
  [/^ja\b/i, "shift_jis"],
  [/^ko\b/i, "euc-kr"],
  [/^zh\b.*-(?:Hant|TW|HK|MO)\b/i, "big5"],
  [/^zh\b/i, "gb18030"],
  [/^(?:ru|uk|be|bg|mk)\b/i, "windows-1251"],
  [/^(?:pl|cs|sk|hu|sl|hr|ro)\b/i, "windows-1250"],
  [/^el\b/i, "windows-1253"],
  [/^tr\b/i, "windows-1254"],
  [/^he\b/i, "windows-1255"],
  [/^(?:ar|fa)\b/i, "windows-1256"],
];

/** Editors of one system write in other ways, and don't say so. */
export function decodeText(bytes: Uint8Array, language = new Intl.NumberFormat().resolvedOptions().locale): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    const former = formerEncodings.find(([languages]) => languages.test(language));
    return new TextDecoder(former?.[1] ?? "windows-1252").decode(bytes);
  }
}
