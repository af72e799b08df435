/**
 * Tells whether a document has the values of a selector in its top-level fields. Values are compared loosely: the number
 * 5 equals the text "5", and null an absent value. Without a selector every document matches.
 */
export class SelectorMatcher {
  private readonly wanted: [string, unknown][];

  constructor(selector: Record<string, unknown> | undefined) {
    this.wanted = Object.entries(selector ?? {});
  }

  matches(document: Record<string, any> | undefined): boolean {
    return document !== undefined && this.wanted.every(([field, value]) => looselyEqual(document[field], value));
  }
}

export function looselyEqual(a: unknown, b: unknown): boolean {
  // biome-ignore lint/suspicious/noDoubleEquals: callers pass numbers for texts and null for absent values.
  return a == b;
}
