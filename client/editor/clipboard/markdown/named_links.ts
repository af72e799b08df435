import { INLINE_CODE, rowsInCode } from "./code_fences.ts";

const definition = /^ {0,3}\[(?!\^)([^\]]+)\]:\s+(?:<([^>]+)>|(\S*[/.#:]\S*))(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?\s*$/;

const label = String.raw`(?:!\[[^\]]*\]\([^)]*\)|[^[\]\\]|\\.)+`;
const uses = [`!\\[(${label}|)\\]`, `(?<![[\\\\!])\\[(${label})\\](?!\\])`].map(
  (sign) => new RegExp(`${INLINE_CODE}|${sign}(?:\\[([^\\]]*)\\])?(?!\\()`, "g"),
);

const openDefinition = /^ {0,3}\[(?!\^)[^\]]+\]:\s*$/;

/** The address, and its title, may stand in rows of their own. */
function withWholeDefinitions(rows: string[]): string[] {
  const inCode = rowsInCode(rows);
  const output: string[] = [];
  for (let at = 0; at < rows.length; at++) {
    const [row, ...further] = rows.slice(at, at + 3);
    const isOpen = !inCode.has(at) && openDefinition.test(row);
    const count = isOpen
      ? [2, 1].find((some) => definition.test([row, ...further.slice(0, some)].join(" ")))
      : undefined;
    output.push(count ? [row, ...further.slice(0, count)].map((part) => part.trim()).join(" ") : row);
    at += count ?? 0;
  }
  return output;
}

/** Markdown may gather the addresses of its links at the end: "[words][name]" and "[name]: address". They go to where they are named. */
export function withLinksInPlace(given: string[]): string[] {
  const rows = given.some((row) => openDefinition.test(row)) ? withWholeDefinitions(given) : given;
  const addresses = new Map<string, string>();
  const inCode = rowsInCode(rows);
  const definitions = new Map<number, string>();
  for (const [at, row] of rows.entries()) {
    const [, name, inAngles, bare] = (!inCode.has(at) && definition.exec(row)) || [];
    if (!name) continue;
    definitions.set(at, compared(name));
    if (!addresses.has(compared(name))) addresses.set(compared(name), inAngles ?? bare!);
  }
  if (addresses.size === 0) return rows;
  const used = new Set<string>();
  const placed = rows.map((row, at) => {
    if (inCode.has(at) || definitions.has(at)) return row;
    // Pictures first: one may be what a link shows.
    return uses.reduce(
      (text, use, i) =>
        text.replace(use, (whole, code, words = "", name = "") => {
          const address = code ? undefined : addresses.get(compared(name || words));
          if (address === undefined) return whole;
          used.add(compared(name || words));
          return `${i === 0 ? "!" : ""}[${words}](${/[()]/.test(address) ? `<${address}>` : address})`;
        }),
      row,
    );
  });
  return placed.filter((_, at) => !used.has(definitions.get(at) ?? ""));
}

const compared = (name: string) => name.trim().replace(/\s+/g, " ").toLowerCase();
