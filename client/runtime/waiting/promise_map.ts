/** Answers that are asked for once, whoever wants them. A failure is not kept: the next one asks again. */
export class PromiseMap<K, V> extends Map<K, Promise<V>> {
  /** With more than `mostKept` answers, the oldest go. */
  constructor(private readonly mostKept = Number.POSITIVE_INFINITY) {
    super();
  }

  getOrAsk(key: K, ask: () => Promise<V>): Promise<V> {
    const known = this.get(key);
    if (known) return known;
    const asked = ask();
    this.set(key, asked);
    return asked;
  }

  override set(key: K, answer: Promise<V>): this {
    super.set(key, answer);
    answer.catch(() => this.get(key) === answer && this.delete(key));
    if (this.size > this.mostKept) this.delete(this.keys().next().value!);
    return this;
  }
}
