/*
 * Tells a model in the prompt how to answer for a select column, and reads the raw answer back
 * into values. Both halves rest on the same format, values separated by a pipe or the word NONE,
 * so the wording of the prompt and the reading have to change together. A reply is first freed of
 * its wrapping, then compared whole, and only then split.
 */
import { collapseRepeatedSubstrings } from "#client/ai_calls/replies/collapse_repetition.ts";

/** What a select column lets into its cells. */
export interface SelectRules {
  isSingle: boolean;
  /** Those that the model gets to see. */
  options: readonly string[];
  /** Nothing but these. */
  isRestricted: boolean;
}

/** For the prompt: how an answer for a select column has to look. */
export function instructionsForSelect({ isSingle, options, isRestricted }: SelectRules): string {
  const lines = ["<options>", ruleFor(isSingle, options.length > 0, isRestricted)];
  lines.push("Write your answer on a single line; do not use bullet points for this column.");
  if (options.length > 0) lines.push("", "ALLOWED_OPTIONS:", ...options);
  return [...lines, "</options>"].join("\n");
}

function ruleFor(isSingle: boolean, hasOptions: boolean, isRestricted: boolean): string {
  const kind = `This column is a ${isSingle ? "single" : "multi"}-select field.`;
  const none = "If the row has no sensible value for this column, output NONE.";
  if (!hasOptions) {
    return isSingle
      ? `${kind} Output exactly one value. ${none}`
      : `${kind} To give more than one value, separate them with a pipe character, like: Europe | Asia. ${none}`;
  }
  if (isRestricted) {
    const noneTrue = "Only if none of the options is true for the given ROW, output NONE.";
    return isSingle
      ? `${kind} Your answer must be exactly one of the ALLOWED_OPTIONS below, copied verbatim. Never output more than one option. ${noneTrue}`
      : `${kind} Your answer must consist only of options from the ALLOWED_OPTIONS below, each copied verbatim. To select more than one, separate them with a pipe character, like: Europe | Asia. ${noneTrue}`;
  }
  return isSingle
    ? `${kind} If one of the ALLOWED_OPTIONS below fits, use it, copied verbatim; if none fits well, you may write a new value instead. Either way, output exactly one value. ${none}`
    : `${kind} Choose from the ALLOWED_OPTIONS below when they fit, copied verbatim; you may write new values if none fits. To give more than one value, separate them with a pipe character, like: Europe | Asia. ${none}`;
}

/** Without what models write around it. */
export function cleanCellReply(output: string): string {
  // The opening mark and the closing one are removed independently, so a reply that has just one
  // of them is cleaned too.
  const text = collapseRepeatedSubstrings(output)
    .trim()
    .replace(/^(\[thinking\]|thinking:|<think>)\s*/i, "")
    .replace(/\s*<\/think>$/i, "")
    .trim();
  // Angle brackets go only where a single pair encloses the whole text. “a < b > c” does not begin
  // with one and stays as it is.
  return /^<([^<>]*)>$/.exec(text)?.[1]?.trim() ?? text;
}

/** The options that a reply names. Empty for one that fits the column in no way. */
export function readSelectReply(output: string, { isSingle, options, isRestricted }: SelectRules): string[] {
  const text = cleanCellReply(output);
  if (text === "NONE") return [];
  // Comes before the split because an option may hold a pipe: “Sea | land” is one value here, even
  // in a single-select column.
  if (options.includes(text)) return [text];
  const values = text
    .split("|")
    .map((value) => value.trim())
    .filter((value) => value !== "" && (!isRestricted || options.includes(value)));
  // Several values for a single-select column give nothing rather than a guess at the first. They
  // are counted after the filter: “Europe | Mars” in a restricted column that has only Europe of
  // the two still gives Europe.
  return isSingle && values.length > 1 ? [] : values;
}
