import { removeDiacritics } from "#client/runtime/values/remove_diacritics.ts";
import type { SettingsGroup, SettingsOption } from "#client/ui/registries/settings_rows.ts";

/**
 * The groups with the rows that hold every word of the query: in name, sentence or keywords, or in their heading. Where "to-do" stands
 * as such, "log to Downloads" is none.
 */
export function findOptions(groups: readonly SettingsGroup[], query: string): SettingsGroup[] {
  const found = optionsWith(groups, wordsOf(query));
  const joined = query.toLowerCase().match(/\p{L}+-\p{L}+/gu);
  const asTyped = joined ? optionsWith(found, joined, (text) => text.toLowerCase()) : [];
  return asTyped.length > 0 ? asTyped : found;
}

function optionsWith(groups: readonly SettingsGroup[], words: readonly string[], read = compared): SettingsGroup[] {
  return groups.flatMap((group) => {
    const options = group.options.filter((option) => {
      const text = read(`${group.title ?? ""} ${textOf(option)}`);
      return words.every((word) => text.includes(word));
    });
    return options.length > 0 ? [{ ...group, options }] : [];
  });
}

function textOf(option: SettingsOption): string {
  const { title, description = "", keywords = "" } = option;
  const parts =
    option.kind === "boxes"
      ? option.options.map(textOf)
      : option.kind === "buttons"
        ? option.buttons.map(({ settingButtonName }) => settingButtonName)
        : option.kind === "choice"
          ? option.values.map(({ label }) => label)
          : [];
  return [title, description, keywords, ...parts].join(" ");
}

/**
 * A word counts from its beginning on, so that "ai" is not in "daily". What is joined by signs, such as "to-do", stays together. Some
 * languages have no gaps between words.
 */
const wordsOf = (query: string) =>
  query
    .split(/\s+/)
    .map(compared)
    .filter((word) => word !== " ")
    .map((word) => (WITHOUT_GAPS.test(word) ? word.slice(1) : word));

const WITHOUT_GAPS = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u;

/** Signs that can be typed in a line are sought too. */
const compared = (text: string) =>
  ` ${removeDiacritics(text.toLowerCase())
    .replace(/[^\p{L}\p{N}/[{#@]+/gu, " ")
    .trim()}`;
