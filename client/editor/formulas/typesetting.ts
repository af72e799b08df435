export type Typeset = (source: string, block: boolean) => { html: string } | { problem: string };

let loaded: Typeset | undefined;
let hasChemistry = false;

const isChemistry = (source: string) => /\\(ce|pu)\b/.test(source);

/** Nothing while the library, which is large and brings its fonts, is not there for this source. */
export function typesetterFor(source: string): Typeset | undefined {
  return hasChemistry || !isChemistry(source) ? loaded : undefined;
}

export async function loadTypesetter(source: string): Promise<Typeset> {
  const { typeset } = await import("./typesetter.ts");
  if (isChemistry(source)) {
    await import("katex/contrib/mhchem");
    hasChemistry = true;
  }
  loaded = typeset;
  return typeset;
}
