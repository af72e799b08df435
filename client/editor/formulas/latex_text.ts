/** Whether the text ends with a formula of chemistry. */
export function isChemistryLatex(text: string): boolean {
  return /\\ce\{.*\}$/i.test(text);
}

/** The source as the content of a style sheet's rule, where each backslash is written twice and "\A" begins a new row. */
export function normalizeLatexBackslashes(text: string): string {
  const row = text.replace(/\\{1,3}([a-z]+)/gi, "\\\\$1").replace(/[\r\n]/g, "");
  return /^[\r\n]/.test(text) ? `\\A ${row}` : row;
}
