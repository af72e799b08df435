/*
 * Works out a typed formula. The text is first brought to plain signs and cut into tokens; then
 * nested functions read and compute in one go, from sum down to atom, without building a tree.
 * They share one position in the tokens, which only moves forward. Tokens left over at the end, or
 * a result that is not finite, give undefined.
 */
import { numberSigns } from "#client/runtime/values/number_signs.ts";

/*
 * The grammar of a pocket calculator: sums of products of powers. A sign binds weaker than a power, so -2^2 is -4, and "2π" or
 * "3(1+2)" multiplies.
 */

const functions: Record<string, (value: number) => number> = {
  sqrt: Math.sqrt,
  sin: (degrees) => clean(Math.sin((degrees * Math.PI) / 180)),
  cos: (degrees) => clean(Math.cos((degrees * Math.PI) / 180)),
  tan: (degrees) => clean(Math.tan((degrees * Math.PI) / 180)),
  log: Math.log10,
  ln: Math.log,
};
const constants: Record<string, number> = { pi: Math.PI, e: Math.E };

/** sin(180) is 0 for people. */
const clean = (value: number) => (Math.abs(value) < 1e-15 ? 0 : value);

/**
 * Being sticky, it matches only where the last match ended, so an unknown sign makes it fail
 * instead of being skipped.
 */
const token = /\s*(\d+(?:\.\d+)?(?:e[+-]?\d+)?|\.\d+|[a-z]+|[-+*/^()%])/iy;

/** Nothing for what is no calculation, or has no result. */
export function calculate(text: string): number | undefined {
  const tokens = tokensOf(text);
  if (!tokens) return undefined;
  let at = 0;
  // Gives the sign and moves past it, or gives false and stays.
  const takes = (...signs: string[]) => signs.includes(tokens[at] ?? "") && tokens[at++];

  const sum = (): number => {
    let value = product();
    for (let sign = takes("+", "-"); sign; sign = takes("+", "-")) value += sign === "+" ? product() : -product();
    return value;
  };
  const product = (): number => {
    let value = signed();
    // A name or opening bracket right after a value multiplies from left to right, so "1/2π" is
    // (1/2) × π. In "1 2" the second number ends the loop and is left over.
    for (;;) {
      if (takes("*")) value *= signed();
      else if (takes("/")) value /= signed();
      else if (at < tokens.length && /^(?:[a-z]+|\()$/i.test(tokens[at])) value *= power();
      else return value;
    }
  };
  const signed = (): number => (takes("-") ? -signed() : takes("+") ? signed() : power());
  const power = (): number => {
    let value = atom();
    while (takes("%")) value /= 100;
    // Reading the exponent through signed allows "2^-1" and groups from the right: 2^3^2 is 2^9 =
    // 512.
    return takes("^") ? value ** signed() : value;
  };
  const atom = (): number => {
    if (takes("(")) {
      const value = sum();
      // The last one may be left out.
      if (!takes(")") && at < tokens.length) return Number.NaN;
      return value;
    }
    const name = tokens[at++] ?? "";
    // A function takes just the next atom, so "√16 + 9" is 4 + 9 = 13.
    if (functions[name]) return functions[name](atom());
    return constants[name] ?? (name === "" ? Number.NaN : Number(name));
  };

  const value = sum();
  // The rounding turns 0.30000000000000004 into 0.3.
  return at === tokens.length && Number.isFinite(value) ? Number(value.toPrecision(12)) : undefined;
}

function tokensOf(text: string): string[] | undefined {
  // Grouping commas have to go before the other commas become points. Where the point is the
  // decimal sign, "1,250,000" becomes 1250000, while "0,125" is no group, as it starts with 0, and
  // becomes 0.125.
  const plain = text
    .toLowerCase()
    .replace(/[×·]/g, "*")
    .replace(/[÷:]/g, "/")
    .replaceAll("−", "-")
    .replaceAll("π", "pi")
    .replaceAll("√", "sqrt")
    // "0,125" is an eighth everywhere.
    .replace(/(?<![\d.,])[1-9]\d{0,2}(?:,\d{3})+(?!\d)/g, (number) =>
      numberSigns().decimals === "." ? number.replaceAll(",", "") : number,
    )
    .replaceAll(",", ".")
    .trim();
  const tokens: string[] = [];
  let end = 0;
  for (token.lastIndex = 0; end < plain.length; end = token.lastIndex) {
    const found = token.exec(plain);
    if (!found) return undefined;
    tokens.push(found[1]);
  }
  return tokens.length > 0 ? tokens : undefined;
}
