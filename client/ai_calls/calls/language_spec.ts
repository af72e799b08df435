import { UserDataStore } from "#client/settings/user_data_store.ts";

/** In place of a language: AI writes in that of the text it is given. */
export const FOLLOW_INPUT_LANGUAGE = "follow";

/** Reactive. The language that the user has chosen for what AI writes. Nothing while it is to follow the text. */
export function getAiGenerationLanguage(): string | undefined {
  // The declared default would give everybody English who has never been asked.
  const chosen = UserDataStore.overrideAiGenerationLanguage.get({ default: undefined });
  return !chosen || chosen === FOLLOW_INPUT_LANGUAGE ? undefined : chosen;
}

/** What prompts get as `languageSpec`. */
export function getLanguageSpecForConfiguredUserDataStoreLanguage({
  includeFollowLanguageExample = true,
}: {
  /** Short prompts do without. */
  includeFollowLanguageExample?: boolean;
} = {}): string {
  const spec = getLanguageSpecForLanguage(getAiGenerationLanguage());
  if (spec) return spec;
  const example = includeFollowLanguageExample ? " If it is in Spanish, for example, write in Spanish." : "";
  return `Write in the language of the text you are given.${example}`;
}

/** Nothing for what is no language. */
function getLanguageSpecForLanguage(iso: string | undefined): string | undefined {
  const name = iso && nameOf(iso);
  return name ? `Write in ${name}, whatever the language of the text you are given.` : undefined;
}

function nameOf(iso: string): string | undefined {
  try {
    return new Intl.DisplayNames(["en"], { type: "language", fallback: "none" }).of(iso);
  } catch {
    return undefined;
  }
}
