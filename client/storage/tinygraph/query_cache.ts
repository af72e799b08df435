/** Answers that hold as long as the graph does not change. */
export class QueryCache {
  private readonly answers = new Map<string, unknown>();
  private answersVersion = -1;

  constructor(
    private readonly currentVersion: () => number,
    private readonly maxEntries = 300,
  ) {}

  /** A pending answer is shared. One that fails is forgotten, so that the next caller tries again. */
  get<T>(key: string, compute: () => T): T {
    const version = this.currentVersion();
    if (version !== this.answersVersion) {
      this.answers.clear();
      this.answersVersion = version;
    }
    if (this.answers.has(key)) return this.answers.get(key) as T;
    const answer = compute();
    if (this.answers.size >= this.maxEntries) this.answers.delete(this.answers.keys().next().value!);
    this.answers.set(key, answer);
    if (answer instanceof Promise) answer.catch(() => this.forget(key, answer));
    return answer;
  }

  private forget(key: string, answer: unknown): void {
    if (this.answers.get(key) === answer) this.answers.delete(key);
  }
}

/** Questions about "now" share their answers for a minute. */
export function minuteOf(seconds: number): number {
  return Math.floor(seconds / 60);
}
