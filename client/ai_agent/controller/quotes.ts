/** The words of a note or source that a message asks about stand before it, as Markdown quotes them. */
export const withQuote = (quote: string, text: string) => `${quote.replace(/^/gm, "> ")}\n\n${text}`;

export function splitQuote(displayText: string): { quote?: string; text: string } {
  // A line may hold other signs at which lines end.
  const [whole, quoted] = /^((?:> [^\n]*\n)+)\n/.exec(displayText) ?? [];
  if (!whole) return { text: displayText };
  return { quote: quoted!.replace(/^> /gm, "").trim(), text: displayText.slice(whole.length) };
}
