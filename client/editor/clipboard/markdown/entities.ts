const entities = new Map(
  Object.entries({
    amp: "&",
    lt: "<",
    gt: ">",
    quot: '"',
    apos: "'",
    nbsp: "\u00A0",
    copy: "©",
    reg: "®",
    trade: "™",
    mdash: "—",
    ndash: "–",
    hellip: "…",
    middot: "·",
    bull: "•",
    larr: "←",
    rarr: "→",
    uarr: "↑",
    darr: "↓",
    times: "×",
    laquo: "«",
    raquo: "»",
    deg: "°",
    euro: "€",
  }),
);

/** `guard` keeps a sign from meaning something that a text names in this way to show it. */
export function decodeEntity(whole: string, guard = "\\"): string {
  const [, decimal, hex, name = ""] = entity.exec(whole) ?? [];
  const code = decimal ? Number(decimal) : Number.parseInt(hex ?? "", 16);
  const sign = entities.get(name) ?? (code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : undefined);
  return sign === undefined ? whole : /[\\`*_~^={}[\]$#()<>!%@|]/.test(sign) ? guard + sign : sign;
}

export const ENTITY = "(?<!\\\\)&(?:#(\\d{1,7})|#x([\\da-f]{1,6})|([a-z]+));";
const entity = new RegExp(ENTITY, "i");

export const decodeEntities = (text: string) =>
  text.replace(new RegExp(ENTITY, "gi"), (sign) => decodeEntity(sign, ""));

export const withoutTags = (text: string) => decodeEntities(text.replace(/<\/?[a-z][^>]*>/gi, ""));
