import type { AIAgentEvent } from "./events.ts";
import { splitQuote } from "./quotes.ts";

const address = /https?:\/\/[^\s<>"'`\\]+/gi;
/** A message with more of them was pasted. */
const MOST_TYPED = 10;

interface Addresses {
  known: readonly string[];
  named: readonly string[];
}

/**
 * Which addresses a conversation may use. Any address could carry away what the model has read, and where a source names many, the
 * choice among them alone says something.
 */
export class UrlSources {
  private readonly ofEvents = new WeakMap<AIAgentEvent, Addresses>();
  private readonly allowed = new Set<string>();
  private known = new Set<string>();
  private named = new Set<string>();
  private events: readonly AIAgentEvent[] = [];

  /** `textsOf`: what of a tool's result comes from notes or pages. The rest may be the model's own words, said back to it. */
  constructor(
    private readonly textsOf: (toolName: string, modelResult: unknown) => readonly string[],
    /** These texts come from the server itself. */
    private readonly isOwnText: (toolName: string) => boolean,
  ) {}

  /** The person has written it or allowed it. It is read and shown at once. */
  isKnown(url: string, events: readonly AIAgentEvent[]): boolean {
    this.look(events);
    return this.known.has(withoutLastSlash(url)) || this.allowed.has(withoutLastSlash(url));
  }

  /** A note or a source has it too. It takes a press. */
  isNamed(url: string, events: readonly AIAgentEvent[]): boolean {
    this.look(events);
    return this.named.has(withoutLastSlash(url));
  }

  allow(url: string): void {
    this.allowed.add(withoutLastSlash(url));
  }

  private look(events: readonly AIAgentEvent[]): void {
    if (events === this.events) return;
    const found = events.map((event) => this.addressesOf(event));
    this.known = new Set(found.flatMap(({ known }) => known));
    this.named = new Set(found.flatMap(({ named }) => named));
    this.events = events;
  }

  private addressesOf(event: AIAgentEvent): Addresses {
    let found = this.ofEvents.get(event);
    if (!found) {
      found = this.findAddresses(event);
      this.ofEvents.set(event, found);
    }
    return found;
  }

  private findAddresses(event: AIAgentEvent): Addresses {
    if (event.type === "user") {
      const { text } = splitQuote(event.displayText);
      const isTyped = (text.match(address) ?? []).length <= MOST_TYPED;
      const named = [event.displayText, event.modelText].flatMap(addressesIn);
      return { named, known: isTyped ? addressesIn(text) : [] };
    }
    if (event.type !== "tool") return { known: [], named: [] };
    const named = this.textsOf(event.toolName, event.modelResult).flatMap(addressesIn);
    return { named, known: this.isOwnText(event.toolName) ? named : [] };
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
