export type Typeset = (source: string, block: boolean) => { html: string } | { problem: string };

let loaded: Typeset | undefined;
let hasChemistry = false;

/** Wherever it stands in the formula: without its part of the library, the whole cannot be read. */
const hasChemistryIn = (source: string) => /\\(ce|pu)\b/.test(source);

/** Nothing while the library, which is large and brings its fonts, is not there for this source. */
export function typesetterFor(source: string): Typeset | undefined {
  return hasChemistry || !hasChemistryIn(source) ? loaded : undefined;
}

export async function loadTypesetter(source: string): Promise<Typeset> {
  const { typeset } = await import("./typesetter.ts");
  if (hasChemistryIn(source)) {
    await import("katex/contrib/mhchem");
    hasChemistry = true;
  }
  loaded = typeset;
  return typeset;
}

/** For files: what it answers writes a formula as MathML. */
export async function loadMathMarkup(): Promise<typeof import("./typesetter.ts").mathMarkup> {
  const { mathMarkup } = await import("./typesetter.ts");
  await import("katex/contrib/mhchem");
  return mathMarkup;
}
