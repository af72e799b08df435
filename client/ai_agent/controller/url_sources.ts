import type { AIAgentEvent } from "./events.ts";

const address = /https?:\/\/[^\s<>"'`\\]+/gi;

/**
 * The addresses that the user, the notes and the sources have brought into a conversation. Only these are read, and only their
 * images shown: any other address could carry away what the model has read.
 */
export class UrlSources {
  private readonly ofEvents = new WeakMap<AIAgentEvent, readonly string[]>();
  private known = new Set<string>();
  private events: readonly AIAgentEvent[] = [];

  /** `textsOf`: what of a tool's result comes from notes or pages. The rest may be the model's own words, said back to it. */
  constructor(private readonly textsOf: (toolName: string, modelResult: unknown) => readonly string[]) {}

  isKnown(url: string, events: readonly AIAgentEvent[]): boolean {
    if (events !== this.events) {
      this.known = new Set(events.flatMap((event) => this.addressesOf(event)));
      this.events = events;
    }
    return this.known.has(withoutLastSlash(url));
  }

  private addressesOf(event: AIAgentEvent): readonly string[] {
    if (event.type !== "user" && event.type !== "tool") return [];
    let found = this.ofEvents.get(event);
    if (!found) {
      const texts =
        event.type === "user" ? [event.displayText, event.modelText] : this.textsOf(event.toolName, event.modelResult);
      found = texts.flatMap(addressesIn);
      this.ofEvents.set(event, found);
    }
    return found;
  }
}

/** Whole ones. Without the signs of the sentence or link in which they stand, they count too. */
export function addressesIn(text: string): string[] {
  return (text.match(address) ?? []).flatMap((found) => {
    const bare = found.replace(/[.,;:!?*_]+$/, "");
    const inBrackets = /^[^()[\]]*(?=[)\]])/.exec(bare)?.[0];
    return [found, bare, ...(inBrackets ? [inBrackets] : [])].map(withoutLastSlash);
  });
}

const withoutLastSlash = (url: string) => url.replace(/\/$/, "");
