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

/** Of languages whose own letters stand among Latin ones, as accents do everywhere. */
const encodingsOfAccents = ["windows-1250", "windows-1254"];

/** As in "für", "Größe" and "don’t". */
const accents = /(?<=[A-Za-z])[À-ÿ‘’“”–—…]{1,2}(?!\P{ASCII})/gu;
/** What letters of other alphabets are there: side by side. Lists of words have them beside "don’t" and "élève". */
const otherLetters = /(?<![A-Za-z])[¡-ÿ]{2}(?![A-Za-z])/g;

/** No other text has them by chance. */
const kana = /[ぁ-んァ-ヶ]/g;

const SAMPLE_BYTES = 100_000;

/** Editors of one system write in other ways, and don't say so. */
export function decodeText(bytes: Uint8Array, language = new Intl.NumberFormat().resolvedOptions().locale): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder(guessEncoding(bytes, language)).decode(bytes);
  }
}

function guessEncoding(bytes: Uint8Array, language: string): string {
  const start = Math.max(0, bytes.findIndex((byte) => byte > 0x7f) - 1);
  const sample = bytes.subarray(start, start + SAMPLE_BYTES);
  // One wrong byte, or an end within a letter, makes no other text of it.
  if (!isFrequent(/\uFFFD/g, new TextDecoder().decode(sample))) return "utf-8";
  // Also for those who learn the language: old books are written so.
  if (isFrequent(kana, new TextDecoder("shift_jis").decode(sample))) return "shift_jis";
  const [, former = "windows-1252"] = formerEncodings.find(([languages]) => languages.test(language)) ?? [];
  if (encodingsOfAccents.includes(former)) return former;
  // People also have lists of words in the languages that they learn.
  const western = new TextDecoder("windows-1252").decode(sample);
  return isFrequent(accents, western) && !isFrequent(otherLetters, western) ? "windows-1252" : former;
}

/** Among all that is not in English texts. */
function isFrequent(signs: RegExp, text: string): boolean {
  const countOf = (some: RegExp) => text.match(some)?.length ?? 0;
  return 10 * countOf(signs) > countOf(/\P{ASCII}/gu);
}
