// What models write so that people remember a term.

export interface Mnemonic {
  kind: "alliteration" | "visual" | "phrase";
  text: string;
  isBest: boolean;
}

const headings = ["VISUAL ASSOCIATION", "CATCHY PHRASE", "ALLITERATION ASSOCIATION", "ANALYSIS", "BEST"] as const;

/** The ways to remember a term that a model has written, the alliteration first. */
export function readMnemonics(reply: string): Mnemonic[] {
  const places = headings.map((heading) => reply.indexOf(heading));
  const section = (index: number) => {
    const [start, end] = [places[index]!, places[index + 1]!];
    return start < 0 || end < 0 ? "" : withoutSigns(reply.slice(start + headings[index]!.length, end));
  };
  const verdict = places[4]! < 0 ? "" : reply.slice(places[4]!);
  const best = headings.slice(0, 3).find((heading) => verdict.includes(heading));
  const kinds = [
    ["alliteration", 2],
    ["visual", 0],
    ["phrase", 1],
  ] as const;
  return kinds
    .map(([kind, index]) => ({ kind, text: section(index), isBest: headings[index] === best }))
    .filter(({ text }) => text !== "");
}

/** Without the colon before it, quotation marks, and the number of the next point. */
function withoutSigns(text: string): string {
  return text.trim().replace(/^:\s*/, "").replace(/"$/, "").replace(/\d\.$/, "").trim().replace(/^"|"$/g, "").trim();
}

/** What the word means as a whole stands last in the reply, and comes first here. Nothing without a word to explain. */
export function readEtymology(output: string): string {
  const term = /^[\s*_]*TERM:[\s*_]*\S.*$/m.exec(output)?.[0];
  const lines = term
    ? output
        .replace(term, "")
        .trim()
        .split(/\s*\n\s*/)
    : [];
  return [...lines.slice(-1), ...lines.slice(0, -1)].join("\n\n");
}
