import type { Block } from "./blocks.ts";
import { replaceInWords } from "./words.ts";

const definition = /^ {0,3}\[(?!\^)([^\]]+)\]:\s+(?:<([^>]+)>|(\S*[/.#:]\S*))(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?\s*$/;

const label = String.raw`(?:!\[[^\]]*\]\([^)]*\)|[^[\]\\]|\\.)+`;
const uses = [`!\\[(${label}|)\\]`, `(?<![[\\\\!])\\[(${label})\\](?!\\])`].map(
  (sign) => `${sign}(?:\\[([^\\]]*)\\])?(?!\\()`,
);

const openDefinition = /^ {0,3}\[(?!\^)[^\]]+\]:\s*$/;

/** The address, and its title, may stand in rows of their own. */
function withWholeDefinitions(blocks: readonly Block[]): Block[] {
  const output: Block[] = [];
  for (let at = 0; at < blocks.length; at++) {
    const block = blocks[at];
    const isOpen = typeof block === "string" && openDefinition.test(block);
    const further = isOpen ? blocks.slice(at + 1, at + 3) : [];
    const wholes = [2, 1].map((count) => [block, ...further.slice(0, count)]);
    const whole = wholes.find(
      (rows) => rows.length > 1 && rows.every((row) => typeof row === "string") && definition.test(rows.join(" ")),
    ) as string[] | undefined;
    output.push(whole ? whole.map((row) => row.trim()).join(" ") : block);
    at += whole ? whole.length - 1 : 0;
  }
  return output;
}

/** Markdown may gather the addresses of its links at the end: "[words][name]" and "[name]: address". They go to where they are named. */
export function withLinksInPlace(given: readonly Block[]): Block[] {
  const blocks = withWholeDefinitions(given);
  const addresses = new Map<string, string>();
  const definitions = new Map<Block, string>();
  for (const block of blocks) {
    const [, name, inAngles, bare] = (typeof block === "string" && definition.exec(block)) || [];
    if (!name) continue;
    const address = inAngles ?? bare!;
    if (!addresses.has(compared(name))) addresses.set(compared(name), address);
    // Where two texts have become one, a name may have several. The first is meant, and the others stay as lines.
    definitions.set(block, addresses.get(compared(name)) === address ? compared(name) : "");
  }
  if (addresses.size === 0) return blocks;
  const used = new Set<string>();
  const placed = blocks.map((block) => {
    if (typeof block !== "string" || definitions.has(block)) return block;
    // Pictures first: one may be what a link shows.
    return uses.reduce(
      (text, use, i) =>
        replaceInWords(text, use, ([whole, words, name]) => {
          const address = addresses.get(compared(name || words));
          if (address === undefined) return whole;
          used.add(compared(name || words));
          return `${i === 0 ? "!" : ""}[${words}](${/[()]/.test(address) ? `<${address}>` : address})`;
        }),
      block,
    );
  });
  return placed.filter((block) => !used.has(definitions.get(block) ?? ""));
}

const compared = (name: string) => name.trim().replace(/\s+/g, " ").toLowerCase();
