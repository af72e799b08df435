const words: readonly [RegExp, string][] = [
  [/\\[dt]?frac\s*\{([^{}]*)\}\s*\{([^{}]*)\}/g, " $1 over $2 "],
  [/\\sqrt\s*\{([^{}]*)\}/g, " square root of $1 "],
  [/\\(?:text|mathrm|mathbf|mathit|operatorname)\s*\{([^{}]*)\}/g, "$1"],
  [/\^\{?2\}?/g, " squared "],
  [/\^\{?3\}?/g, " cubed "],
  [/\^\{([^{}]*)\}|\^(\S)/g, " to the $1$2 "],
  [/_\{([^{}]*)\}|_(\S)/g, " $1$2 "],
  [/\\(?:cdot|times)/g, " times "],
  [/\\(?:leq?|leqslant)\b/g, " at most "],
  [/\\(?:geq?|geqslant)\b/g, " at least "],
  [/\\neq?\b/g, " is not "],
  [/\\(?:to|rightarrow)\b/g, " to "],
  [/\\(?:left|right|displaystyle|quad|,|;|!)/g, " "],
  [/=/g, " equals "],
  // Greek letters and the like have their names.
  [/\\([a-zA-Z]+)/g, " $1 "],
  [/[{}\\]/g, " "],
];

/** The formula in words, as one reads it to somebody. */
export function speakFormula(latex: string): string {
  // From the inside out: a fraction may stand in a fraction.
  let spoken = latex;
  for (let depth = 0; depth < 5; depth++) {
    const before = spoken;
    for (const [sign, word] of words.slice(0, 3)) spoken = spoken.replace(sign, word);
    if (spoken === before) break;
  }
  for (const [sign, word] of words) spoken = spoken.replace(sign, word);
  return spoken.replace(/\s+/g, " ").trim();
}
