import { getInterfaceLanguageCode, translate } from "#client/runtime/translate.ts";

/**
 * What stands behind the caret in a place that waits for words. The style sheet shows it, so it is no part of the text. It has
 * the English words itself. Called once, when the language of the window is known.
 */
export function translatePrompts(): void {
  if (getInterfaceLanguageCode() === "en") return;
  const texts = {
    "--text-create-reference": translate("Create a Reference to..."),
    "--text-embed-portal": translate("Embed a Portal to..."),
    "--text-tag-this-zib": translate("Tag this bullet with..."),
    "--text-type-to-search": translate("Type to search"),
    "--text-type-a-hint": translate("type a hint)"),
    "--text-type-your-cloze": translate("Type your fill-in-the-blank"),
  };
  for (const [name, text] of Object.entries(texts)) {
    document.documentElement.style.setProperty(name, JSON.stringify(text));
  }
}
