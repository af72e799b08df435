/** Fields of results that hold ids of notes, one or several. */
const idField = /^(id|ids|(?:\w+_)?(?:zib|document|doc|bullet)_ids?)$/;
const tagged = /<ZibId>([^<]+)<\/ZibId>/g;
const agentReference = /<(zib(?:[-_]pin)?)>\s*\$?(\d+)\s*<\/\1>/gi;
const citation = /\s?<citation>[^<]*<\/citation>/gi;
const namedReference = /\[\[([^\]\n]*)\]\]\(\/doc\/\$?(\d+)\)/g;

/**
 * The numbers by which a conversation speaks of notes: models copy "$7" without a fault, and a note's own id not always. The
 * backend keeps them with the conversation.
 */
export class AgentZibIds {
  private readonly numberByZibId = new Map<string, number>();
  private readonly zibIdByNumber = new Map<number, string>();
  private highest = 0;

  constructor(stored: unknown = {}) {
    for (const [number, zibId] of Object.entries((stored ?? {}) as Record<string, unknown>)) {
      if (typeof zibId === "string" && /^[1-9]\d*$/.test(number)) this.add(Number(number), zibId);
    }
  }

  private add(number: number, zibId: string): number {
    this.numberByZibId.set(zibId, number);
    this.zibIdByNumber.set(number, zibId);
    this.highest = Math.max(this.highest, number);
    return number;
  }

  getOrCreateAiAgentZibId(zibId: string): number {
    return this.numberByZibId.get(zibId) ?? this.add(this.highest + 1, zibId);
  }

  zibIdOf(number: number | string): string | undefined {
    return this.zibIdByNumber.get(Number(String(number).replace("$", "")));
  }

  /** All that have a number. */
  get zibIds(): string[] {
    return [...this.numberByZibId.keys()];
  }

  getRequestZibIdStateSnapshot(): { aiAgentZibIdToZibId: Record<string, string> } {
    return { aiAgentZibIdToZibId: Object.fromEntries(this.zibIdByNumber) };
  }

  /** Of a result or a context: as the model gets it. */
  mapZibIdsToAgentIds<T>(value: T, field = ""): T {
    if (typeof value === "string") {
      const text = idField.test(field)
        ? `$${this.getOrCreateAiAgentZibId(value)}`
        : value.replace(tagged, (_, zibId) => `<zib>$${this.getOrCreateAiAgentZibId(zibId)}</zib>`);
      return text as T;
    }
    if (Array.isArray(value)) return value.map((each) => this.mapZibIdsToAgentIds(each, field)) as T;
    if (typeof value !== "object" || value === null) return value;
    const entries = Object.entries(value).map(([key, each]) => [key, this.mapZibIdsToAgentIds(each, key)]);
    return Object.fromEntries(entries) as T;
  }

  /** Of a text that was made for the model: as it was before. */
  withZibIds(text: string): string {
    return text.replace(/<zib>\$(\d+)<\/zib>/g, (tag, number) => {
      const zibId = this.zibIdOf(number);
      return zibId === undefined ? tag : `<ZibId>${zibId}</ZibId>`;
    });
  }

  /**
   * Of the arguments of a call. A number that nobody gave leads to no note, and in a text leaves its label. Those of sentences mean
   * something in the chat alone: the model repeats them with what it has read.
   */
  mapAgentIdsToZibIds(value: unknown, field = ""): unknown {
    if (Array.isArray(value)) return value.map((each) => this.mapAgentIdsToZibIds(each, field));
    if (typeof value === "object" && value !== null) {
      return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, this.mapAgentIdsToZibIds(each, key)]));
    }
    if (typeof value !== "string" && typeof value !== "number") return value;
    if (!idField.test(field)) {
      if (typeof value === "number") return value;
      return this.readReferences(value.replace(citation, ""), (zibId, label) => `[[${label}]](/doc/${zibId})`);
    }
    const number = /\d+/.exec(String(value))?.[0];
    return (number && this.zibIdOf(number)) ?? "";
  }

  /** Of a text that the model wrote: what it refers to, in the form of a link whose address is the note's id. */
  readReferences(text: string, write: (zibId: string, label: string, tag: "zib" | "zib-pin") => string): string {
    const read = (number: string, label: string, tag: "zib" | "zib-pin" = "zib") => {
      const zibId = this.zibIdOf(number);
      return zibId === undefined ? label : write(zibId, label, tag);
    };
    return text
      .replace(agentReference, (_, tag, number) => read(number, "", tag.toLowerCase() === "zib" ? "zib" : "zib-pin"))
      .replace(namedReference, (_, label, number) => read(number, label));
  }
}
