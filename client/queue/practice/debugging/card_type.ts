/** What can be tried on a card, in pixels, by the variables that its styles read. */
export const typeSettings = [
  {
    id: "question",
    name: "Question",
    variable: "--line-font-size",
    where: ".queue-question",
    usual: 21,
    min: 12,
    max: 40,
  },
  {
    id: "questionLine",
    name: "Its lines",
    variable: "--zq-line-height",
    where: ".queue-question",
    usual: 31,
    min: 14,
    max: 60,
  },
  { id: "answer", name: "Answer", variable: "--line-font-size", where: ".queue-answer", usual: 17, min: 12, max: 36 },
  {
    id: "answerLine",
    name: "Its lines",
    variable: "--zq-line-height",
    where: ".queue-answer",
    usual: 27,
    min: 14,
    max: 56,
  },
] as const;
type TypeSettingId = (typeof typeSettings)[number]["id"];

export interface CardTypeState {
  overrides: Partial<Record<TypeSettingId, number>>;
  /** The id of one example alone. "" for all. */
  example: string;
  showAnswers: boolean;
}

/**
 * All parameters that belong to this state. The list decides whether an address says anything
 * about it, and what is cleared before writing.
 */
const names: readonly string[] = [...typeSettings.map(({ id }) => id), "example", "answers"];

/** From the address, or where that says nothing, from what was kept last. */
export function readCardTypeState(address: string, kept = ""): CardTypeState {
  const inAddress = new URLSearchParams(address);
  // It is one or the other, never a mix: "?answers=false" with "question=24" kept gives no
  // override at all.
  const parameters = names.some((name) => inAddress.has(name)) ? inAddress : new URLSearchParams(kept);
  const overrides: CardTypeState["overrides"] = {};
  for (const { id, max, min } of typeSettings) {
    // A missing or empty parameter would become 0 as a number. NaN fails both comparisons below,
    // whatever the range.
    const value = Number(parameters.get(id) || Number.NaN);
    // A value out of range is dropped, not moved to the nearest limit, so the usual size applies.
    if (value >= min && value <= max) overrides[id] = value;
  }
  return { overrides, example: parameters.get("example") ?? "", showAnswers: parameters.get("answers") !== "false" };
}

export function writeCardTypeState({ example, overrides, showAnswers }: CardTypeState, address: string): string {
  const parameters = new URLSearchParams(address);
  // Cleared first, so that an override or example which the state no longer has does not linger in
  // the address.
  for (const name of names) parameters.delete(name);
  for (const [id, value] of Object.entries(overrides)) parameters.set(id, String(value));
  if (example) parameters.set("example", example);
  // Written even when true. The address then has at least one known name, so reading it never
  // falls back to what was kept.
  parameters.set("answers", String(showAnswers));
  return `?${parameters}`;
}

/**
 * The class is doubled to outweigh rules that name it once. A question of 24 gives
 * ".card-type-trial .queue-question.queue-question { --line-font-size: 24px; }".
 */
export const styleOf = ({ overrides }: CardTypeState): string =>
  typeSettings
    .filter(({ id }) => overrides[id] !== undefined)
    .map(({ id, variable, where }) => `.card-type-trial ${where}${where} { ${variable}: ${overrides[id]}px; }`)
    .join("\n");
