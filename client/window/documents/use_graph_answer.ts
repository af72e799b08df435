import { useEffect } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import type { DocumentChange } from "#client/storage/documents/memory/reactive_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { setDatabaseError } from "#client/storage/jobs/database_error.ts";
import { QueryRunError } from "#client/storage/jobs/query_run_error.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";

export interface GraphQuestion<T> {
  ask(graph: TinyGraph): T | Promise<T>;
  /** Whether the answer may be another one after the change. It is asked of every write, so it must be quick. */
  isConcernedBy(change: DocumentChange, answer: T): boolean;
  /** One action writes several fields, and they are answered together. */
  delayMs: number;
  /** A change that must not wait for so long. */
  isUrgent?(change: DocumentChange): boolean;
}

/** Still long enough for the writes of one action to be answered together. */
const URGENT_DELAY_MS = 30;

/** What the graph index answers, kept up to date. Nothing until it has loaded. The question is a constant of its module. */
export function useGraphAnswer<T>(question: GraphQuestion<T>): T | undefined {
  const shared: SharedAnswer<T> = answersByQuestion.get(question);
  useEffect(() => shared.follow(), [shared]);
  return shared.answer.useHook();
}

/** Asks ahead of the screen that will show it. */
export function askGraph<T>(question: GraphQuestion<T>): Promise<T> {
  return answersByQuestion.get(question).ask();
}

/** Asked once for all components. The last answer stays, so that a screen that comes back has something to show at once. */
class SharedAnswer<T> {
  readonly answer = new ReactiveVar<T | undefined>(undefined, Object.is, "graphAnswer");
  private followers = 0;
  private timer?: ReturnType<typeof setTimeout>;
  private stopListening = () => {};

  constructor(private readonly question: GraphQuestion<T>) {}

  async ask(): Promise<T> {
    clearTimeout(this.timer);
    this.timer = undefined;
    // The graph loads with the notes.
    getZibCollection(currentKnowledgeBaseId());
    const graph = getTinygraphForCurrentKB();
    await graph.waitUntilLoaded();
    try {
      const answer = await this.question.ask(graph);
      this.answer.set(answer);
      return answer;
    } catch (error) {
      // A list of the sidebar may be the first to read a damaged page of the database.
      if (error instanceof QueryRunError) setDatabaseError(error.message, error.dbName, error);
      throw error;
    }
  }

  follow(): () => void {
    if (this.followers++ === 0) {
      this.stopListening = getZibCollection(currentKnowledgeBaseId()).ReactiveStore.changes.addListener(this.onChange);
      void this.ask();
    }
    return () => {
      if (--this.followers > 0) return;
      this.stopListening();
      clearTimeout(this.timer);
      this.timer = undefined;
    };
  }

  /** Thousands of notes may go at once, and a new timer for each would hold them up. */
  private isJustSet = false;

  private readonly onChange = (change: DocumentChange) => {
    if (this.isJustSet) return;
    const answer = this.answer.getNonReactive();
    const isUrgent = this.question.isUrgent?.(change);
    if ((this.timer && !isUrgent) || answer === undefined || !this.question.isConcernedBy(change, answer)) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.ask(), isUrgent ? URGENT_DELAY_MS : this.question.delayMs);
    if (!isUrgent) return;
    this.isJustSet = true;
    queueMicrotask(() => {
      this.isJustSet = false;
    });
  };
}

const answersByQuestion = new LazyKeyedMap<GraphQuestion<any>, SharedAnswer<any>>(
  (question) => new SharedAnswer(question),
);
