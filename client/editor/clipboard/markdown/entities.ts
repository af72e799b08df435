/** From U+00A0 on, in their order. */
const latinNames =
  "nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para middot " +
  "cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml " +
  "Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig " +
  "agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute " +
  "ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml";

/**
 * A later entry replaces an earlier one with the same name, so "shy" ends as the empty text. The
 * first list counts up from U+00A0 ("nbsp" 0, "iexcl" 1): a name left out would shift all behind
 * it.
 */
const entities = new Map([
  ...latinNames.split(" ").map((name, at): [string, string] => [name, String.fromCharCode(0xa0 + at)]),
  ...Object.entries({
    amp: "&",
    lt: "<",
    gt: ">",
    quot: '"',
    apos: "'",
    // Nobody sees it, and search would miss the word.
    shy: "",
    lsquo: "‘",
    rsquo: "’",
    sbquo: "‚",
    ldquo: "“",
    rdquo: "”",
    bdquo: "„",
    trade: "™",
    mdash: "—",
    ndash: "–",
    hellip: "…",
    bull: "•",
    larr: "←",
    rarr: "→",
    uarr: "↑",
    darr: "↓",
    euro: "€",
  }),
]);

/** `guard` keeps a sign from meaning something that a text names in this way to show it. */
export function decodeEntity(whole: string, guard = "\\"): string {
  const [, decimal, hex, name = ""] = entity.exec(whole) ?? [];
  // Without digits this is NaN, which fails both comparisons below.
  const code = decimal ? Number(decimal) : Number.parseInt(hex ?? "", 16);
  // `??` lets the empty text of "shy" stand. "&#0;" and "&#1234567;" stay as written:
  // `fromCodePoint` would throw on the second.
  const sign = entities.get(name) ?? (code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : undefined);
  // "&#42;" becomes "\*" by default, and "*" with an empty guard.
  return sign === undefined ? whole : /[\\`*_~^={}[\]$#()<>!%@|]/.test(sign) ? guard + sign : sign;
}

/**
 * `decodeEntity` takes the three groups by their order. Behind a backslash, nothing matches.
 */
export const ENTITY = "(?<!\\\\)&(?:#(\\d{1,7})|#x([\\da-f]{1,6})|([a-z][a-z\\d]*));";
const entity = new RegExp(ENTITY, "i");

/**
 * Goes over the text once: "&amp;lt;" ends as "&lt;".
 */
export const decodeEntities = (text: string) =>
  text.replace(new RegExp(ENTITY, "gi"), (sign) => decodeEntity(sign, ""));

/**
 * Tags go first, so that "&lt;b&gt;" survives as the words "<b>".
 */
export const withoutTags = (text: string) => decodeEntities(text.replace(/<\/?[a-z][^>]*>/gi, ""));
